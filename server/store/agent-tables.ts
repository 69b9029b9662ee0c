import { table } from './table.ts';

// The state of the reply and sales agent. Every row names its creator and, beside it, the creator's agency.

const owner = {
  agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
  creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
} as const;
/** For tables that hold one row per creator. */
const soleOwner = {
  creator_id: 'INTEGER NOT NULL PRIMARY KEY REFERENCES creators(id) ON DELETE CASCADE',
  agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
} as const;

export const aiAgentSettings = table('ai_agent_settings', {
  ...soleOwner,
  /** `approval` (drafts wait for a person) or `auto`. */
  mode: `TEXT NOT NULL DEFAULT 'approval'`,
  tone: `TEXT NOT NULL DEFAULT 'warm'`,
  reply_length: `TEXT NOT NULL DEFAULT 'balanced'`,
  languages: `TEXT NOT NULL DEFAULT '["sv","en"]'`,
  forbidden_topics: `TEXT NOT NULL DEFAULT ''`,
  sales_rule: `TEXT NOT NULL DEFAULT ''`,
  quiet_hours_start: `TEXT NOT NULL DEFAULT '01:00'`,
  quiet_hours_end: `TEXT NOT NULL DEFAULT '08:00'`,
  auto_delay_seconds: 'INTEGER NOT NULL DEFAULT 75',
  auto_daily_limit: 'INTEGER NOT NULL DEFAULT 120',
  reply_max_age_minutes: 'INTEGER NOT NULL DEFAULT 180',
  pinned_voice_examples: `TEXT NOT NULL DEFAULT '[]'`,
  forbidden_voice_phrases: `TEXT NOT NULL DEFAULT '[]'`,
  /** The scripts in the order in which they are offered. */
  ppv_sequence: `TEXT NOT NULL DEFAULT '[]'`,
  persona_age: `TEXT NOT NULL DEFAULT ''`,
  persona_location: `TEXT NOT NULL DEFAULT ''`,
  updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  paused: 'INTEGER NOT NULL DEFAULT 0',
  timezone: `TEXT NOT NULL DEFAULT 'Europe/Stockholm'`,
});

/** Replies and offers that the agent prepared for one conversation. */
export const aiAgentDrafts = table(
  'ai_agent_drafts',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    ...owner,
    fan_id: 'INTEGER NOT NULL REFERENCES fans(id) ON DELETE CASCADE',
    body: 'TEXT NOT NULL',
    intent: `TEXT NOT NULL DEFAULT 'conversation'`,
    confidence: 'REAL NOT NULL DEFAULT 0',
    reason: `TEXT NOT NULL DEFAULT ''`,
    /** `pending`, `sent` or `rejected`. */
    status: `TEXT NOT NULL DEFAULT 'pending'`,
    /** The inbound message that the draft answers. */
    source_message_id: 'INTEGER REFERENCES messages(id) ON DELETE SET NULL',
    action: `TEXT NOT NULL DEFAULT 'reply'`,
    script_id: 'INTEGER REFERENCES scripts(id) ON DELETE SET NULL',
    requires_human_review: 'INTEGER NOT NULL DEFAULT 1',
    sent_at: 'TEXT',
    delivery_error: 'TEXT',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    language: `TEXT NOT NULL DEFAULT 'unknown'`,
    tone: `TEXT NOT NULL DEFAULT 'casual'`,
    risk_level: `TEXT NOT NULL DEFAULT 'low'`,
    reason_code: `TEXT NOT NULL DEFAULT ''`,
    model: `TEXT NOT NULL DEFAULT ''`,
    voice_profile_version: 'INTEGER NOT NULL DEFAULT 1',
    generation_latency_ms: 'INTEGER NOT NULL DEFAULT 0',
    /** `inbound`, `purchase_followup` or `offer_nudge`. */
    trigger_kind: `TEXT NOT NULL DEFAULT 'inbound'`,
    trigger_event_id: 'INTEGER REFERENCES events(id)',
    trigger_offer_id: 'INTEGER REFERENCES ppv_offers(id)',
    /** The fan's messages that the draft was written on, by their source hashes. */
    read_messages: `TEXT NOT NULL DEFAULT '[]'`,
    /** Since when its message may be in the chat. Until that is known, the chat gets nothing else. */
    ordered_at: 'TEXT',
    /** What its chat needs a person for, a line each. A later draft takes it over. */
    held_for: `TEXT NOT NULL DEFAULT ''`,
    /** Names the order to send it, and whoever got that. */
    order_id: 'TEXT',
  },
  {
    indexes: {
      idx_ai_agent_drafts_queue: '(creator_id, status, created_at DESC)',
      idx_ai_agent_drafts_fan: '(fan_id)',
      idx_ai_agent_drafts_message: '(source_message_id)',
      idx_ai_agent_drafts_script: '(script_id)',
      idx_ai_agent_drafts_event: '(trigger_event_id)',
      idx_ai_agent_drafts_offer: '(trigger_offer_id)',
    },
    // One message, purchase or offer never gets two drafts of a kind.
    uniqueIndexes: {
      idx_ai_agent_drafts_source:
        '(creator_id, fan_id, source_message_id) WHERE source_message_id IS NOT NULL',
      idx_ai_agent_drafts_purchase_trigger:
        '(creator_id, fan_id, trigger_event_id) WHERE trigger_event_id IS NOT NULL',
      idx_ai_agent_drafts_offer_nudge:
        '(creator_id, fan_id, trigger_offer_id, trigger_kind) WHERE trigger_offer_id IS NOT NULL',
    },
  },
);

export const creatorVoiceProfiles = table(
  'creator_voice_profiles',
  {
    ...soleOwner,
    slang_level: 'INTEGER NOT NULL DEFAULT 50',
    abbreviation_level: 'INTEGER NOT NULL DEFAULT 45',
    flirt_level: 'INTEGER NOT NULL DEFAULT 55',
    spice_level: 'INTEGER NOT NULL DEFAULT 35',
    emoji_level: 'INTEGER NOT NULL DEFAULT 50',
    grammar_perfection: 'INTEGER NOT NULL DEFAULT 35',
    enthusiasm_level: 'INTEGER NOT NULL DEFAULT 55',
    teasing_level: 'INTEGER NOT NULL DEFAULT 45',
    message_length: `TEXT NOT NULL DEFAULT 'short'`,
    capitalization_style: `TEXT NOT NULL DEFAULT 'natural'`,
    punctuation_style: `TEXT NOT NULL DEFAULT 'light'`,
    languages: `TEXT NOT NULL DEFAULT '["sv","en"]'`,
    preferred_phrases: `TEXT NOT NULL DEFAULT '[]'`,
    avoided_phrases: `TEXT NOT NULL DEFAULT '[]'`,
    preferred_emojis: `TEXT NOT NULL DEFAULT '[]'`,
    avoided_emojis: `TEXT NOT NULL DEFAULT '[]'`,
    tone_description: `TEXT NOT NULL DEFAULT 'Warm, playful and concise.'`,
    custom_instructions: `TEXT NOT NULL DEFAULT ''`,
    auto_send_threshold: 'REAL NOT NULL DEFAULT 0.86',
    version: 'INTEGER NOT NULL DEFAULT 1',
    last_analysis_at: 'TEXT',
    analyzed_message_count: 'INTEGER NOT NULL DEFAULT 0',
    updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  { indexes: { idx_creator_voice_profiles_agency: '(agency_id, creator_id)' } },
);

/** Messages in the creator's own voice, to learn from. */
export const creatorMessageExamples = table(
  'creator_message_examples',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    ...owner,
    original_context: `TEXT NOT NULL DEFAULT ''`,
    fan_message: `TEXT NOT NULL DEFAULT ''`,
    creator_message: 'TEXT NOT NULL',
    language: `TEXT NOT NULL DEFAULT 'unknown'`,
    tone: `TEXT NOT NULL DEFAULT 'casual'`,
    conversation_type: `TEXT NOT NULL DEFAULT 'conversation'`,
    source: `TEXT NOT NULL DEFAULT 'historical'`,
    approved: 'INTEGER NOT NULL DEFAULT 0',
    quality_score: 'REAL NOT NULL DEFAULT 50',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    indexes: {
      idx_creator_message_examples_lookup:
        '(creator_id, approved, language, tone, conversation_type, quality_score DESC)',
    },
  },
);

/** People's ratings and corrections of drafts. */
export const aiMessageFeedback = table(
  'ai_message_feedback',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    ...owner,
    fan_id: 'INTEGER REFERENCES fans(id) ON DELETE SET NULL',
    draft_id: 'INTEGER REFERENCES ai_agent_drafts(id) ON DELETE SET NULL',
    rating: 'INTEGER NOT NULL DEFAULT 0',
    feedback_text: `TEXT NOT NULL DEFAULT ''`,
    original_message: `TEXT NOT NULL DEFAULT ''`,
    edited_message: `TEXT NOT NULL DEFAULT ''`,
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    indexes: {
      idx_ai_message_feedback_creator: '(creator_id, created_at DESC)',
      idx_ai_message_feedback_fan: '(fan_id)',
      idx_ai_message_feedback_draft: '(draft_id)',
    },
  },
);

/** Calls to the cloud's draft generation. */
export const aiGenerationLogs = table(
  'ai_generation_logs',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    ...owner,
    fan_id: 'INTEGER REFERENCES fans(id) ON DELETE SET NULL',
    draft_id: 'INTEGER REFERENCES ai_agent_drafts(id) ON DELETE SET NULL',
    request_id: `TEXT NOT NULL DEFAULT ''`,
    model: `TEXT NOT NULL DEFAULT ''`,
    input_tokens: 'INTEGER NOT NULL DEFAULT 0',
    output_tokens: 'INTEGER NOT NULL DEFAULT 0',
    latency_ms: 'INTEGER NOT NULL DEFAULT 0',
    classification_json: `TEXT NOT NULL DEFAULT '{}'`,
    validation_json: `TEXT NOT NULL DEFAULT '{}'`,
    status: `TEXT NOT NULL DEFAULT 'success'`,
    error_code: `TEXT NOT NULL DEFAULT ''`,
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    indexes: {
      idx_ai_generation_logs_creator: '(creator_id, created_at DESC)',
      idx_ai_generation_logs_fan: '(fan_id)',
      idx_ai_generation_logs_draft: '(draft_id)',
    },
  },
);

/** The agent's back-off after failed generations. */
export const ondiRuntimeState = table('ondi_runtime_state', {
  ...soleOwner,
  consecutive_failures: 'INTEGER NOT NULL DEFAULT 0',
  backoff_until: 'TEXT',
  last_error_code: `TEXT NOT NULL DEFAULT ''`,
  last_error_at: 'TEXT',
  last_success_at: 'TEXT',
  updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
});

export const ondiRuntimeEvents = table(
  'ondi_runtime_events',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    ...owner,
    category: `TEXT NOT NULL DEFAULT 'engine'`,
    level: `TEXT NOT NULL DEFAULT 'info'`,
    code: `TEXT NOT NULL DEFAULT ''`,
    message: `TEXT NOT NULL DEFAULT ''`,
    details_json: `TEXT NOT NULL DEFAULT '{}'`,
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  { indexes: { idx_ondi_runtime_events_creator: '(creator_id, created_at DESC)' } },
);

/** Which machine answers a creator's fans by itself. */
export const ondiLeases = table('ondi_leases', {
  ...soleOwner,
  /** The machine and its latest renewal; empty once it has let go. */
  held_by: `TEXT NOT NULL DEFAULT ''`,
  /** The fans whom it leaves to people, as JSON. */
  left_to_people: `TEXT NOT NULL DEFAULT '[]'`,
});

export const agentTables = [
  aiAgentSettings,
  aiAgentDrafts,
  creatorVoiceProfiles,
  creatorMessageExamples,
  aiMessageFeedback,
  aiGenerationLogs,
  ondiRuntimeState,
  ondiRuntimeEvents,
  ondiLeases,
];
