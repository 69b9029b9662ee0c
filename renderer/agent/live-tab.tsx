/*
 * Lays out the reply queue beside the draft of one fan, under a row of metrics. The queue from the
 * desk state passes through the filter and the search, and the fan to show is then picked from
 * what is left. A click on an entry only tells the desk which fan is selected; the new choice
 * comes back through the store and redraws both columns. Filter and search live in this component
 * alone, so they start afresh when the tab is left and opened again.
 */
import { TextInput } from '@mantine/core';
import { useState } from 'react';
import { useStore } from 'zustand';
import type { ReplyQueueItem } from '../../shared/agent.ts';
import { type Texts, useTexts } from '../shell/texts/texts.tsx';
import { IconCheck, IconSearch } from '../shell/ui/icons.ts';
import { Panel } from '../shell/ui/panel.tsx';
import type { Desk } from './desk/desk.ts';
import { filterQueue, type QueueFilter } from './desk/queue.ts';
import { settingsOf } from './desk/state.ts';
import { DraftReview } from './draft-review.tsx';
import { modeWord } from './live-status.tsx';
import styles from './live-tab.module.css';
import { describeUnused, fanName, formatRelativeAge } from './texts.ts';

/**
 * The order of the keys is the order of the buttons, and each pair is spread into say as its
 * English and Swedish text.
 */
const filters: Record<QueueFilter, readonly [english: string, swedish: string]> = {
  all: ['All', 'Alla'],
  buying: ['Buying', 'Köpsignal'],
  review: ['Review', 'Granskning'],
  errors: ['Errors', 'Fel'],
};

/** Who waits for an answer, and what the agent would say. */
export function LiveTab({ desk, now }: { desk: Desk; now: number }) {
  const { say } = useTexts();
  const state = useStore(desk.state);
  const { queue, selectedFanId } = state;
  // Empty when the agent is used for this creator. Otherwise it takes the place of the heading on
  // the right and holds back the message that the queue is clear, which would wrongly suggest that
  // the chats are looked after.
  const notUsed = describeUnused(state, say);
  const [filter, setFilter] = useState<QueueFilter>('all');
  const [search, setSearch] = useState('');
  const listed = filterQueue(queue, filter, search);
  // If the filter hides the selected fan, the first listed one is shown instead, but the selection
  // in the desk stays. With fan 2 selected and only fan 1 listed, fan 1 shows; once fan 2 is
  // listed again, it returns. An empty list gives undefined and the placeholder. The review is
  // keyed by fanId, so another fan gets a fresh one, while a new draft for the same fan keeps what
  // is being typed.
  const shown = listed.find(({ fanId }) => fanId === selectedFanId) ?? listed[0];
  return (
    <>
      <Metrics desk={desk} />
      <div className={styles.columns}>
        <Panel
          className={styles.queue}
          title={say('Approval queue', 'Godkännandekö')}
          subtitle={say(`${queue.length} conversations`, `${queue.length} konversationer`)}
        >
          <TextInput
            aria-label={say('Search reply queue', 'Sök i svarskön')}
            placeholder={say('Search fan or message', 'Sök kund eller meddelande')}
            leftSection={<IconSearch size={15} />}
            value={search}
            onChange={(event) => setSearch(event.target.value)}
          />
          <div className={styles.filters} role="group" aria-label={say('Filter queue', 'Filtrera kö')}>
            {(Object.keys(filters) as QueueFilter[]).map((name) => (
              <button key={name} type="button" aria-pressed={name === filter} onClick={() => setFilter(name)}>
                {say(...filters[name])}
              </button>
            ))}
          </div>
          <ul>
            {listed.map((item) => (
              <li key={item.fanId}>
                <QueueEntry
                  item={item}
                  isShown={item === shown}
                  now={now}
                  onSelect={() => desk.selectFan(item.fanId)}
                />
              </li>
            ))}
          </ul>
          {!listed.length && !notUsed && (
            <p className={styles.clear}>
              <IconCheck size={20} aria-hidden="true" />
              {say(
                'Queue clear. Every synced conversation has a reply.',
                'Kön är tom. Alla synkade konversationer har svar.',
              )}
            </p>
          )}
        </Panel>
        <Panel>
          {shown ? (
            <DraftReview key={shown.fanId} desk={desk} item={shown} />
          ) : (
            <div className={styles.nothing}>
              <h2>{notUsed || say('Nothing needs a reply', 'Inget väntar på svar')}</h2>
              <p>
                {!notUsed &&
                  say(
                    'Ondi fills this queue from verified Fansly sync.',
                    'Ondi fyller kön från verifierad Fansly-synk.',
                  )}
              </p>
            </div>
          )}
        </Panel>
      </div>
    </>
  );
}

function Metrics({ desk }: { desk: Desk }) {
  const { say } = useTexts();
  const state = useStore(desk.state);
  // These come ready-made with the desk state and are not counted from the list, so searching or
  // filtering leaves them unchanged. A wait of 0 shows as a dash, just like none at all.
  const { needsReply, oldestWaitMinutes, buyingSignals } = state.metrics;
  const settings = settingsOf(state);
  // Needs a key for each mode, as the lookup below has no fallback. The note goes by the mode
  // alone, even while the word above it reads Paused.
  const notes = {
    approval: say('Nothing sends without you', 'Inget skickas utan dig'),
    auto: say('Tempo follows each fan', 'Tempot följer varje kund'),
    shadow: say('Drafts are prepared, nothing sends', 'Utkast skapas, inget skickas'),
  };
  return (
    <dl className={styles.metrics}>
      <Metric
        label={say('Needs reply', 'Behöver svar')}
        note={say('Synced conversations', 'Synkade konversationer')}
      >
        {needsReply}
      </Metric>
      <Metric
        label={say('Oldest wait', 'Äldsta väntan')}
        note={say('Prioritized first', 'Prioriteras först')}
      >
        {oldestWaitMinutes ? `${oldestWaitMinutes}m` : '—'}
      </Metric>
      <Metric
        label={say('Buying signals', 'Köpsignaler')}
        note={say('Human decision required', 'Kräver mänskligt beslut')}
      >
        {buyingSignals}
      </Metric>
      <Metric
        label={say('Control mode', 'Kontrolläge')}
        note={notes[settings.mode]}
        tone={settings.mode === 'approval' ? 'good' : 'accent'}
      >
        {modeWord(settings, say)}
      </Metric>
    </dl>
  );
}

/**
 * Both the value and its note are descriptions of the same term. Without a tone no data-tone
 * attribute is written.
 */
function Metric(props: { label: string; note: string; tone?: string; children: React.ReactNode }) {
  return (
    <div data-tone={props.tone}>
      <dt>{props.label}</dt>
      <dd>{props.children}</dd>
      <dd>{props.note}</dd>
    </div>
  );
}

/**
 * The round initial comes from the display name, then the handle, then the letter F, so it is
 * filled even for a fan with neither. It is hidden from screen readers because the name follows.
 */
function QueueEntry(props: { item: ReplyQueueItem; isShown: boolean; now: number; onSelect: () => void }) {
  const { say } = useTexts();
  const { item } = props;
  // An empty tag leaves the small element out altogether.
  const tag = tagOf(item, say);
  return (
    <button type="button" className={styles.entry} aria-current={props.isShown} onClick={props.onSelect}>
      <i aria-hidden="true">{(item.displayName || item.handle || 'F').slice(0, 1).toUpperCase()}</i>
      <strong>{fanName(item)}</strong>
      <time dateTime={item.lastMessageAt}>{formatRelativeAge(item.lastMessageAt, props.now, say)}</time>
      <span>{item.lastMessageBody || say('No message', 'Inget meddelande')}</span>
      {tag && <small data-reason={item.priorityReason}>{tag}</small>}
    </button>
  );
}

/**
 * The priority reason goes before the intent, so a fan with buying intent and age_risk is tagged
 * AGE and not BUYING. Reasons not listed here fall through to the intent: high_value_buyer with
 * buying intent gives BUYING, while waiting_reply with plain conversation gives no tag.
 */
function tagOf({ priorityReason, intent }: ReplyQueueItem, say: Texts['say']): string {
  if (priorityReason === 'age_risk') return say('AGE', 'ÅLDER');
  if (priorityReason === 'payment_or_delivery_problem') return say('PAYMENT', 'BETALFEL');
  if (priorityReason === 'recent_verified_purchase') return say('NEW SALE', 'NYTT KÖP');
  return intent === 'buying' ? say('BUYING', 'KÖPSIGNAL') : '';
}
