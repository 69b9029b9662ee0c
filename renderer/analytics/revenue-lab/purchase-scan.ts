/*
 * Asks the desktop bridge to scan Fansly conversations for purchases and reports progress through
 * a small store. A scan picks its creators, sends one request after another, adds the answers into
 * one set of sums and turns these into a single status line before the caller's data is reloaded.
 * Time-outs are asked again, and other failures are collected so that one creator does not stop
 * the rest. The store's running flag is also the lock against a second scan.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { DesktopBridge, PageOperationResult } from '../../../shared/desktop-bridge.ts';
import type { RevenueLabScanProgress } from '../../../shared/revenue-lab.ts';
import { messageOf } from '../../shell/data/service.ts';
import type { Texts } from '../../shell/texts/texts.tsx';

/**
 * Each update sets all three fields together, so no message or error of an earlier scan lingers
 * beside a new one.
 */
export interface ScanStatus {
  running: boolean;
  message: string;
  error: string;
}

type ScannedCreator = Pick<CreatorWithStats, 'id' | 'status' | 'connection_health'>;

export interface ScanRequest {
  force: boolean;
  /** Reads on where the last scan of older history stopped, instead of the newest conversations. */
  older: boolean;
  /**
   * A creator's id as text, or "all".
   */
  activeCreatorId: string;
  creators: readonly ScannedCreator[];
  /**
   * Read once per creator for the offset of older history. The caller has to pass current progress
   * each time, or an older scan reads the same stretch again.
   */
  scanProgress: readonly RevenueLabScanProgress[];
  /** Shows what the scan has brought. */
  reload: () => Promise<void>;
}

export interface PurchaseScan {
  state: StoreApi<ScanStatus>;
  /** Never fails: every failure ends in the status. A second start while a scan runs does nothing. */
  scanFanslyPurchases(request: ScanRequest): Promise<void>;
}

const groupLimit = 100;
const unusable = new Set(['stale', 'login_required', 'removed', 'paused']);

/** Recovers purchases from the creators' conversations on Fansly, one creator after another. */
export function createPurchaseScan(
  bridge: DesktopBridge,
  texts: () => Texts,
  hasCloud: () => boolean,
): PurchaseScan {
  const state = createStore<ScanStatus>(() => ({ running: false, message: '', error: '' }));
  return {
    state,
    async scanFanslyPurchases({ force, older, scanProgress, reload, ...request }) {
      const { scanRevenueLab } = bridge;
      const creatorIds = creatorsToScan(request);
      // These checks leave the status as it was. There is no await between reading the flag and
      // setting it below, so two quick calls cannot both get through.
      if (!scanRevenueLab || state.getState().running || creatorIds.length === 0) return;
      const { say } = texts();
      state.setState({
        running: true,
        message: say('Reading Fansly purchases…', 'Läser Fansly-köp…'),
        error: '',
      });
      try {
        const sums = newSums();
        for (const creatorId of creatorIds) {
          const saved = scanProgress.find((progress) => progress.creatorId === creatorId);
          // Without saved progress an older scan starts at 0, just like a normal one. Each creator
          // gets one stretch per scan, so a long history takes several older scans.
          const groupOffset = older ? (saved?.nextGroupOffset ?? 0) : 0;
          const ask = () => scanRevenueLab({ creatorId, force, groupLimit, groupOffset });
          add(sums, await answerOf(ask));
        }
        // Fails as a whole only if no chat was read and some creator failed. If one of three
        // creators fails and the others were read, the summary mentions it instead.
        if (sums.chats === 0 && sums.failures.length > 0) throw new Error(sums.failures.join(', '));
        // The texts are fetched again, so the summary follows a language change made during a long
        // scan. The result is published before the reload; if the reload fails, its error replaces
        // the summary.
        state.setState({
          running: false,
          message: summary(sums, creatorIds.length, { older, hasCloud: hasCloud() }, texts()),
          error: '',
        });
        await reload();
      } catch (error) {
        state.setState({ running: false, message: '', error: messageOf(error, 'Revenue scan failed') });
      }
    },
  };
}

/** The chosen creator whatever its state, or all whose sessions work. */
function creatorsToScan({ activeCreatorId, creators }: Pick<ScanRequest, 'activeCreatorId' | 'creators'>) {
  const ids =
    activeCreatorId && activeCreatorId !== 'all'
      ? [Number(activeCreatorId)]
      : creators
          .filter(({ status, connection_health }) => status === 'active' && !unusable.has(connection_health))
          .map(({ id }) => id);
  return ids.filter((id) => id > 0);
}

const newSums = () => ({
  chats: 0,
  found: 0,
  imported: 0,
  saved: 0,
  hasMore: false,
  unread: 0,
  refused: 0,
  failures: [] as string[],
});
type Sums = ReturnType<typeof newSums>;

/** Large inboxes outlast the shell's wait. The page goes on meanwhile, and the next request gets its result. */
const patience = 15;

/**
 * A rejected request becomes a failed answer, so the loop handles both alike. It ends on success,
 * on any failure other than a time-out, or after the fifteenth attempt, whose answer is returned
 * even if it is another time-out. Each repeat sends the same creator and offset.
 */
async function answerOf(ask: () => Promise<PageOperationResult>): Promise<PageOperationResult> {
  for (let attempt = 1; ; attempt++) {
    const answer: PageOperationResult = await ask().catch((error: unknown) => ({
      ok: false,
      reason: messageOf(error, ''),
    }));
    if (answer?.ok || attempt === patience || !isTimeOut(answer)) return answer;
  }
}

/**
 * Covers spellings such as "timeout", "timed out" and "TIME_OUT".
 */
const isTimeOut = (answer: PageOperationResult | null) => /time[ _-]?d?[ _-]?out/i.test(answer?.reason ?? '');

/**
 * A failed answer adds its reason and no counts. Missing or non-numeric counts become 0, so one
 * odd field cannot turn the totals into NaN. The saved sum counts creators, not purchases, and
 * hasMore stays true once any creator has more.
 */
function add(sums: Sums, answer: PageOperationResult | null): void {
  if (answer?.ok !== true) {
    sums.failures.push(answer?.reason || 'Revenue scan failed');
    return;
  }
  const count = (field: string) => Number(answer[field]) || 0;
  sums.chats += count('groupsScanned');
  sums.found += count('purchasesFound');
  sums.imported += count('imported');
  sums.unread += count('groupsFailed');
  sums.refused += count('groupsRefused');
  sums.saved += answer.savedToCloud === true ? 1 : 0;
  sums.hasMore ||= answer.hasMoreGroups === true;
}

function summary(
  sums: Sums,
  creators: number,
  { older, hasCloud }: { older: boolean; hasCloud: boolean },
  { say }: Texts,
): string {
  const { chats, found, imported, saved, hasMore, unread, refused, failures } = sums;
  // With 12 purchases found and 5 imported, the line reads 5 new and 7 already saved.
  const parts = [
    say(`${chats} chats checked`, `${chats} chattar kontrollerade`),
    say(`${imported} new purchases added`, `${imported} nya köp tillagda`),
    say(`${found - imported} already saved`, `${found - imported} redan sparade`),
  ];
  if (hasCloud) {
    parts.push(
      say(
        `${saved}/${creators} creators confirmed in the cloud database`,
        `${saved}/${creators} modeller bekräftat sparade i molndatabasen`,
      ),
    );
  }
  if (refused > 0) {
    parts.push(
      say(
        `${refused} chats that Fansly no longer opens were passed over`,
        `${refused} chattar som Fansly inte längre öppnar hoppades över`,
      ),
    );
  }
  if (unread > 0) {
    parts.push(
      say(
        `${unread} chats could not be read and are tried again`,
        `${unread} chattar kunde inte läsas och provas igen`,
      ),
    );
  }
  // Remaining history takes precedence. The statement that everything is loaded is made only after
  // an older scan without unread chats; a scan of the newest conversations says nothing about it.
  if (hasMore) parts.push(say('more history is available', 'mer historik finns'));
  else if (older && unread === 0) {
    parts.push(say('all available history is loaded', 'all tillgänglig historik är inläst'));
  }
  if (failures.length > 0) {
    parts.push(
      say(
        `${failures.length} creator could not be scanned right now`,
        `${failures.length} modell kunde inte skannas just nu`,
      ),
    );
  }
  return parts.join(' · ');
}
