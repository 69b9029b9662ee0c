import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { findBrowser } from '../desktop/platform/system/find-browser.mjs';

/** Debian and its relatives can bring the browser themselves; elsewhere the app says what to install. */
export function prepareBrowser() {
  if (findBrowser() || process.platform !== 'linux' || process.getuid?.() !== 0 || !isDebian()) return;
  console.log('Installing Chromium …');
  spawnSync('apt-get', ['update', '-qq'], { stdio: ['ignore', 'ignore', 'inherit'] });
  spawnSync('apt-get', ['install', '-y', '-qq', 'chromium'], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
}

function isDebian() {
  return existsSync('/usr/bin/apt-get') && /debian/i.test(readFileSync('/etc/os-release', 'utf8'));
}
