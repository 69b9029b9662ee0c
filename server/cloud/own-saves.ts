import { createHash } from 'node:crypto';
import { inSlices } from '../base/slices.ts';
import { isRecord } from '../base/values.ts';
import type { ReceivedEnvelope, ReceivedState } from './desktop-state-reader.ts';
import type { Tie } from './workspace-ties.ts';
import { desktopStateTables } from './workspace-tables.ts';

// When the answer to a save gets lost, the cloud may hold a newer revision that is our own. Taken for another device's
// it would replace the changes made here since.

/** Whether the newer state in the cloud is one that we sent, so that the local workspace stands on it. */
export async function isOwnSave(tie: Tie, { revision, state }: ReceivedEnvelope): Promise<boolean> {
  const isNext = () => revision === tie.revision + 1 && tie.unanswered.size > 0;
  if (!state || !isNext()) return false;
  const fingerprint = await stateFingerprint(state);
  return isNext() && tie.unanswered.has(fingerprint);
}

/** The same for equal states, however their JSON is written. */
export async function stateFingerprint(state: ReceivedState): Promise<string> {
  const hash = createHash('sha256');
  await inSlices(hashRows());
  return hash.digest('hex');

  function* hashRows() {
    for (const [key] of desktopStateTables) {
      hash.update(key);
      for (const row of state.rows(key)) {
        const members = isRecord(row) ? Object.entries(row).sort(([a], [b]) => (a < b ? -1 : 1)) : [];
        yield hash.update(JSON.stringify(members));
      }
    }
  }
}
