/*
 * Reads the sales of one creator and fills each with the best title, picture, media and copy that
 * can be found. Each row joins the sale with its fan, its vault item and the JSON detail of its
 * revenue event, of which only the creator is sure to exist. enrich then chooses between these
 * sources field by field, and the content signature is computed last, from the chosen values.
 * Later steps group sales by that signature.
 */
import { announcesSale } from '../../../shared/fansly/purchase-text.ts';
import type { SaleMediaItem } from '../../../shared/revenue-lab.ts';
import { parseInstant } from '../../base/clock.ts';
import { type JsonObject, isRecord, recordOf, safeJson, toNumber, toText } from '../../base/values.ts';
import { type Previews, createPreviews, selectPreviews } from '../../crm/vault/vault-previews.ts';
import { type CreatorPeriod, sinceStart } from '../period.ts';
import { type ContentSignature, contentSignatureForSale } from './content.ts';

/** A verified purchase with what is known of its message. */
export interface RevenueLabSale {
  id: number;
  creatorId: number;
  /**
   * Buyers are counted by this id, not by name, as two fans may share a name.
   */
  fanId: number;
  fanslyMediaId: string;
  amountCents: number;
  /**
   * Links the sale to its revenue event. Without it the join finds no detail, as NULL equals
   * nothing in SQL.
   */
  sourceHash: string | null;
  soldAt: string;
  /** The same in milliseconds. */
  at: number;
  fanName: string;
  creatorName: string;
  mediaTitle: string;
  /**
   * Empty when no source has a picture.
   */
  thumbnailUrl: string;
  mediaItems: SaleMediaItem[];
  /** How many media were sold, listed or not. */
  itemCount: number;
  /**
   * Empty when the only text known is the announcement of the sale.
   */
  messageText: string;
  /**
   * Decides which sales count as the same media with the same copy.
   */
  content: ContentSignature;
}

/** The title of a sale of which nothing is known but the money. */
export const unnamedSale = 'Fansly PPV';

/**
 * The columns added here come from joins or optional fields, hence the nulls; enrich replaces them
 * with defaults.
 */
interface SaleRow extends Pick<
  RevenueLabSale,
  'id' | 'creatorId' | 'fanId' | 'fanslyMediaId' | 'amountCents' | 'sourceHash' | 'soldAt'
> {
  rawText: string | null;
  fanName: string | null;
  creatorName: string | null;
  vaultTitle: string | null;
  vaultFilename: string | null;
  vaultThumbnail: string | null;
  detail: string | null;
}

export function readSales(period: CreatorPeriod): RevenueLabSale[] {
  // Built once for the creator and shared by all its sales, so the previews are not queried again
  // for each row.
  const previews = createPreviews(period.all(selectPreviews));
  return period
    .all<SaleRow>(
      `SELECT s.id, s.creator_id AS creatorId, s.fan_id AS fanId, s.fansly_media_id AS fanslyMediaId,
              s.amount_cents AS amountCents, s.source_hash AS sourceHash, s.sold_at AS soldAt, s.raw_text AS rawText,
              COALESCE(NULLIF(f.display_name, ''), f.handle) AS fanName,
              COALESCE(NULLIF(c.display_name, ''), c.handle) AS creatorName,
              v.title AS vaultTitle, v.custom_filename AS vaultFilename, v.local_path AS vaultThumbnail,
              r.raw_payload AS detail
       FROM media_sales s JOIN creators c ON c.id = s.creator_id LEFT JOIN fans f ON f.id = s.fan_id
       LEFT JOIN vault_items v ON v.id = s.vault_item_id
       LEFT JOIN revenue_events r ON r.source_hash = s.source_hash AND r.creator_id = s.creator_id
       WHERE s.creator_id = @creatorId AND ${sinceStart('s.sold_at')}`,
    )
    .map((row) => enrich(row, previews));
}

function enrich(row: SaleRow, previews: Previews): RevenueLabSale {
  const detail = recordOf(safeJson(row.detail));
  const { id, creatorId, fanId, fanslyMediaId, amountCents, sourceHash, soldAt } = row;
  // Kept apart from its fallbacks because they differ: a medium without a name becomes 'PPV
  // media', while the sale first tries its own text.
  const named = toText(detail.mediaTitle) || row.vaultFilename || row.vaultTitle;
  const mediaItems = listedMedia(detail, previews);
  // The listed media come last, so they must be read before this.
  const thumbnailUrl =
    row.vaultThumbnail ||
    previews([detail.fanslyMediaId], detail.mediaThumbnailUrl) ||
    (mediaItems.find((item) => item.thumbnailUrl)?.thumbnailUrl ?? '');
  // A preview alone proves nothing: its address stays on the machine that has read it.
  const isMedium = detail.fanslyMediaId || fanslyMediaId || row.vaultTitle || detail.mediaThumbnailUrl;
  // Stands in for a missing list when something shows that a medium was sold. It is added before
  // the items are counted. With a detail that counts 3 media but lists none, the sale gets 1 item
  // and an itemCount of 3, so isComplete is false.
  if (!mediaItems.length && isMedium) {
    mediaItems.push({
      ...noMedium,
      accountMediaId: toText(detail.fanslyMediaId) || fanslyMediaId,
      title: named || 'PPV media',
      thumbnailUrl,
      kind: 'media',
    });
  }
  // The count is the largest of 1, the reported number and the listed items, so it is never below
  // what is listed. For the copy, the caption goes before the message and the raw text.
  const sale = {
    id,
    creatorId,
    fanId,
    fanslyMediaId,
    amountCents,
    sourceHash,
    soldAt,
    at: parseInstant(soldAt),
    fanName: row.fanName || 'Fansly customer',
    creatorName: row.creatorName || 'Creator',
    mediaTitle: named || copyIn(row.rawText) || unnamedSale,
    thumbnailUrl,
    mediaItems,
    itemCount: Math.max(1, toNumber(detail.mediaItemCount), mediaItems.length),
    messageText: copyIn(detail.ppvCaption) || copyIn(detail.messageText) || copyIn(row.rawText),
  };
  return { ...sale, content: contentSignatureForSale(sale) };
}

/** Some sales carry only the sentence that announced them: nobody was sold anything with that. */
const copyIn = (value: unknown): string => (announcesSale(toText(value)) ? '' : toText(value));

const noMedium: SaleMediaItem = {
  accountMediaId: '',
  mediaId: '',
  title: '',
  thumbnailUrl: '',
  mimetype: '',
  kind: '',
};

/**
 * Anything that is not an array gives an empty list, and entries that are not objects are dropped.
 * Ids are accepted in both spellings and trimmed, because media are grouped by them.
 */
const listedMedia = ({ mediaItems }: JsonObject, previews: Previews): SaleMediaItem[] =>
  (Array.isArray(mediaItems) ? mediaItems : []).filter(isRecord).map((item) => ({
    accountMediaId: (toText(item.accountMediaId) || toText(item.account_media_id)).trim(),
    mediaId: (toText(item.mediaId) || toText(item.media_id)).trim(),
    title: toText(item.title) || toText(item.filename),
    thumbnailUrl: previews(
      [item.accountMediaId, item.account_media_id, item.mediaId, item.media_id],
      item.thumbnailUrl,
    ),
    mimetype: toText(item.mimetype),
    kind: toText(item.kind),
  }));

/** Whether its copy and its whole bundle are known. */
export const isComplete = ({ messageText, mediaItems, itemCount }: RevenueLabSale): boolean =>
  messageText.trim() !== '' && mediaItems.length >= itemCount;
