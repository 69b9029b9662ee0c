import { recordOf, toText } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import { type CloudAccountClient, CloudAccountError } from '../account-service/client.ts';
import { cloudSlugOf } from '../account-service/provisioning.ts';
import type { Tie } from './ties.ts';

export type SessionOwner = ReturnType<typeof createSessionOwner>;

/**
 * The cloud may move a live session to another agency, and then takes and gives that one's copy without a word. So it is
 * asked before each exchange that counts.
 */
export function createSessionOwner({
  db,
  cloudAccount,
}: {
  db: Reader;
  cloudAccount: Pick<CloudAccountClient, 'request'>;
}) {
  return {
    /**
     * Fails when the session is another agency's now, or has ended: a whole workspace would be uploaded only to be
     * refused. Whatever else is wrong, the exchange itself will tell.
     */
    async confirm({ agencyId, token }: Pick<Tie, 'agencyId' | 'token'>): Promise<void> {
      const answer = await cloudAccount
        .request('GET', '/me', { token, timeoutMs: 8000 })
        .catch(() => undefined);
      if (answer?.status === 401) {
        throw new CloudAccountError(toText(answer.body.error) || 'This session is no longer active', 401);
      }
      const agency = answer?.ok ? recordOf(answer.body.agency) : {};
      if (!agency.slug && !agency.id) return;
      const isIt = db.value('SELECT 1 FROM agencies WHERE id = ? AND (slug = ? OR session_namespace = ?)', [
        agencyId,
        cloudSlugOf(agency),
        toText(agency.sessionNamespace),
      ]);
      if (!isIt) throw new CloudAccountError('This session belongs to another agency now', 401);
    },
  };
}
