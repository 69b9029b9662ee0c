/**
 * Somebody may be signed in to another account than the creator's whose page this is. The shell judges that. Until it
 * has, and for as long as the account is another's, no message and no request leaves the script: all of it has the
 * world around the page through here, so no part can forget to ask.
 */
import { recordOf } from '../shared/fansly/records.ts';
import type { PageContext } from './context.ts';
import { storedToken } from './gateway/api-headers.ts';

export function behindAccountGate(context: PageContext): PageContext {
  const { shell, storage, fetch } = context;
  /** Null until the shell has judged. */
  let isOthers: boolean | null = null;
  const waiting: (() => void)[] = [];

  function judge(answer: unknown) {
    isOthers = recordOf(answer).isOthers === true;
    for (const work of waiting.splice(0)) work();
  }
  /** At once, or when the shell has judged; never in another's account. */
  function whenHers(work: () => void, refuse: () => void = () => undefined) {
    if (isOthers === null) waiting.push(() => whenHers(work, refuse));
    else if (isOthers) refuse();
    else work();
  }
  const passing = <Value>(work: () => Promise<Value>) =>
    new Promise<Value>((resolve, reject) =>
      whenHers(
        () => void work().then(resolve, reject),
        () => reject(new Error('fansly_wrong_account')),
      ),
    );

  shell.on('dovra-fansly-account', judge);
  shell.request('fansly:account', { token: storedToken(storage.local) }).then(
    (answer) => isOthers ?? judge(answer),
    () => isOthers ?? judge(null),
  );
  return {
    ...context,
    fetch: (...request) => passing(() => fetch(...request)),
    shell: {
      data: shell.data,
      on: (...listener) => shell.on(...listener),
      send: (...message) => whenHers(() => shell.send(...message)),
      sendToEmbedder: (...message) => whenHers(() => shell.sendToEmbedder(...message)),
      request: (...question) => passing(() => shell.request(...question)),
    },
  };
}
