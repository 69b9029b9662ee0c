import {
  type AgentRuntime,
  type AgentSettings,
  type AgentWorkspace,
  defaultAgentSettings,
  defaultVoiceProfile,
  type StoredVoiceProfile,
  type VoicePreview,
} from '../../../shared/agent.ts';
import { afterAnswers, type TypedReplies } from './typed-replies.ts';

type Readiness = Partial<AgentWorkspace['readiness']>;

/** What the agent's screen knows and holds of one creator. */
export interface DeskState {
  /** Until the service has answered, nothing can be saved: it would overwrite what isn't known yet. */
  isLoaded: boolean;
  queue: AgentWorkspace['queue'];
  metrics: AgentWorkspace['metrics'];
  readiness: Readiness;
  settings: AgentSettings;
  voice: StoredVoiceProfile;
  /** What the user has changed and not saved yet. New answers of the service leave it alone. */
  settingsEdits: Partial<AgentSettings>;
  voiceEdits: Partial<StoredVoiceProfile>;
  /** The operator's own wording. */
  typedReplies: TypedReplies;
  runtime: AgentRuntime | null;
  selectedFanId: number | null;
  preview: VoicePreview | null;
  /** Drafts on their way. Saving who sends them may take a minute, in which others can be approved. */
  sending: readonly number[];
  /** The action under way, empty when there is none. */
  busy: string;
  error: string;
  success: string;
}

export const emptyDesk: DeskState = {
  isLoaded: false,
  queue: [],
  metrics: { needsReply: 0, oldestWaitMinutes: 0, buyingSignals: 0 },
  readiness: {},
  settings: defaultAgentSettings,
  voice: { ...defaultVoiceProfile, updatedAt: null },
  settingsEdits: {},
  voiceEdits: {},
  typedReplies: {},
  runtime: null,
  selectedFanId: null,
  preview: null,
  sending: [],
  busy: '',
  error: '',
  success: '',
};

/** False for a creator that the agent doesn't work for. Then there is no queue, and no engine at work. */
export const isUsed = ({ runtime }: Pick<DeskState, 'runtime'>): boolean =>
  runtime?.settings?.autoPilotAllowed !== false;

export const settingsOf = ({ settings, settingsEdits }: DeskState): AgentSettings => ({
  ...settings,
  ...settingsEdits,
});
export const voiceOf = ({ voice, voiceEdits }: DeskState): StoredVoiceProfile => ({
  ...voice,
  ...voiceEdits,
});

/** The edits that are left once `saved` is stored: those that were made meanwhile. */
export const remainingEdits = <Edits extends object>(edits: Edits, saved: Edits): Edits =>
  Object.fromEntries(
    Object.entries(edits).filter(([name, value]) => value !== saved[name as keyof Edits]),
  ) as Edits;

export function withWorkspace(state: DeskState, answer: Partial<AgentWorkspace>): Partial<DeskState> {
  const queue = Array.isArray(answer.queue) ? answer.queue : [];
  const isStillThere = queue.some(({ fanId }) => fanId === state.selectedFanId);
  return {
    isLoaded: true,
    queue,
    typedReplies: afterAnswers(state.typedReplies, queue),
    metrics: { ...emptyDesk.metrics, ...answer.metrics },
    readiness: answer.readiness ?? {},
    settings: { ...defaultAgentSettings, ...answer.settings },
    voice: { ...emptyDesk.voice, ...answer.voiceProfile },
    selectedFanId: isStillThere ? state.selectedFanId : (queue[0]?.fanId ?? null),
  };
}

/** The catalogue's order after one script has moved by a place; undefined when it can't. */
export function movedSequence(state: DeskState, scriptId: number, delta: -1 | 1): number[] | undefined {
  const catalog = (state.readiness.ppv?.catalog ?? []).map(({ id }) => id);
  const saved = settingsOf(state).ppvSequence.filter((id) => catalog.includes(id));
  const order = [...saved, ...catalog.filter((id) => !saved.includes(id))];
  const from = order.indexOf(scriptId);
  const to = from + delta;
  if (from < 0 || to < 0 || to >= order.length) return undefined;
  [order[from], order[to]] = [order[to]!, order[from]!];
  return order;
}
