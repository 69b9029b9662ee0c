import type { Clock } from '../base/clock.ts';
import type { Log } from '../base/log.ts';
import { ensureRunningTotals } from './running-totals.ts';
import { backUp, removeOldBackups } from './backup.ts';
import { creators, fans } from './crm-tables.ts';
import * as fix from './data-fixes.ts';
import type { Store } from './database.ts';
import {
  type DefaultAgency,
  ensureDefaultAgency,
  replaceOlderScriptBodies,
  seedScriptsForAgency,
  seedTagsForAgency,
} from './defaults.ts';
import { migrateLegacyCreatorConnection } from './legacy-import.ts';
import { removeOldGenerationLogs } from './generation-logs.ts';
import { removeStoredPictures } from './pictures.ts';
import { clearExactDuplicateCreatorStats, purgeMonthAnchorDailyStats } from './revenue-history.ts';
import {
  addMissingColumns,
  allTables,
  columns,
  createMissingIndexes,
  createMissingTables,
} from './schema.ts';
import {
  giveTagsToAgencies,
  mergeLeftovers,
  recoverInterruptedRebuilds,
  reportOldLayouts,
  type Upgrade,
  upgradeTables,
} from './upgrade.ts';

export interface PrepareOptions {
  clock: Clock;
  log: Log;
  /** The user's home folder, where an older database may lie. */
  home?: string;
  skipLegacyImport: boolean;
}

/** What stays for the process's life. */
export interface StoreDefaults {
  defaultAgency: DefaultAgency;
}

type Context = Upgrade & PrepareOptions;

/**
 * What every start does, in order. Each step finds out for itself whether there is anything to do, so a current
 * database passes through unchanged and one of any earlier layout comes out current.
 */
const steps: Record<string, (context: Context) => void> = {
  // The layout.
  'recover interrupted rebuilds': recoverInterruptedRebuilds,
  'create missing tables': ({ db }) => createMissingTables(db),
  'add missing columns': ({ db }) => allTables.forEach((table) => addMissingColumns(db, table)),
  'one draft for each message': ({ db }) => fix.removeDuplicateDrafts(db),
  // Records without an owner go to the default agency's placeholder creator, which needs a current creators table.
  'upgrade creators and fans': (context) => upgradeTables(context, [creators, fans]),
  'give tags to agencies': giveTagsToAgencies,
  'upgrade the other tables': (context) => upgradeTables(context),
  'merge leftovers': mergeLeftovers,
  'create missing indexes': ({ db }) => allTables.forEach((table) => createMissingIndexes(db, table)),
  'report old layouts': reportOldLayouts,
  'remove old backups': ({ db, clock }) => removeOldBackups(db, clock),

  // The data.
  'session namespaces': ({ db, clock }) => fix.fillSessionNamespaces(db, clock),
  'scripts without an agency': ({ db }) => fix.giveScriptsToDefaultAgency(db),
  'hidden placeholders': ({ db }) => fix.hidePlaceholderCreators(db),
  'foreign avatars': ({ db }) => fix.removeForeignAvatars(db),
  'update times of notes': ({ db }) => fix.fillNoteUpdateTimes(db),
  'accounts of the cloud and of this machine': ({ db }) => fix.noteWhereAccountsBelong(db),
  'e-mail bodies': ({ db }) => fix.redactOutbox(db),
  'creators of an older app folder': (context) => {
    if (!context.skipLegacyImport) migrateLegacyCreatorConnection(context.db, context);
  },
  'duplicate revenue histories': (context) => {
    if (columns(context.db, 'creators').includes('agency_id'))
      clearExactDuplicateCreatorStats(context.db, context);
  },
  'month totals among the days': ({ db }) => purgeMonthAnchorDailyStats(db),
  'old generation logs': removeOldGenerationLogs,
  'pictures in purchases': ({ db }) => {
    if (columns(db, 'revenue_events').includes('raw_payload')) removeStoredPictures(db);
  },
  'running totals': ({ db }) => {
    if (columns(db, 'fans').includes('creator_id') && columns(db, 'events').includes('creator_id'))
      ensureRunningTotals(db);
  },

  // The seeds.
  'older script bodies': ({ db }) => replaceOlderScriptBodies(db),
  'default tags and scripts': ({ db }) => {
    const { id } = ensureDefaultAgency(db);
    if (id === 0) return;
    seedTagsForAgency(db, id);
    seedScriptsForAgency(db, id);
  },
};

/** Brings a database of any earlier layout, or an empty one, to the current one. */
export function prepareDatabase(db: Store, options: PrepareOptions): StoreDefaults {
  let backedUp = false;
  const context: Context = {
    ...options,
    db,
    backUp() {
      if (!backedUp) {
        backUp(db);
        // What is known of unsaved changes goes by the rows' numbers, which a rebuild may change.
        if (columns(db, 'cloud_revisions').includes('is_followed'))
          db.run('UPDATE cloud_revisions SET is_followed = 0');
      }
      backedUp = true;
    },
  };
  for (const run of Object.values(steps)) run(context);
  return { defaultAgency: ensureDefaultAgency(db) };
}
