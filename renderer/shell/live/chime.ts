/**
 * Builds a short chime with Web Audio, on an audio context that is made at the first call and then
 * reused. Each call creates new oscillators, because an oscillator can be started only once. The
 * notes have their own envelopes and feed one master gain, which fades the whole.
 */
const notes = [
  { frequency: 659.25, wave: 'sine', peak: 0.46 },
  { frequency: 880, wave: 'sine', peak: 0.46 },
  { frequency: 1318.51, wave: 'triangle', peak: 0.34 },
] as const;
/** An exponential ramp can't start or end at zero. */
const silence = 0.0001;

/** The sound of a purchase: three rising notes. Silent where the window has no audio. */
export function createPurchaseChime(makeContext: () => AudioContext) {
  let shared: AudioContext | undefined;

  return () => {
    let audio: AudioContext;
    // A failed attempt leaves `shared` unset, so the next purchase tries again.
    try {
      audio = shared ??= makeContext();
    } catch {
      return;
    }
    if (audio.state === 'suspended') void audio.resume().catch(() => undefined);
    const start = audio.currentTime + 0.015;
    const master = audio.createGain();
    master.gain.setValueAtTime(silence, start);
    master.gain.exponentialRampToValueAtTime(0.24, start + 0.018);
    master.gain.exponentialRampToValueAtTime(silence, start + 0.72);
    master.connect(audio.destination);

    notes.forEach(({ frequency, wave, peak }, index) => {
      // Notes overlap: the third starts 0.23 s in and has faded by 0.54 s, before the master does
      // at 0.72 s.
      const at = start + index * 0.115;
      const tone = audio.createOscillator();
      const gain = audio.createGain();
      tone.type = wave;
      tone.frequency.setValueAtTime(frequency, at);
      tone.frequency.exponentialRampToValueAtTime(frequency * 1.018, at + 0.2);
      gain.gain.setValueAtTime(silence, at);
      gain.gain.exponentialRampToValueAtTime(peak, at + 0.014);
      gain.gain.exponentialRampToValueAtTime(silence, at + 0.31);
      tone.connect(gain).connect(master);
      tone.start(at);
      tone.stop(at + 0.33);
    });
  };
}
