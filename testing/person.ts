/**
 * A person at a page, with real keys and clicks:
 *
 *     const ada = personAt(page);
 *     await ada.tabTo('Creator name');
 *     await ada.type('Mira');
 *     await ada.press('Enter');
 */
import type { Protocol } from 'devtools-protocol';
import { setTimeout } from 'node:timers/promises';
import { vi } from 'vitest';
import type { ChromiumPage } from '../desktop/platform/chromium/page.ts';
import type { Page } from '../desktop/platform/platform.ts';
import { patient } from './patient.ts';

const keys = { Enter: 13, Tab: 9, Escape: 27, ' ': 32, ArrowDown: 40, ArrowUp: 38 };
const texts: Partial<Record<keyof typeof keys, string>> = { Enter: '\r', ' ': ' ' };

const controls = 'button, a, input, textarea, select, [role=button]';
/** Runs in the page: what a control is called. */
const nameOf = `(one) => !one.matches('${controls}') ? '' : (one.getAttribute('aria-label') || one.labels?.[0]?.innerText || one.innerText ||
  one.title || one.placeholder || '').trim()`;

/** Signs and counts may stand before the name, on lines of their own. Runs in the page too. */
const isCalled = (text: string, name: string) => text.split('\n').some((line) => line.startsWith(name));

export function personAt(page: Page) {
  const { session } = page as ChromiumPage;

  async function press(key: keyof typeof keys, { shift = false } = {}) {
    const event = { key, code: key === ' ' ? 'Space' : key, windowsVirtualKeyCode: keys[key] };
    const modifiers = shift ? 8 : 0;
    await move({ type: 'keyDown', ...event, modifiers, text: texts[key] });
    await move({ type: 'keyUp', ...event, modifiers });
  }

  /** The browser never answers for a key that it was still handling when the keyboard went to another page. */
  const move = (event: Protocol.Input.DispatchKeyEventRequest) =>
    Promise.race([session.send('Input.dispatchKeyEvent', event), setTimeout(2_000)]);

  return {
    press,
    type: (text: string) => session.send('Input.insertText', { text }),
    sees: (text: string) =>
      vi.waitFor(async () => {
        const seen = await page.run<string>('document.body?.innerText ?? ""');
        if (!seen.includes(text)) throw new Error(`"${text}" does not show in:\n${seen.slice(0, 3_000)}`);
      }, patient),
    /**
     * Goes with the Tab key to the next control with this name, or a name that begins so. Where none follows it goes
     * back: past its last control the keyboard would leave the page.
     */
    async tabTo(name: string) {
      const look = `(() => {
        const focused = document.activeElement;
        const isNamed = (one) => (${isCalled})((${nameOf})(one), ${JSON.stringify(name)});
        const found = [...document.querySelectorAll('${controls}')].filter((one) =>
          !one.disabled && one.checkVisibility({ visibilityProperty: true }) && isNamed(one));
        const follows = (one) => focused.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_FOLLOWING;
        return { focused: (${nameOf})(focused).slice(0, 40), isThere: isNamed(focused), exists: found.length > 0, isAhead: found.some(follows) };
      })()`;
      const lookRound = () =>
        page.run<{ focused: string; isThere: boolean; exists: boolean; isAhead: boolean }>(look);
      const passed = new Set<string>();
      await vi.waitFor(async () => {
        for (let step = 0; step < 80; step++) {
          const { focused, isThere, exists, isAhead } = await lookRound();
          if (isThere) return;
          if (!exists) throw new Error(`There is no "${name}"`);
          passed.add(focused);
          await press('Tab', { shift: !isAhead });
        }
        throw new Error(`The Tab key does not lead to "${name}", but to: ${[...passed].join(' | ')}`);
      }, patient);
    },
    /** Clicks on what has this name, where a person would find it. */
    async click(name: string) {
      const find = `(() => {
        const found = [...document.querySelectorAll('${controls}')].filter((one) =>
          (${isCalled})((${nameOf})(one), ${JSON.stringify(name)}) && one.checkVisibility({ visibilityProperty: true }) && !one.disabled);
        for (const one of found) {
          one.scrollIntoView({ block: 'nearest' });
          const { left, top, width, height } = one.getBoundingClientRect();
          const [x, y] = [left + width / 2, top + height / 2];
          const hit = document.elementFromPoint(x, y);
          if (one.contains(hit) || hit?.contains(one) && hit.tagName === 'LABEL') return { x, y };
        }
      })()`;
      const place = await vi.waitUntil(() => page.run<{ x: number; y: number } | undefined>(find), patient);
      await page.click(place.x, place.y);
    },
  };
}
