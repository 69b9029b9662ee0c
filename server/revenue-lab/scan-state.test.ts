/*
 * Checks the scan-state route through a running test service, with one creator and a series of
 * reports. The steps build on each other: the first report sets the high mark that the second must
 * not lower.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type TestService, startTestService } from '../testing/test-service.ts';

let service: TestService;
beforeAll(async () => {
  service = await startTestService();
});
afterAll(() => service.stop());

test('a scan’s progress never goes back, and each report is answered as it came', async () => {
  const { agencyId } = service.owner();
  const creatorId = service.creator(agencyId);
  // A complete, valid report; each call overrides only the fields it is about.
  const report = (more: object) =>
    service.shell.post('/api/internal/revenue-lab/scan-state', {
      creatorId,
      nextGroupOffset: 300,
      groupsScanned: 300,
      historyComplete: true,
      scannedAt: '2026-03-01T10:00:00.000Z',
      ...more,
    });
  await report({});
  // A lower offset, a negative count and a string in place of a boolean.
  const late = { nextGroupOffset: 100, groupsScanned: -5, historyComplete: 'true' };
  // The answer shows the cleaned report, not the stored state.
  expect((await report({ ...late, scannedAt: '2026-03-02T10:00:00.000Z' })).body).toEqual({
    ok: true,
    agencyId,
    creatorId,
    nextGroupOffset: 100,
    groupsScanned: 0,
    historyComplete: false,
    scannedAt: '2026-03-02T10:00:00.000Z',
  });
  // One row remains, with the higher progress and the newer time.
  expect(service.db.all('SELECT * FROM revenue_lab_scans')).toEqual([
    {
      creator_id: creatorId,
      next_group_offset: 300,
      groups_scanned: 300,
      history_complete: 1,
      last_scanned_at: '2026-03-02T10:00:00.000Z',
    },
  ]);
  expect(await report({ creatorId: 9999 })).toMatchObject({
    status: 404,
    body: { error: 'Creator not found' },
  });
  // The owner's session does not open an internal route, even for an existing creator.
  expect((await service.owner().post('/api/internal/revenue-lab/scan-state', { creatorId })).status).toBe(
    401,
  );
});
