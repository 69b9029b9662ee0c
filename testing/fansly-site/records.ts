/** What the site stores, in the form in which its API answers it. Prices are thousandths of a dollar. */

export interface Account {
  id: string;
  username: string;
  displayName: string;
  avatar: { url: string };
  followCount: number;
}

export interface PermissionFlag {
  type: number;
  flags: number;
  price: number;
  metadata: string;
}

/** A file. */
export interface Medium {
  id: string;
  mimetype: string;
  type: number;
  filename: string;
  variants: { type: number; mimetype: string; locations: { location: string }[] }[];
}

/** What a creator offers, for money or not. */
export interface Offer {
  id: string;
  accountId: string;
  createdAt: number;
  price: number;
  permissionFlags: number;
  permissions: { permissionFlags: PermissionFlag[] };
  whitelist: { accountId: string; permissionFlags?: number }[];
  purchased: boolean;
}

/** A file as it lies in the vault, and once more for each priced message. */
export interface AccountMedium extends Offer {
  mediaId: string;
  previewId: string | null;
  customFilename: string;
  media: Medium;
  preview: Medium | null;
}

export interface Bundle extends Offer {
  accountMediaIds: string[];
}

export interface Attachment {
  /** 1 for a medium, 2 for a bundle. */
  contentType: number;
  contentId: string;
  pos: number;
}

export interface Message {
  id: string;
  type: number;
  groupId: string;
  senderId: string;
  content: string;
  /** Seconds. */
  createdAt: number;
  attachments: Attachment[];
}

export interface Album {
  id: string;
  title: string;
  type: number;
  accountMediaIds: string[];
}

export interface Notification {
  id: string;
  type: number;
  correlationId: string;
  correlationGroupId: string;
  /** Milliseconds. */
  createdAt: number;
  metadata: string;
}

export const earningTypes = {
  subscription: 15001,
  media: 2110,
  mediaSet: 2116,
  tip: 7101,
  live: 7001,
} as const;

/** A type that nothing here knows. */
export const refundType = 7901;

export type EarningKind = keyof typeof earningTypes;

export interface Earning {
  /** Milliseconds. */
  timestamp: number;
  type: number;
  correlationAccountId: string;
  totalGross: number;
  totalNet: number;
}

/** What Fansly keeps of each sale. */
const feePercent = 20;

export const earning = (timestamp: number, kind: EarningKind, fanId: string, cents: number): Earning => ({
  timestamp,
  type: earningTypes[kind],
  correlationAccountId: fanId,
  totalGross: cents * 10,
  totalNet: (cents * 10 * (100 - feePercent)) / 100,
});
