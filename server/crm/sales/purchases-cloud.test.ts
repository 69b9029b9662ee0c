/*
 * Reports a tip to a service started without options and waits until the agency's workspace in the
 * test cloud holds the event.
 */
import { expect, test, vi } from 'vitest';
import { startCloudService } from '../../testing/cloud-service.ts';
import { patient } from '../../../testing/patient.ts';

test('a purchase that the shell reports reaches the cloud copy, also outside cloud-only mode', async () => {
  const service = await startCloudService({});
  try {
    service.cloud.account({ email: 'ada@example.com', agency: 'Northern Lights' });
    const { agencyId } = await service.signIn('ada@example.com');
    await service.shell.post('/api/internal/purchase', {
      creatorId: service.creator(agencyId),
      type: 'tip',
      amountCents: 700,
      fan: { platformFanId: '700100' },
    });
    // Time passes here only by hand, and the answer to the report does not tell that the copy is
    // made, hence the polling.
    service.clock.advance(1500);
    await vi.waitFor(
      () =>
        expect(service.cloud.workspace('northern-lights').state?.events).toMatchObject([
          { amount_cents: 700 },
        ]),
      patient,
    );
  } finally {
    await service.stop();
  }
});
