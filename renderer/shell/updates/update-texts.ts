/*
 * Turns an update state into English and Swedish words for the control, its popover and the
 * banner. The functions only read the state they are given, so the same state gives the same
 * texts. They differ in how they treat a status they don't know: controlLabel has a record that
 * won't compile until a new status gets its label, while explanation falls back to a general
 * sentence and noticeTexts to null, both without a word from the compiler.
 */
import type { UpdateState, UpdateStatus } from '../../../shared/desktop-bridge.ts';

/**
 * The order matters: callers spread a pair into `say`, which takes the English text first.
 */
type Pair = readonly [english: string, swedish: string];

/**
 * All labels are built at each call and one is picked, which lets the record's type demand a text
 * for every status. With version 1.4.0, `available` gives "Update 1.4.0"; without a version the
 * trailing space is trimmed and "Update" is left. The percentage is printed as it comes, so 42
 * gives "Downloading 42%".
 */
export function controlLabel({ status, availableVersion, percent }: UpdateState): Pair {
  const labels: Record<UpdateStatus, Pair> = {
    development: ['Local version', 'Lokal version'],
    idle: ['Check updates', 'Sök uppdatering'],
    checking: ['Checking...', 'Kontrollerar...'],
    available: [`Update ${availableVersion ?? ''}`.trim(), `Uppdatering ${availableVersion ?? ''}`.trim()],
    downloading: [`Downloading ${percent}%`, `Laddar ner ${percent}%`],
    downloaded: ['Restart to update', 'Starta om för att uppdatera'],
    installing: ['Restarting...', 'Startar om...'],
    'up-to-date': ['Up to date', 'Senaste versionen'],
    unsupported: ['Updates unavailable', 'Uppdatering ej tillgänglig'],
    error: ['Update failed', 'Uppdatering misslyckades'],
  };
  return labels[status];
}

export function explanation({ status, availableVersion }: UpdateState): Pair {
  switch (status) {
    case 'development':
      return ['You are running the local development version.', 'Du kör en lokal utvecklingsversion.'];
    case 'available':
      return [
        `Version ${availableVersion ?? ''} is ready to download.`,
        `Version ${availableVersion ?? ''} finns redo att laddas ner.`,
      ];
    case 'downloading':
      return [
        'Dovra is downloading the update in the background.',
        'Dovra hämtar uppdateringen i bakgrunden.',
      ];
    case 'downloaded':
      return [
        'The update is ready. Restart when it suits you.',
        'Uppdateringen är klar. Starta om appen när det passar.',
      ];
    case 'installing':
      return ['Dovra restarts with the new version.', 'Dovra startar om med den nya versionen.'];
    case 'up-to-date':
      return ['You are on the latest version.', 'Du använder den senaste versionen.'];
    case 'error':
      return ['Dovra could not check for updates.', 'Dovra kunde inte kontrollera uppdateringen.'];
    // Serves `idle` as well as `checking`: the press that opens the popover from `idle` also sends
    // a check, so the sentence fits before the shell has answered.
    default:
      return ['Dovra is checking for new versions.', 'Dovra kontrollerar efter nya versioner.'];
  }
}

/** The notice above the workspace; none while nothing needs the user. */
export function noticeTexts(state: UpdateState): { title: Pair; text: Pair } | null {
  const { status, currentVersion, availableVersion: version } = state;
  // Without a version there is no banner, whatever the status. An `error` with `availableVersion`
  // null therefore gives null here, while the same error after version 1.4.0 was found gets its
  // texts.
  if (!version) return null;
  switch (status) {
    case 'available':
      return {
        title: ['A new Dovra version is available', 'En ny Dovra-version finns'],
        text: [
          `You are using ${currentVersion}. Download ${version} for the latest improvements.`,
          `Du använder ${currentVersion}. Hämta ${version} för de senaste förbättringarna.`,
        ],
      };
    case 'downloading':
      return {
        title: [`Downloading Dovra ${version}`, `Hämtar Dovra ${version}`],
        text: [
          'You can keep working while the update downloads.',
          'Du kan fortsätta arbeta medan uppdateringen hämtas.',
        ],
      };
    case 'downloaded':
      return {
        title: ['Update ready', 'Uppdateringen är redo'],
        text: [
          `Version ${version} is downloaded and ready to install.`,
          `Version ${version} är hämtad och kan installeras nu.`,
        ],
      };
    case 'error':
      return {
        title: ['Update needs another try', 'Uppdateringen behöver försöka igen'],
        text: [
          'Your current version still works normally. Try downloading the update again.',
          'Din nuvarande version fungerar som vanligt. Försök hämta uppdateringen igen.',
        ],
      };
    // Null keeps the banner away for `idle`, `checking`, `installing`, `up-to-date`, `development`
    // and `unsupported`, even when a version is known.
    default:
      return null;
  }
}
