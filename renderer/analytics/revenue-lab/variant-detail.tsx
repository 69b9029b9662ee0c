/*
 * Shows what lies behind one purchased variant: its full copy, its media and a list of sales
 * facts. `Detail` works out the facts from the variant's totals on each render and hands the copy
 * to `CopyButton`, which keeps only its own brief confirmation as state.
 */
import { Button } from '@mantine/core';
import { useState } from 'react';
import type { RevenueLabPurchasedVariant } from '../../../shared/revenue-lab.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow, useCalendar } from '../../shell/window-context.tsx';
import { IconCheck, IconCopy } from '../../shell/ui/icons.ts';
import styles from './best-sellers.module.css';
import { money, revenueLabPriceLabel, shortDate } from './format.ts';
import { RevenueMediaStrip } from './parts.tsx';

/**
 * The caption goes before the message text. An empty result means that there is no copy, and
 * `Detail` then shows a notice and leaves out the copy button.
 */
export const copyOf = ({ caption, messageText }: RevenueLabPurchasedVariant) =>
  (caption || messageText).trim();

export function Detail({ variant }: { variant: RevenueLabPurchasedVariant }) {
  const { say, language } = useTexts();
  const { purchases, buyers, revenueCents, minimumPriceCents, maximumPriceCents, matchLevel } = variant;
  const copy = copyOf(variant);
  const calendar = useCalendar();
  // The name must fit the value that `revenueLabPriceLabel` gives beside it, so the cases run in
  // the same order: one price, then a price sold more than once, then the range. Change both
  // together.
  const priceName =
    minimumPriceCents === maximumPriceCents
      ? say('Price per sale', 'Pris per köp')
      : variant.mostCommonPriceSales > 1
        ? say('Most common price', 'Vanligaste pris')
        : say('Price range', 'Prisintervall');
  const grouping = {
    exact: say('Exact bundle + copy', 'Exakt mediapaket + text'),
    likely: say('Filenames + copy', 'Filnamn + text'),
    transaction: say('Separate uncertain sale', 'Separat osäkert köp'),
  }[matchLevel];
  // Revenue is in cents: 5000 from 3 buyers rounds to 1667, shown as $16.67, and no buyers gives 0
  // instead of a division by zero. 5 purchases by 3 buyers are 2 repeat buys, never less than 0.
  // The labels also serve as React keys, so they must differ from one another in both languages.
  const facts = [
    [say('First sold', 'Första köp'), shortDate(variant.firstSoldAt, calendar, language)],
    [say('Last sold', 'Senaste köp'), shortDate(variant.lastSoldAt, calendar, language)],
    [say('Revenue / buyer', 'Intäkt per köpare'), money(buyers ? Math.round(revenueCents / buyers) : 0)],
    [say('Repeat buys', 'Återköp'), String(Math.max(0, purchases - buyers))],
    [priceName, revenueLabPriceLabel(variant, say)],
    [say('Grouping', 'Gruppering'), grouping],
  ];
  return (
    <div className={styles.detail}>
      <section>
        <small>{say('EXACT PPV COPY', 'EXAKT PPV-TEXT')}</small>
        <p>
          {copy ||
            say('No copy was found for this older purchase.', 'Ingen text hittades för detta äldre köp.')}
        </p>
        {copy && <CopyButton text={copy} />}
      </section>
      <section>
        <small>{say('FULL BUNDLE', 'HELA PAKETET')}</small>
        <p>
          {variant.itemCount} {say('media items', 'medier')}
        </p>
        <RevenueMediaStrip
          items={variant.mediaItems}
          fallbackUrl={variant.thumbnailUrl}
          title={variant.title}
          expanded
        />
      </section>
      <dl>
        {facts.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
    </div>
  );
}

const copiedTime = 1_500;

function CopyButton({ text }: { text: string }) {
  const { say } = useTexts();
  const { clock } = useAppWindow().environment;
  const [copied, setCopied] = useState(false);
  const copy = async () => {
    try {
      await navigator.clipboard.writeText(text);
    } catch {
      // The browser may refuse the clipboard. The button then keeps its "Copy text" label, so it
      // doesn't confirm a copy that wasn't made.
      return;
    }
    setCopied(true);
    clock.after(copiedTime, () => setCopied(false));
  };
  return (
    <Button
      size="xs"
      variant="default"
      leftSection={
        copied ? <IconCheck size={14} aria-hidden="true" /> : <IconCopy size={14} aria-hidden="true" />
      }
      onClick={() => void copy()}
    >
      {copied ? say('Copied', 'Kopierad') : say('Copy text', 'Kopiera text')}
    </Button>
  );
}
