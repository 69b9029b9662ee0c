import type { OndiSendRequest } from './desktop-bridge.ts';

// What the sales agent's routes and the window exchange. The service answers these shapes as they stand.

export type AgentMode = 'approval' | 'auto' | 'shadow';
export const agentTones = ['warm', 'confident', 'soft'] as const;
export const replyLengths = ['short', 'balanced', 'rich'] as const;
export const replyWindowsMinutes = [60, 180, 360, 720, 1440] as const;

/** How the agent works for one creator. */
export interface AgentSettings {
  /** What it does now: `shadow` is an `auto` that this installation doesn't allow to send. */
  mode: AgentMode;
  requestedMode: 'approval' | 'auto';
  autoPilotAllowed: boolean;
  autoDeliveryApproved: boolean;
  paused: boolean;
  timezone: string;
  tone: string;
  replyLength: string;
  languages: string[];
  forbiddenTopics: string;
  salesRule: string;
  quietHoursStart: string;
  quietHoursEnd: string;
  autoDelaySeconds: number;
  autoDailyLimit: number;
  replyMaxAgeMinutes: number;
  pinnedVoiceExamples: string[];
  forbiddenVoicePhrases: string[];
  /** Script ids in the order in which they are offered. */
  ppvSequence: number[];
  personaAge: string;
  personaLocation: string;
  updatedAt: string | null;
}

export const defaultAgentSettings: Readonly<AgentSettings> = Object.freeze({
  mode: 'approval',
  requestedMode: 'approval',
  autoPilotAllowed: false,
  autoDeliveryApproved: false,
  paused: false,
  timezone: 'Europe/Stockholm',
  tone: 'warm',
  replyLength: 'balanced',
  languages: ['sv', 'en'],
  forbiddenTopics: 'Meetups, payments outside Fansly, personal contact details',
  salesRule:
    'Build rapport first. Offer only when there is a clear buying signal. Never pressure or repeat an offer.',
  quietHoursStart: '01:00',
  quietHoursEnd: '08:00',
  autoDelaySeconds: 75,
  autoDailyLimit: 120,
  replyMaxAgeMinutes: 180,
  pinnedVoiceExamples: [],
  forbiddenVoicePhrases: [],
  ppvSequence: [],
  personaAge: '',
  personaLocation: '',
  updatedAt: null,
});

export const voiceLevels = [
  'slangLevel',
  'abbreviationLevel',
  'flirtLevel',
  'spiceLevel',
  'emojiLevel',
  'grammarPerfection',
  'enthusiasmLevel',
  'teasingLevel',
] as const;
export const messageLengths = ['very_short', 'short', 'balanced', 'rich'] as const;
export const capitalizationStyles = ['lowercase', 'natural', 'sentence', 'expressive'] as const;
export const punctuationStyles = ['minimal', 'light', 'natural', 'expressive'] as const;

/** How a creator writes. Levels run from 0 to 100. */
export interface CreatorVoiceProfile extends Record<(typeof voiceLevels)[number], number> {
  messageLength: (typeof messageLengths)[number];
  capitalizationStyle: (typeof capitalizationStyles)[number];
  punctuationStyle: (typeof punctuationStyles)[number];
  languages: string[];
  preferredPhrases: string[];
  avoidedPhrases: string[];
  preferredEmojis: string[];
  avoidedEmojis: string[];
  toneDescription: string;
  customInstructions: string;
  /** The confidence from which a draft may go out on its own. */
  autoSendThreshold: number;
  version: number;
  lastAnalysisAt: string | null;
  analyzedMessageCount: number;
}

export type StoredVoiceProfile = CreatorVoiceProfile & { updatedAt: string | null };

export const defaultVoiceProfile: Readonly<CreatorVoiceProfile> = Object.freeze({
  slangLevel: 50,
  abbreviationLevel: 45,
  flirtLevel: 55,
  spiceLevel: 35,
  emojiLevel: 50,
  grammarPerfection: 35,
  enthusiasmLevel: 55,
  teasingLevel: 45,
  messageLength: 'short',
  capitalizationStyle: 'natural',
  punctuationStyle: 'light',
  languages: ['sv', 'en'],
  preferredPhrases: [],
  avoidedPhrases: [],
  preferredEmojis: [],
  avoidedEmojis: [],
  toneDescription: 'Warm, playful and concise.',
  customInstructions: '',
  autoSendThreshold: 0.86,
  version: 1,
  lastAnalysisAt: null,
  analyzedMessageCount: 0,
});

/** A reply in the creator's own voice, to learn from. */
export interface CreatorMessageExample {
  id: number;
  originalContext: string;
  fanMessage: string;
  creatorMessage: string;
  language: string;
  tone: string;
  conversationType: string;
  source: string;
  approved: boolean;
  qualityScore: number;
}

/** The answer of `GET /api/agent/voice`. */
export interface VoiceOverview {
  profile: StoredVoiceProfile;
  examples: (CreatorMessageExample & { createdAt: string; updatedAt: string })[];
  feedback: { total: number; positive: number; negative: number; edited: number };
}

export interface VoicePreview {
  message?: string;
  language?: string;
  tone?: string;
  confidence?: number;
  requiresHumanReview?: boolean;
}

/** Only `reply` and `offer` are ever sent; the others wait for a person. */
export type DraftAction = 'reply' | 'offer' | 'wait' | 'escalate';
export type DraftTrigger = 'inbound' | 'purchase_followup' | 'offer_nudge';

/** A fan who has told an age under 18 is held back for good. The hold is a draft with this reason code. */
export const ageHoldCode = 'age_risk';

export interface AgentDraft {
  id: number;
  body: string;
  intent: string;
  action: DraftAction;
  scriptId: number | null;
  confidence: number;
  reason: string;
  reasonCode: string;
  language: string;
  tone: string;
  riskLevel: string;
  model: string;
  voiceProfileVersion: number;
  generationLatencyMs: number;
  triggerKind: DraftTrigger;
  triggerEventId: number | null;
  triggerOfferId: number | null;
  requiresHumanReview: boolean;
  status: 'pending' | 'sent' | 'rejected';
  sentAt: string | null;
  deliveryError: string;
  createdAt: string;
}

export type QueuePriority =
  | typeof ageHoldCode
  | 'payment_or_delivery_problem'
  | 'recent_verified_purchase'
  | 'high_value_buyer'
  | 'buying_signal'
  | 'active_conversation'
  | 'waiting_reply';

export interface ReplyQueueItem {
  fanId: number;
  handle: string | null;
  displayName: string | null;
  totalSpendCents: number;
  lastPurchaseAt: string | null;
  lastMessageBody: string;
  lastMessageAt: string;
  intent: 'buying' | 'conversation';
  draft: AgentDraft | null;
  priority: number;
  priorityReason: QueuePriority;
}

export interface QueueMetrics {
  needsReply: number;
  oldestWaitMinutes: number;
  buyingSignals: number;
}

export interface CatalogEntry {
  id: number;
  title: string;
  priceCents: number;
  paidMediaCount: number;
  originalPaidMediaCount: number;
  position: number;
}

/** The answer of `GET /api/agent`. */
export interface AgentWorkspace {
  settings: AgentSettings;
  voiceProfile: StoredVoiceProfile;
  queue: ReplyQueueItem[];
  readiness: {
    voice: { ready: boolean; pinnedExamples: number; learnedExamples: number };
    ppv: { ready: boolean; readyScripts: number; catalog: CatalogEntry[] };
  };
  metrics: QueueMetrics;
}

export type EngineStatus = 'ready' | 'backoff';

/** The answer of `GET /api/agent/runtime`. */
export interface AgentRuntime {
  state: {
    status: EngineStatus;
    consecutiveFailures: number;
    backoffUntil: string | null;
    lastErrorCode: string;
    lastErrorAt: string | null;
    lastSuccessAt: string | null;
  };
  settings: AgentSettings;
  quietHoursActive: boolean;
  events: {
    id: number;
    category: string;
    level: string;
    code: string;
    message: string;
    details: Record<string, unknown>;
    createdAt: string;
  }[];
  generations: {
    id: number;
    requestId: string;
    model: string;
    latencyMs: number;
    status: string;
    errorCode: string;
    createdAt: string;
  }[];
}

/** One order to send a message in the creator's Fansly page. */
export interface OndiDeliveryAction extends OndiSendRequest {
  fanId: number;
  triggerKind: DraftTrigger;
  triggerEventId: number | null;
  triggerOfferId: number | null;
  scriptId: number | null;
  customMix: boolean;
}

/** The reason of an order that surely left nothing in the chat, since the chat has gone on or nothing was to be sent. */
export const notDelivered = 'message_not_delivered';

/** What the window tells about an order that it had carried out: the body of `POST /api/agent/drafts/:id/delivery`. */
export interface DeliveryReport {
  ok: boolean;
  /** Fansly's id of the message. */
  messageId: string;
  error: string;
  /** When the message went out, where that is known; the report itself may be late. */
  sentAt?: string;
  /** Fansly's numbers of the media that it carried. */
  attachmentIds?: string[];
}

export interface CycleDiagnostics {
  latestInbound: number;
  latestInboundTotal: number;
  outsideReplyWindow: number;
  candidates: number;
  generated: number;
  generationFailed: number;
  pendingDrafts: number;
  manualReview: number;
  lowConfidence: number;
  nonSendActions: number;
  replyWindowMinutes: number;
  engine: {
    status: EngineStatus;
    consecutiveFailures: number;
    lastErrorCode: string;
    retryAt: string | null;
    lastSuccessAt: string | null;
  };
  paused: boolean;
  quietHoursActive: boolean;
  deliveryMode: AgentMode;
  readyActions: number;
  dispatchedActions: number;
  sentToday?: number;
  dailyLimitReached?: boolean;
}

/** The answer of `POST /api/agent/cycle`. */
export interface AgentCycleResult {
  ok: true;
  mode: AgentMode;
  generated: number;
  commerceGenerated?: number;
  actions: OndiDeliveryAction[];
  limited?: boolean;
  /** There is more to do than one pass does, so the next one needn't wait. */
  hasMore?: boolean;
  diagnostics: CycleDiagnostics;
}
