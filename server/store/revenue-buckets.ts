/** The types of income, in the order of showing, and the column of a day's totals that each adds to. */
export const bucketOf = {
  subscription: 'subscription_cents',
  media: 'media_cents',
  tip: 'tip_cents',
  live: 'live_cents',
  locked_text: 'locked_text_cents',
  other: 'adjusted_cents',
} as const;

export type Bucket = (typeof bucketOf)[keyof typeof bucketOf];
