/**
 * What the scripts' part in a chat is given: `ChatScriptsPanel` (chat-scripts-panel.tsx), in which a script is picked,
 * and `ScriptSendPreview` (script-send-preview.tsx), in which it is checked and sent. Both belong to one open chat.
 */
import type { ScriptMediaItem, ScriptRow } from '../../../shared/scripts.ts';

export interface OpenChat {
  creatorId: number;
  /** Fansly's message group; empty while the page hasn't told it. */
  groupId: string;
  /** Tells fans apart: the creator and the fan's account, or the fan's handle while the account is unknown. */
  key: string;
  fan: {
    /** Fansly's account id; empty until the page has told it. */
    accountId: string;
    /** As the page shows it, with its "@". */
    handle: string;
    /** The display name; empty when the page shows none. */
    name: string;
    avatarUrl: string;
  };
}

export interface ScriptDraft {
  script: ScriptRow;
  body: string;
  priceCents: number;
  media: ScriptMediaItem[];
}

/** Sends to the chat that the draft was made for, or not at all. Answers whether Fansly has it; tells the user itself. */
export type SendScript = (draft: ScriptDraft) => Promise<boolean>;

export interface ChatScriptsPanelProps {
  chat: OpenChat;
  /** Opens the send preview. */
  onPick: (script: ScriptRow) => void;
  /** Leads to the scripts workspace. */
  onMore: () => void;
}

export interface ScriptSendPreviewProps {
  chat: OpenChat;
  script: ScriptRow;
  /** What an earlier send of this script to this chat failed with. */
  unsent?: ScriptDraft;
  send: SendScript;
  /** The sender calls it too, as soon as the staging has begun. */
  onClose: () => void;
}
