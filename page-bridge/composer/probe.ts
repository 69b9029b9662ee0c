/** Tells what a staging would find in this page. Nothing is created or sent. */
import { firstText } from '../../shared/fansly/records.ts';
import type { PageContext } from '../context.ts';
import type { BuildApiAttachments } from '../delivery/attachments.ts';
import type { FindSessionProblem } from '../delivery/session.ts';
import type { JobFields } from '../relay.ts';
import { readMedia, type MediaReference } from '../vault/media-reference.ts';
import { findComposer } from './finder.ts';
import type { Hands } from './hands.ts';
import { ensureMessagesComposerOpen } from './open-chat.ts';

interface ProbeNeeds extends Pick<PageContext, 'document' | 'site'> {
  resolveActiveGroupId: () => string;
  findSessionProblem: FindSessionProblem;
  buildApiAttachments: BuildApiAttachments;
  readVaultSnapshot: () => { items: readonly object[] };
  /**
   * The result isn't used; `probeWithOpenChat` only waits for it to finish.
   */
  lookIntoVault: () => Promise<unknown>;
}

export function createProbe({
  document,
  site,
  resolveActiveGroupId,
  findSessionProblem,
  buildApiAttachments,
  readVaultSnapshot,
  lookIntoVault,
}: ProbeNeeds) {
  // `ok` needs a chat, a session without a problem and one attachment for each medium that was
  // read. With no media the last condition holds as 0 === 0, so `ok` then speaks only of chat and
  // session. The lists are cut to three attachments and four misses, while `attachmentCount` gives
  // the full number.
  async function probeFanslyApiStage({ paidMedia }: JobFields) {
    const media = readMedia(paidMedia);
    const groupId = resolveActiveGroupId();
    // An empty string means that no problem was found.
    const hasAuth = (await findSessionProblem()) === '';
    const { attachments, misses } = await buildApiAttachments(media);
    return {
      ok: groupId !== '' && hasAuth && attachments.length === media.length,
      groupId,
      hasAuth,
      attachmentCount: attachments.length,
      attachments: attachments.slice(0, 3),
      misses: misses.slice(0, 4),
      url: document.location.href,
    };
  }

  // A function rather than a stored list, so that each use reads the snapshot anew, also after
  // `lookIntoVault` has run.
  const vaultItems = () => readVaultSnapshot().items as readonly MediaReference[];

  // The first item for which `firstText` gets something from either of the two ids. Undefined when
  // the vault is empty or no item has one.
  const findResolvableVaultSample = () =>
    vaultItems().find((item) => firstText(item.fansly_media_id, item.account_media_id) !== '');

  // `ok` tells only whether there is a composer. The outcome for chat, session and attachments
  // stands apart in `apiProbe.ok`, so one can be true while the other is false.
  async function probeComposer() {
    const hasComposer = findComposer(document) !== null;
    const sample = findResolvableVaultSample();
    // Without a resolvable item, up to four others are shown, so that the report reveals which ids
    // they do carry. The API probe then runs with an empty list.
    const shown = sample ? [sample] : vaultItems().slice(0, 4);
    return {
      ok: hasComposer,
      hasComposer,
      probeOnly: true,
      vaultItemCount: vaultItems().length,
      apiProbe: await probeFanslyApiStage({ paidMedia: sample ? [sample] : [] }),
      resolvableSample: sample !== undefined,
      sampleVaultItems: shown.map(
        ({ title, fansly_media_id, account_media_id, media_id, custom_filename }) => ({
          title,
          fansly_media_id,
          account_media_id,
          media_id,
          custom_filename,
        }),
      ),
    };
  }

  return {
    probeFanslyApiStage,
    /** Looks at the page as it is. */
    probeStage: async ({ apiProbeOnly, ...fields }: JobFields) =>
      apiProbeOnly ? probeFanslyApiStage(fields) : probeComposer(),
    /** The same after a fresh look into the vault, in a chat that is opened when none is. */
    async probeWithOpenChat(hands: Hands) {
      // Both steps must finish before the probe reads the vault and looks for the composer.
      // Whether a chat could be opened isn't checked here, since `probeComposer` reports a missing
      // composer itself.
      await lookIntoVault();
      await ensureMessagesComposerOpen(hands, site.webOrigin);
      return probeComposer();
    },
  };
}
