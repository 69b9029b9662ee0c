/**
 * Tells a Fansly page how the messages fare that it sends by itself. Its script shares no variables with it, so only the
 * shell sees Fansly's answer, and the answer is the quickest proof there is.
 */
import { firstText, recordOf } from '../../shared/fansly/records.ts';
import type { OwnMessage } from '../../shared/fansly/page-channels.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import type { Page, Platform } from '../platform/platform.ts';
import { tellPage } from './page-channels.ts';

const LARGEST_ANSWER_BYTES = 262_144;

export function tellPagesOfOwnMessages(platform: Pick<Platform, 'on'>, site: FanslySite): void {
  platform.on('page-created', ({ page }) => {
    if (page.kind === 'embedded') follow(page, site);
  });
}

function follow(page: Page, { apiOrigin }: FanslySite) {
  let count = 0;
  page.observeNetwork({
    maxBytes: LARGEST_ANSWER_BYTES,
    wants: () => false,
    response: () => undefined,
    posted({ url, body }) {
      const { origin, pathname } = new URL(url);
      if (origin !== apiOrigin || pathname !== '/api/v1/message') return undefined;
      const { groupId, content } = recordOf(parsed(body));
      count += 1;
      const message: OwnMessage = { id: count, groupId: firstText(groupId), content: firstText(content) };
      tellPage(page, 'dovra-own-message', message);
      return ({ status, body: answer }) => {
        const payload = parsed(answer);
        const isRecord = typeof payload === 'object' && payload !== null;
        tellPage(page, 'dovra-own-message', {
          ...message,
          answer: { status, payload: isRecord ? recordOf(payload) : null },
        });
      };
    },
  });
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
