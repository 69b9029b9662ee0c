/*
 * Turns a stored draft row into the shape that clients get, and looks a row up for one agency.
 * Empty or missing columns get a default through ||, which also replaces 0 and an empty text;
 * action, trigger kind and status are only cast, so an unknown value passes through unchanged.
 */
import type { AgentDraft } from '../../../shared/agent.ts';
import type { Reader } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';

/** A draft as the routes answer it. */
export const formatAgentDraft = (row: AiAgentDraftRow): AgentDraft => ({
  id: row.id,
  body: row.body,
  intent: row.intent,
  action: (row.action || 'reply') as AgentDraft['action'],
  scriptId: row.script_id || null,
  confidence: row.confidence,
  reason: row.reason,
  reasonCode: row.reason_code,
  language: row.language || 'unknown',
  tone: row.tone || 'casual',
  riskLevel: row.risk_level || 'low',
  model: row.model,
  voiceProfileVersion: row.voice_profile_version || 1,
  generationLatencyMs: row.generation_latency_ms,
  triggerKind: (row.trigger_kind || 'inbound') as AgentDraft['triggerKind'],
  triggerEventId: row.trigger_event_id || null,
  triggerOfferId: row.trigger_offer_id || null,
  requiresHumanReview: row.requires_human_review !== 0,
  status: row.status as AgentDraft['status'],
  sentAt: row.sent_at || null,
  deliveryError: row.delivery_error ?? '',
  createdAt: row.created_at,
});

/**
 * Asking for the agency as well keeps one agency from reaching another's draft by its id. A null
 * id finds nothing, since in SQL nothing equals NULL.
 */
export const findDraft = (db: Reader, id: number | null, agencyId: number): AiAgentDraftRow | undefined =>
  db.get('SELECT * FROM ai_agent_drafts WHERE id = ? AND agency_id = ?', [id, agencyId]);
