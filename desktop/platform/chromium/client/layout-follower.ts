/**
 * Keeps the embedded pages where their elements are. Whatever may move or cover an element starts a short run of
 * measurements, one per painted frame, which goes on for as long as something still moves. At rest it costs nothing
 * but a look twice a second.
 */
import type { Layout } from './host-protocol.ts';
import { Overlays, visibleBox } from './overlays.ts';
import { intersection, isEmpty, outward, rounded, subtract, type Box } from './rectangles.ts';

const CALM_MS = 400;
const LOOK_MS = 500;

export class LayoutFollower {
  readonly #elements = new Map<string, HTMLElement>();
  readonly #overlays = new Overlays();
  #measureUntil = 0;
  #measuring = false;
  #told = '';

  constructor(private readonly tell: (layout: Layout) => void) {}

  start() {
    const wake = () => this.wake();
    new MutationObserver(() => {
      this.#overlays.invalidate();
      this.wake();
    }).observe(document, { subtree: true, childList: true, attributes: true });
    for (const type of [
      'scroll',
      'resize',
      'transitionrun',
      'animationstart',
      'pointerdown',
      'pointerup',
      'load',
    ]) {
      addEventListener(type, wake, { capture: true, passive: true });
    }
    // A change of the style sheet or of the window's size can position other elements.
    addEventListener('resize', () => this.#overlays.invalidate());
    setInterval(() => {
      if (this.#elements.size) this.#measure();
    }, LOOK_MS);
  }

  add(id: string, element: HTMLElement) {
    this.#elements.set(id, element);
    this.wake();
  }

  remove(id: string) {
    this.#elements.delete(id);
    this.wake();
  }

  element(id: string) {
    return this.#elements.get(id);
  }

  wake() {
    this.#measureUntil = performance.now() + CALM_MS;
    if (this.#measuring || (!this.#told && !this.#elements.size)) return;
    this.#measuring = true;
    const step = () => {
      if (this.#measure()) this.#measureUntil = performance.now() + CALM_MS;
      this.#measuring = performance.now() < this.#measureUntil;
      if (this.#measuring) requestAnimationFrame(step);
    };
    requestAnimationFrame(step);
  }

  /** True when the layout has changed. */
  #measure(): boolean {
    const layout = this.#layout();
    const text = JSON.stringify(layout);
    if (text === this.#told) return false;
    this.#told = text;
    this.tell(layout);
    return true;
  }

  #layout(): Layout {
    const viewport: Box = { left: 0, top: 0, right: innerWidth, bottom: innerHeight };
    const layout: Layout = { pages: [], holes: [] };
    for (const [id, element] of this.#elements) {
      const box = rounded(element.getBoundingClientRect());
      const shown = intersection(rounded(visibleBox(element)), viewport);
      const visible =
        !isEmpty(shown) && element.checkVisibility({ visibilityProperty: true, opacityProperty: true });
      layout.pages.push({ id, box, visible });
      if (visible) layout.holes.push(...subtract(shown, this.#overlays.above(element, shown).map(outward)));
    }
    return layout;
  }
}
