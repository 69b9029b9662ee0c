/*
 * Shows one queue entry and lets an operator judge the agent's answer to it. `DraftReview` chooses
 * between two cards: a warning without a reply field for a draft held over the fan's age, and the
 * reply card for the rest. The cards read the desk's store and call its actions, so a click or a
 * keystroke changes the store and comes back as a new render. What is typed lives in the store by
 * fan, not in the components, and so outlasts a new draft or a change of chat.
 */
import { Button, Textarea } from '@mantine/core';
import { useStore } from 'zustand';
import { ageHoldCode, type AgentDraft, type ReplyQueueItem } from '../../shared/agent.ts';
import { holdReasonsInSwedish } from '../../shared/hold-reasons.ts';
import { useTexts } from '../shell/texts/texts.tsx';
import { IconAlertTriangle, IconThumbDown, IconThumbUp, IconUser } from '../shell/ui/icons.ts';
import { WorkButton } from '../shell/ui/work-button.tsx';
import { useAppWindow } from '../shell/window-context.tsx';
import type { Desk } from './desk/desk.ts';
import { replyTo } from './desk/typed-replies.ts';
import { describeDeliveryError, fanName } from './texts.ts';
import styles from './draft-review.module.css';

/** One fan's newest message, and the agent's answer for a person to judge. */
export function DraftReview({ desk, item }: { desk: Desk; item: ReplyQueueItem }) {
  const { say } = useTexts();
  const { draft } = item;
  // Whole dollars: 12345 cents show as 123. Below 50 cents the figure rounds to 0, and the header
  // then speaks of no verified spend.
  const spend = Math.round(item.totalSpendCents / 100);
  const isHeld = item.priorityReason === ageHoldCode;
  return (
    <>
      <header className={styles.fan}>
        <IconUser size={22} stroke={1.5} aria-hidden="true" />
        <div>
          <h2>{fanName(item)}</h2>
          <p>
            {spend > 0
              ? say(`${spend} USD lifetime value`, `${spend} USD livstidsvärde`)
              : say('No verified spend yet', 'Ingen verifierad spend ännu')}
          </p>
        </div>
        <small data-buying={item.intent === 'buying'}>
          {item.intent === 'buying'
            ? say('Warm buying signal', 'Varm köpsignal')
            : say('Relationship first', 'Relation först')}
        </small>
      </header>
      <blockquote className={styles.message}>
        <small>{say('LATEST FROM CUSTOMER', 'SENASTE FRÅN KUNDEN')}</small>
        <p>{item.lastMessageBody}</p>
      </blockquote>
      {draft && isHeld ? <HeldChat desk={desk} draft={draft} /> : <ReplyCard desk={desk} item={item} />}
    </>
  );
}

/** The fan has told an age under 18. There is nothing to send, only something to know. */
function HeldChat({ desk, draft }: { desk: Desk; draft: AgentDraft }) {
  const { say } = useTexts();
  const { navigation } = useAppWindow();
  // Without a selector `useStore` renders again on every change of the desk's state. `busy` holds
  // back the removal while another action runs, since removing is a request too: it rates the
  // draft down and then reloads the queue.
  const { busy } = useStore(desk.state);
  return (
    <div className={styles.card} data-tone="bad">
      <h3>
        <IconAlertTriangle size={17} aria-hidden="true" />{' '}
        {say('This fan may be under 18', 'Kunden kan vara under 18')}
      </h3>
      <p>
        {say(
          'The fan has told an age under 18 in this chat. Ondi will never write to them again. Look at the chat yourself before anybody answers.',
          'Kunden har uppgett en ålder under 18 i chatten. Ondi skriver aldrig mer till kunden. Läs chatten själv innan någon svarar.',
        )}
      </p>
      <div className={styles.actions}>
        <Button onClick={() => navigation.openFansly(desk.creatorId)}>
          {say('Open Fansly', 'Öppna Fansly')}
        </Button>
        <WorkButton variant="default" busy={busy !== ''} onClick={() => void desk.dismiss(draft)}>
          {say('Remove from queue', 'Ta bort från kön')}
        </WorkButton>
      </div>
    </div>
  );
}

/**
 * Keyed by the action type, so a new kind of action doesn't compile until it has a tag here.
 */
const actionTags: Record<AgentDraft['action'], string> = {
  reply: 'REPLY',
  offer: 'PPV',
  wait: 'WAIT',
  escalate: 'REVIEW',
};

/** One card for a chat, with or without a draft: who types there keeps the field while the agent writes anew. */
function ReplyCard({ desk, item }: { desk: Desk; item: ReplyQueueItem }) {
  const { say } = useTexts();
  const { navigation } = useAppWindow();
  const { busy, typedReplies } = useStore(desk.state);
  const { draft, fanId } = item;
  // Typed text goes into the field if it still fits the draft, otherwise aside. Say it was typed
  // over a plain reply and the new draft offers script 7: the field shows the draft's body and the
  // typed text stands below. "Use this text" types it over the new draft, so it now counts as
  // written for script 7 and fits. `text` is undefined when there is neither draft nor typed text,
  // and the field is left out; an emptied field is '' and stays.
  const { text, aside } = replyTo(typedReplies, item);
  // Built once for two places: above the field when a person must review the draft, below the
  // buttons when not.
  const reason = draft && <span>{say(draft.reason, holdReasonsInSwedish(draft.reason))}</span>;
  return (
    <div className={styles.card}>
      {draft ? <AboutDraft draft={draft} /> : <NoDraft />}
      {/* Before the buttons: whoever is in a hurry reads no further than those. */}
      {draft?.requiresHumanReview && (
        <p className={styles.reason} data-tone="warn">
          <IconAlertTriangle size={15} aria-label={say('Needs review', 'Kräver granskning')} />
          {reason}
        </p>
      )}
      {text !== undefined && (
        <Textarea
          aria-label={say('Reply', 'Svar')}
          autosize={false}
          rows={5}
          value={text}
          onChange={(event) => desk.typeReply(item, event.target.value)}
        />
      )}
      {aside && (
        <div className={styles.aside}>
          <small>{say('YOU HAD TYPED', 'DU HADE SKRIVIT')}</small>
          <p>{aside}</p>
          <Button size="xs" variant="default" onClick={() => desk.typeReply(item, aside)}>
            {say('Use this text', 'Använd texten')}
          </Button>
          <Button size="xs" variant="subtle" onClick={() => desk.dropReply(fanId)}>
            {say('Discard', 'Släng')}
          </Button>
        </div>
      )}
      <div className={styles.actions}>
        {draft ? (
          <DraftActions desk={desk} draft={draft} fanId={fanId} text={text ?? ''} />
        ) : (
          <WorkButton busy={busy !== ''} onClick={() => void desk.requestDraft(fanId)}>
            {busy === `draft:${fanId}`
              ? say('Ondi is thinking…', 'Ondi tänker…')
              : say('Analyze now', 'Analysera nu')}
          </WorkButton>
        )}
        {draft && (
          <Button variant="subtle" onClick={() => navigation.openFansly(desk.creatorId)}>
            {say('Open Fansly', 'Öppna Fansly')}
          </Button>
        )}
      </div>
      {draft && !draft.requiresHumanReview && draft.reason && <p className={styles.reason}>{reason}</p>}
      {draft && !isSendable(draft) && (
        <p className={styles.reason}>
          {say(
            'Ondi won’t send this one. If it needs an answer, write it in Fansly.',
            'Ondi skickar inte det här. Behövs ett svar, skriv det i Fansly.',
          )}
        </p>
      )}
      {draft?.deliveryError && (
        <p className={styles.reason} data-tone="bad">
          {describeDeliveryError(draft.deliveryError, say)}
        </p>
      )}
    </div>
  );
}

/**
 * Drafts that wait or escalate get no send button, and the card says why. The constant stands
 * below its first use, which works because components run only after the module has loaded.
 */
const isSendable = ({ action }: AgentDraft) => action === 'reply' || action === 'offer';

/**
 * Confidence is a fraction shown in whole percent, so 0.834 reads 83%. A draft without one counts
 * as 0.7, and one without a language shows a dash.
 */
function AboutDraft({ draft }: { draft: AgentDraft }) {
  const { say } = useTexts();
  return (
    <div className={styles.about}>
      <strong data-action={draft.action}>ONDI · {actionTags[draft.action]}</strong>
      <span>
        {Math.round((draft.confidence || 0.7) * 100)}% {say('confidence', 'säkerhet')} ·{' '}
        {draft.language || '—'}
      </span>
    </div>
  );
}

/**
 * Takes the place of the draft's heading until a draft arrives. Text that the operator has already
 * typed can still stand in the field below, but it can't be sent from here before then.
 */
function NoDraft() {
  const { say } = useTexts();
  return (
    <div>
      <h3>{say('Ondi is analyzing the next move', 'Ondi analyserar nästa drag')}</h3>
      <p>
        {say(
          'The full chat, your writing style, customer purchase history and PPV results are combined. New replies are prepared automatically.',
          'Hela chatten, din skrivstil, kundens köphistorik och PPV-resultat vägs ihop. Nya svar förbereds automatiskt.',
        )}
      </p>
    </div>
  );
}

/**
 * `draft` and `text` travel separately because sending compares them: a difference is reported to
 * the service as an edited example.
 */
interface DraftActionsProps {
  desk: Desk;
  draft: AgentDraft;
  fanId: number;
  /** As it stands in the field. */
  text: string;
}

function DraftActions({ desk, draft, fanId, text }: DraftActionsProps) {
  const { say } = useTexts();
  // Two kinds of work hold the buttons back. `busy` names the desk's action under way and affects
  // whichever draft is shown; `sending` lists the drafts on their way and affects just those. With
  // draft 5 in `sending` and `busy` empty, draft 6 can still be approved.
  const { busy, sending } = useStore(desk.state);
  const isSending = sending.includes(draft.id);
  return (
    <>
      {isSendable(draft) && (
        <WorkButton busy={busy !== '' || isSending} onClick={() => void desk.approveAndSend(draft, text)}>
          {isSending ? say('Sending…', 'Skickar…') : say('Approve & send', 'Godkänn & skicka')}
        </WorkButton>
      )}
      <WorkButton
        variant="default"
        busy={busy !== '' || isSending}
        onClick={() => void desk.requestDraft(fanId, true)}
      >
        {say('Rewrite', 'Skriv om')}
      </WorkButton>
      <Button
        variant="default"
        px={9}
        {...named(say('Good reply', 'Bra svar'))}
        onClick={() => void desk.rate(draft, 'up')}
      >
        <IconThumbUp size={16} />
      </Button>
      <Button
        variant="default"
        px={9}
        {...named(say('Poor reply', 'Dåligt svar'))}
        onClick={() => void desk.rate(draft, 'down')}
      >
        <IconThumbDown size={16} />
      </Button>
    </>
  );
}

/**
 * Buttons with nothing but an icon have no text of their own. The name serves as the tooltip and
 * as what a screen reader says.
 */
const named = (name: string) => ({ title: name, 'aria-label': name });
