/*
 * Draws one purchase of a fan as a list row: a picture or icon, what was bought, the message that
 * came with it, the time and the amounts. A purchase may be a single event, a total over some time
 * or a PPV message, and title and time are worded by which of these it is.
 */
import { useState } from 'react';
import type { FanPurchase } from '../../../shared/fansly/fan-earnings.ts';
import type { FanslyPpvPurchase } from '../../../shared/fansly/ppv-purchases.ts';
import { formatInstant } from '../../shell/calendar.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts, type Texts } from '../../shell/texts/texts.tsx';
import { useCalendar } from '../../shell/window-context.tsx';
import { IconVideo } from '../../shell/ui/icons.ts';
import styles from './commerce-summary.module.css';
import { earningKind } from './earning-kinds.tsx';
import { isVideoMedia, mediaPurchaseTypes, sanitizeMediaUrl } from './purchased-videos.ts';

/**
 * Not each kind of purchase has a source, so its presence is tested before its value. The type
 * must fit too: another type from the same source is treated as an ordinary purchase.
 */
const isPpv = (purchase: FanPurchase): purchase is FanslyPpvPurchase =>
  'source' in purchase && purchase.source === 'fansly-message-api' && mediaPurchaseTypes.has(purchase.type);

export function CommercePurchaseRow({ purchase }: { purchase: FanPurchase }) {
  const { language, say } = useTexts();
  // The currency falls back only when it is undefined. A net amount of 0 is shown, while null or
  // undefined hides that line.
  const { amountCents, netAmountCents, currency = 'USD', createdAt, aggregated, media } = purchase;
  const { label, Icon } = earningKind(purchase.type);
  // Once the picture fails to load it is taken away for as long as this row is mounted, and the
  // icon, which is drawn in any case, remains.
  const [failed, setFailed] = useState(false);
  const picture = sanitizeMediaUrl(media?.thumbnailUrl);
  const message = 'messageText' in purchase ? purchase.messageText.trim() : '';
  // A total covers more than one moment, so it gets a date without a time of day. The calendar
  // hook is called here at each draw, also without a createdAt. Moving this into the condition
  // below would break the order of hooks.
  const time = formatInstant(createdAt, useCalendar(), language, {
    dateStyle: 'medium',
    ...(!aggregated && { timeStyle: 'short' }),
  });
  return (
    <li className={styles.purchase}>
      <span className={styles.thumbnail}>
        <Icon size={17} stroke={1.5} aria-hidden="true" />
        {picture && !failed && (
          <img
            src={picture}
            alt=""
            loading="lazy"
            referrerPolicy="no-referrer"
            onError={() => setFailed(true)}
          />
        )}
        {media && isVideoMedia({ ...media, kind: '' }) && (
          <IconVideo className={styles.clip} size={12} aria-hidden="true" />
        )}
      </span>
      <div>
        <small>{say(...label)}</small>
        <b>{titleOf(purchase, say)}</b>
        {message && <q title={message}>{message}</q>}
        {createdAt && (
          <small>
            {isPpv(purchase) && say('PPV sent · ', 'PPV skickades · ')}
            {time}
          </small>
        )}
      </div>
      <div className={styles.amount}>
        <b>{formatCents(amountCents, currency)}</b>
        {netAmountCents != null && (
          <small>
            {say('Net', 'Netto')} {formatCents(netAmountCents, currency)}
          </small>
        )}
      </div>
    </li>
  );
}

/**
 * The first match wins: PPV, then the media's own title, then a total, then the plain type. A PPV
 * thus keeps its wording even when its media has a title.
 */
function titleOf(purchase: FanPurchase, say: Texts['say']): string {
  const {
    media,
    aggregated,
    type,
    createdAt,
  }: Pick<FanPurchase, 'media' | 'aggregated' | 'type' | 'createdAt'> = purchase;
  if (isPpv(purchase)) {
    // A missing count is taken as one piece. An itemCount of 3 gives the set with 3 media, while 1
    // gives the singular wording.
    const count = media?.itemCount ?? 1;
    return count > 1
      ? say(`Purchased PPV set · ${count} media`, `Köpt PPV-set · ${count} media`)
      : say('Purchased PPV media', 'Köpt PPV-media');
  }
  if (media?.title) return media.title;
  // A total with a date is worded as that day's, one without as the overall total.
  if (aggregated)
    return createdAt
      ? say('Fansly verified daily total', 'Fanslys verifierade dagssumma')
      : say('Fansly verified total', 'Fanslys verifierade summa');
  return type === 'tip' ? say('Tip', 'Dricks') : say('Fansly purchase', 'Fansly-köp');
}
