/*
 * Lays out one fan's notes, spend, media sales and messages in a single panel, straight from the
 * record in the cockpit's shared state and without loading anything itself. Head, tags and
 * messages get that record as a prop, while the note and reply fields read and write their drafts
 * in the same state. With no fan open, a hint takes the place of the whole body. Amounts arrive in
 * cents and go through formatCents, with USD standing in where a record's currency is empty.
 */
import { formatCents, localDateTime } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import styles from './browser-cockpit.module.css';
import { FanHead, FanTags, Messages, NoteField, ReplyField } from './fan-parts.tsx';
import { useCockpit } from './use-cockpit.ts';

/** All that is known of the fan who is open. */
export function FanInsights() {
  // Falsy until a fan is opened, which is why the body tests it before reading notes, events or
  // mediaEvents. A sale without a media_title shows its fansly_media_id instead.
  const { fan } = useCockpit();
  // Used for the dates of the notes; the headings here are fixed English text.
  const { language } = useTexts();
  return (
    <section className={styles.panel}>
      <header>
        <h2>Fan insights</h2>
        <small>Creator + stable fan ID</small>
      </header>
      {fan ? (
        <>
          <FanHead fan={fan} />
          <FanTags fan={fan} />
          <NoteField />
          <h3>Recent notes</h3>
          <ul className={styles.records}>
            {fan.notes.map(({ id, body, created_at }) => (
              <li key={id}>
                <span>{body}</span>
                <small>{localDateTime(created_at, language)}</small>
              </li>
            ))}
          </ul>
          <h3>Spend events</h3>
          <ul className={styles.records}>
            {fan.events.map(({ id, type, amount_cents, currency, raw_text }) => (
              <li key={id}>
                <span>{type}</span>
                <b>{formatCents(amount_cents, currency || 'USD')}</b>
                <small>{raw_text}</small>
              </li>
            ))}
          </ul>
          <h3>Media sold</h3>
          {fan.mediaEvents.length > 0 ? (
            <ul className={styles.records}>
              {fan.mediaEvents.map((sale) => (
                <li key={sale.id}>
                  <span>{sale.media_title || sale.fansly_media_id}</span>
                  <b>{formatCents(sale.amount_cents, sale.currency || 'USD')}</b>
                  <small>{sale.raw_text}</small>
                </li>
              ))}
            </ul>
          ) : (
            <p className={styles.empty}>No media sales tracked yet.</p>
          )}
          <h3>Messages</h3>
          <Messages
            fan={fan}
            empty="Open this fan chat in Fansly and click Sync in the sidebar to capture visible messages."
          />
          <ReplyField placeholder="Write reply for the open Fansly chat" />
        </>
      ) : (
        <p className={styles.empty}>Select a fan to see notes, tags, spend and media history.</p>
      )}
    </section>
  );
}
