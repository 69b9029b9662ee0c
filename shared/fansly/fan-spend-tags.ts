/** What a fan is called by all that they have ever spent with the creator. */
export interface FanSpendTag {
  id: 'non-buyer' | 'buyer' | 'high-value' | 'whale';
  label: string;
  minimumCents: number;
}

const FAN_SPEND_TAGS = {
  nonBuyer: { id: 'non-buyer', label: 'NON-BUYER', minimumCents: 0 },
  buyer: { id: 'buyer', label: 'BUYER', minimumCents: 1 },
  highValue: { id: 'high-value', label: 'HIGH VALUE', minimumCents: 3_000 },
  whale: { id: 'whale', label: 'WHALE', minimumCents: 10_000 },
} as const satisfies Record<string, FanSpendTag>;

const highestFirst = Object.values<FanSpendTag>(FAN_SPEND_TAGS).reverse();

/** Null unless the sum is whole and proved: part of it would show a lower tag. */
export function verifiedFanSpendTag(
  cents: number,
  { verified = false, partial = false } = {},
): FanSpendTag | null {
  if (!verified || partial) return null;
  return highestFirst.find(({ minimumCents }) => cents >= minimumCents) ?? null;
}
