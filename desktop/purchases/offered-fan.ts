/**
 * Fansly lists the newest chats first, and tells nothing of a bundle by its number, so no page may find its buyer. The
 * service knows to whom the offer with that number went.
 */
import { z } from 'zod';
import type { ServiceClient } from '../service/client.ts';
import type { SaleReport } from './announced-sales.ts';
import { isRecorded } from './purchase-alert.ts';

const offered = z.object({
  fan: z.object({
    platformFanId: z.string(),
    handle: z.string().catch(''),
    displayName: z.string().catch(''),
  }),
});

/** Fansly's record of a sale once more, with the fan of its offer; nothing where there is none. Never fails. */
export async function reportsByOffer(
  service: Pick<ServiceClient, 'post'>,
  reports: readonly SaleReport[],
  session: string,
): Promise<SaleReport[]> {
  const recorded = reports.find(({ alert }) => isRecorded(alert));
  if (!recorded) return [];
  const { creatorId, fanslyMediaId, chatGroupId } = recorded.alert;
  const answer = await service
    .post('/api/internal/offered-fan', { creatorId, fanslyMediaId, chatGroupId }, session)
    .catch(() => null);
  const fan = offered.safeParse(answer?.body).data?.fan;
  if (!fan) return [];
  const buyer = {
    chatAccountId: fan.platformFanId,
    chatHandle: fan.handle,
    chatDisplayName: fan.displayName,
  };
  return [{ ...recorded, alert: { ...recorded.alert, ...buyer, chatIdentityVerified: true } }];
}
