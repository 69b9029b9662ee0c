// Plain JavaScript, since the scripts that set the project up need it before anything is installed.
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Where each system keeps a Chromium-based browser, best first. */
function candidates(env, platform) {
  if (platform === 'darwin') {
    return ['Google Chrome', 'Chromium', 'Microsoft Edge'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    );
  }
  if (platform === 'win32') {
    const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(Boolean);
    const programs = [
      'Google/Chrome/Application/chrome.exe',
      'Chromium/Application/chrome.exe',
      'Microsoft/Edge/Application/msedge.exe',
    ];
    return programs.flatMap((program) => folders.map((folder) => join(folder, program)));
  }
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  return names.flatMap((name) => folders.map((folder) => join(folder, name)));
}

/**
 * The browser that shows the app: the setting `DOVRA_BROWSER_PATH`, else the first one installed; null when there is none.
 * @param {NodeJS.ProcessEnv} env
 * @returns {string | null}
 */
export function findBrowser(env = process.env, platform = process.platform, exists = existsSync) {
  return env.DOVRA_BROWSER_PATH || candidates(env, platform).find((file) => exists(file)) || null;
}
