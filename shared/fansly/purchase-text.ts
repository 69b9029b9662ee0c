/** Sentences that tell of a sale, such as "Sam has purchased your media for $15". */
import { lastAmount, textAfterAmount } from './amounts.ts';

/** One purchase or tip, as a page or Fansly's own messages tell of it. */
export interface PurchaseSignal {
  /** 1 to 100,000,000. */
  amountCents: number;
  amount: number;
  currency: string;
  /** At most 80 characters, without an "@"; `UNKNOWN_BUYER` when nobody is named. */
  buyer: string;
  kind: 'tip' | 'purchase';
  rawText: string;
  detectedAt: string;
  /** Fansly's own time of the sale. Its clock may be another than this machine's. */
  happenedAt?: string;
  fanslyMediaId: string;
  /** The file that the bought copy was made from. */
  fanslyFileId?: string;
  /** The chat that it was bought in, when Fansly tells that. */
  chatGroupId?: string;
  /** The same whenever the same sale is seen again. */
  fingerprint: string;
}

/** What the script in a Fansly page reports on `dovra:purchase-detected`. */
export interface PagePurchaseSignal extends PurchaseSignal {
  /** Without one it was read off a toast. */
  transport?: 'header-revenue';
  /** For a risen balance: since when the page has shown the one before. */
  risenSince?: string;
  /** The page has just loaded, so the toast may be one that was there before. */
  mayBeOld?: boolean;
  /** The page has just opened another address, which may list old sales. A toast is reported again once it has gone. */
  mayBeListed?: boolean;
  /** When the page has shown a toast that is only reported now. */
  seenAt?: string;
  /** The open chat, when its fan has the buyer's name; empty otherwise. Others may have that name too. */
  chatGroupId: string;
  chatAccountId: string;
  chatHandle: string;
  chatDisplayName: string;
  chatIdentityVerified: boolean;
  pageUrl: string;
  pageTitle: string;
}

export const UNKNOWN_BUYER = 'En kund';
export const MAX_PURCHASE_TEXT = 320;

const PURCHASE_WORDS =
  /\b(purchased?|bought|unlocked|paid\s+for|opened|tipped|tipping|sent\s+(you\s+)?a\s+tip|media[\s_-]?sale)\b/i;
const TIP_WORDS = /\b(tipped|tipping|sent\s+(you\s+)?a\s+tip|tip[\s_-]?received)\b/i;
const BUYER =
  /^\(?\s*(?!has\s)(.{1,80}?)\s*\)?\s+(?:has\s+)?(?:purchased|bought|unlocked|paid\s+for|opened|tipped|sent\s+(?:you\s+)?a\s+tip)\b/i;

/**
 * Fansly's sentences end with the price, or say after it what it was paid for. Where they go on otherwise, the amount belongs
 * to somebody's name: "K. bought my heart for $500 liked your post".
 */
const END =
  /^([\s.,!)"”]*((just |right )?now|(\d+|an?)\s?\p{L}+( ago)?)?[\s.!]*|[\s)]*(:|\b(on|in|during|with|via|from)\b)\s(?!.*\b(liked|followed|commented|subscribed|replied|mentioned)\b).*)$/iu;

const ANNOUNCEMENT =
  /^(.{1,80} (has )?(purchased|bought|unlocked|paid for) (your )?(media|content)\b.* for \D{0,4}\d|Fansly verified PPV purchase$)/i;

/** Whether a text only announces a sale: it holds no word of what was sold. */
export const announcesSale = (text: string): boolean => ANNOUNCEMENT.test(text);

/** Whom a sentence names as the one who has paid; empty when it names nobody. */
export const buyerInText = (text: string): string => BUYER.exec(text)?.[1] ?? '';

/** White space becomes single blanks. A missing value, a record and a zero have no text. */
export const cleanPurchaseText = (value: unknown, max = MAX_PURCHASE_TEXT): string =>
  (value && (typeof value === 'string' || typeof value === 'number') ? String(value) : '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, max);

export interface PurchaseTextOptions {
  detectedAt: string;
  happenedAt?: string;
  /** Where the text was seen. It keeps equal texts of different places apart. */
  sourceUrl?: string;
  buyer?: string;
  /** What Fansly knows the sale by. */
  id?: unknown;
  fanslyMediaId?: unknown;
}

export function parsePurchaseText(value: unknown, options: PurchaseTextOptions): PurchaseSignal | null {
  const text = cleanPurchaseText(value);
  const money = text.length >= 8 && PURCHASE_WORDS.test(text) ? lastAmount(text) : null;
  if (!money || money.amount <= 0 || money.amount > 1_000_000 || !END.test(textAfterAmount(text)))
    return null;

  const buyer = cleanPurchaseText(options.buyer || buyerInText(text), 80).replace(/^@/, '');
  const id = cleanPurchaseText(options.id, 180);
  return {
    amountCents: Math.round(money.amount * 100),
    amount: money.amount,
    currency: money.currency,
    buyer: buyer || UNKNOWN_BUYER,
    kind: TIP_WORDS.test(text) ? 'tip' : 'purchase',
    rawText: text,
    detectedAt: options.detectedAt,
    ...(options.happenedAt && { happenedAt: options.happenedAt }),
    fanslyMediaId: cleanPurchaseText(options.fanslyMediaId, 180),
    fingerprint: `fansly:${id || purchaseTextHash(`${options.sourceUrl || 'live'}:${text}`)}`,
  };
}

/** 32-bit FNV-1a over the first unit of each character, in base 36. */
export function purchaseTextHash(text: string): string {
  let hash = 2_166_136_261;
  for (const character of text) hash = Math.imul(hash ^ character.charCodeAt(0), 16_777_619);
  return (hash >>> 0).toString(36);
}
