import { safeJson, toText, type JsonObject } from '../../base/values.ts';
import { type CloudAccountClient, CloudAccountError } from '../account-service/client.ts';
import { type ReceivedEnvelope, readEnvelope } from '../copy/reader.ts';

/**
 * The workspace that a cloud session belongs to. The cloud allows itself 30 s to produce a big one. Without `isWanted`
 * any revision is read; of one that isn't, only the number is.
 */
export const requestDesktopState = (
  cloudAccount: Pick<CloudAccountClient, 'exchange'>,
  token: string,
  isWanted?: (revision: number) => boolean,
): Promise<ReceivedEnvelope> =>
  cloudAccount.exchange('GET', '/desktop-state', { token, timeoutMs: 35_000 }, async (answer) => {
    if (answer.ok) return readEnvelope(answer.body!, isWanted);
    const { error } = safeJson(await answer.text()) as JsonObject;
    throw new CloudAccountError(
      toText(error) || `Cloud workspace load failed (${answer.status})`,
      answer.status,
    );
  });
