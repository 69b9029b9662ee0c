/*
 * Builds fixed sample data for the agent screen: one workspace with two waiting fans and one
 * runtime with two finished generations. Small builders fill in the common fields, and the results
 * are exported as answers keyed by method and path. The runtime reuses the workspace's settings
 * object, and every time is counted back from the moment the module loaded.
 */
import {
  type AgentDraft,
  type AgentRuntime,
  type AgentWorkspace,
  defaultAgentSettings,
  defaultVoiceProfile,
  type ReplyQueueItem,
} from '../../shared/agent.ts';
import type { Examples } from '../shell/screen-group.ts';

/**
 * Read once, so that the times keep their distances from each other: minutesAgo(12) is 720,000 ms
 * before this instant.
 */
const opened = Date.now();
const minutesAgo = (minutes: number) => new Date(opened - minutes * 60_000).toISOString();

/**
 * The cast hides fields that are not set here, body among them, so each caller has to pass its own
 * body.
 */
const draft = (id: number, more: Partial<AgentDraft>) =>
  ({
    id,
    action: 'reply',
    confidence: 0.93,
    language: 'en',
    reason: 'Answers the question and keeps the chat going.',
    requiresHumanReview: false,
    deliveryError: '',
    ...more,
  }) as AgentDraft;

/**
 * The handle is derived from the name, Marcus giving marcus, and more is spread last so that it
 * can replace a default.
 */
const waiting = (
  fanId: number,
  name: string,
  minutes: number,
  more: Partial<ReplyQueueItem>,
): ReplyQueueItem => ({
  fanId,
  handle: name.toLowerCase(),
  displayName: name,
  totalSpendCents: 0,
  lastPurchaseAt: null,
  lastMessageBody: '',
  lastMessageAt: minutesAgo(minutes),
  intent: 'conversation',
  draft: null,
  priority: 100,
  priorityReason: 'waiting_reply',
  ...more,
});

/**
 * The metrics are written by hand and have to agree with the queue: two entries, the longest wait
 * 12 minutes, one with buying intent.
 */
const workspace: AgentWorkspace = {
  settings: { ...defaultAgentSettings, autoPilotAllowed: true, pinnedVoiceExamples: ['hihi maybe 🙈'] },
  voiceProfile: { ...defaultVoiceProfile, version: 4, analyzedMessageCount: 412, updatedAt: minutesAgo(600) },
  queue: [
    waiting(1, 'Marcus', 12, {
      totalSpendCents: 18_400,
      lastMessageBody: 'That last set was amazing. Do you have more like it?',
      intent: 'buying',
      draft: draft(1, { action: 'offer', body: 'i might have something… want to see? 🙈' }),
      priority: 400,
      priorityReason: 'high_value_buyer',
    }),
    waiting(2, 'Felix', 5, {
      lastMessageBody: 'How was your weekend?',
      draft: draft(2, { body: 'so cozy, mostly tea and a blanket ❤️ what about yours?' }),
    }),
  ],
  readiness: {
    voice: { ready: true, pinnedExamples: 1, learnedExamples: 412 },
    ppv: {
      ready: true,
      readyScripts: 2,
      catalog: [
        {
          id: 1,
          title: 'Winter lake',
          priceCents: 2500,
          paidMediaCount: 2,
          originalPaidMediaCount: 2,
          position: 1,
        },
        {
          id: 2,
          title: 'Sauna evening',
          priceCents: 4000,
          paidMediaCount: 2,
          originalPaidMediaCount: 5,
          position: 2,
        },
      ],
    },
  },
  metrics: { needsReply: 2, oldestWaitMinutes: 12, buyingSignals: 1 },
};

/**
 * The index serves as id and spaces the calls: 4 and 11 minutes ago, the first matching
 * lastSuccessAt.
 */
const runtime: AgentRuntime = {
  state: {
    status: 'ready',
    consecutiveFailures: 0,
    backoffUntil: null,
    lastErrorCode: '',
    lastErrorAt: null,
    lastSuccessAt: minutesAgo(4),
  },
  settings: workspace.settings,
  quietHoursActive: false,
  events: [],
  generations: [1900, 2400].map((latencyMs, id) => ({
    id,
    requestId: '',
    model: '',
    latencyMs,
    status: 'success',
    errorCode: '',
    createdAt: minutesAgo(4 + id * 7),
  })),
};

export const agentExamples: Examples = {
  answers: { 'GET /api/agent': workspace, 'GET /api/agent/runtime': runtime },
  screens: { ondi: 'agent' },
};
