/*
 * Draws one purchased video as a list item with its thumbnail, title, day and price. The video
 * icon is in the frame in any case, so a card whose thumbnail has no address or fails to load is
 * not left empty.
 */
import { useState } from 'react';
import { formatInstant } from '../../shell/calendar.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useCalendar } from '../../shell/window-context.tsx';
import { IconCheck, IconVideo } from '../../shell/ui/icons.ts';
import styles from './commerce-summary.module.css';
import type { PurchasedVideo } from './purchased-videos.ts';

export function PaidVideoCard({ video, index }: { video: PurchasedVideo; index: number }) {
  const { language, say } = useTexts();
  const { title, messageText, purchasedAt, purchaseCount, bundleSize } = video;
  const options = { day: 'numeric', month: 'short', year: 'numeric' } as const;
  const day = formatInstant(purchasedAt, useCalendar(), language, options);
  // The amount was paid for the whole bundle, so with more than one medium ' set' marks that it is
  // not the price of this video.
  const amount = formatCents(video.amountCents, video.currency) + (bundleSize > 1 ? ' set' : '');
  return (
    <li className={styles.card} title={messageText || title}>
      <div className={styles.frame}>
        <IconVideo size={22} stroke={1.4} aria-hidden="true" />
        <Thumbnail
          key={video.thumbnailUrl}
          video={video}
          name={say(`Thumbnail for purchased video ${index + 1}`, `Thumbnail för köpt video ${index + 1}`)}
        />
        <span className={styles.paid}>
          <IconCheck size={11} aria-hidden="true" />
          {say('Paid', 'Köpt')}
        </span>
        {purchaseCount > 1 && <span className={styles.times}>{purchaseCount}×</span>}
      </div>
      <b>{title}</b>
      <small>{[day, amount].filter(Boolean).join(' · ')}</small>
      {messageText && <q>{messageText}</q>}
    </li>
  );
}

function Thumbnail({
  video: { thumbnailUrl, thumbnailKind },
  name,
}: {
  video: PurchasedVideo;
  name: string;
}) {
  // The card uses the address as key, so a new address mounts this afresh and one failure does not
  // hide the next picture.
  const [failed, setFailed] = useState(false);
  if (!thumbnailUrl || failed) return null;
  const onError = () => setFailed(true);
  if (thumbnailKind !== 'video') {
    return (
      <img src={thumbnailUrl} alt={name} loading="lazy" referrerPolicy="no-referrer" onError={onError} />
    );
  }
  // Seeks to a twentieth of the length, at most 0.15 seconds: a clip of 2 seconds shows 0.1, one
  // of a minute 0.15.
  return (
    <video
      src={thumbnailUrl}
      aria-label={name}
      muted
      playsInline
      preload="metadata"
      onLoadedMetadata={({ currentTarget }) => {
        // The first frame is often black.
        currentTarget.currentTime = Math.min(0.15, (currentTarget.duration || 0) / 20);
      }}
      onError={onError}
    />
  );
}
