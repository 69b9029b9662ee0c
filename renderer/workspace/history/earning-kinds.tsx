/*
 * Pairs each type of earning with its English and Swedish label and its icon. The table must cover
 * every `FanEarningType` as well as `locked_text`, or it does not compile, and the lookup beside
 * it accepts plain strings.
 */
import type { FanEarningType } from '../../../shared/fansly/earnings.ts';
import { IconCoin, IconGift, IconPhoto, type Icon } from '../../shell/ui/icons.ts';

export interface EarningKind {
  label: readonly [english: string, swedish: string];
  Icon: Icon;
}

/** What fans pay for, in the order in which it is listed. */
export const earningKinds = {
  media: { label: ['Media', 'Media'], Icon: IconPhoto },
  media_set: { label: ['Media sets', 'Media sets'], Icon: IconPhoto },
  tip: { label: ['Tip', 'Dricks'], Icon: IconGift },
  subscription: { label: ['Subscription', 'Prenumeration'], Icon: IconCoin },
  live: { label: ['Live', 'Live'], Icon: IconCoin },
  locked_text: { label: ['Locked text', 'Låst text'], Icon: IconCoin },
  other: { label: ['Other', 'Övrigt'], Icon: IconCoin },
} as const satisfies Record<FanEarningType | 'locked_text', EarningKind>;

/**
 * A type outside the table, say 'gift', finds nothing and gets the label and coin icon of `other`.
 */
export const earningKind = (type: string): EarningKind =>
  (earningKinds as Record<string, EarningKind>)[type] ?? earningKinds.other;
