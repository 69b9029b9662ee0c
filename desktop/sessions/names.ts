/** Which addresses and partitions belong to Fansly. Everything that the shell lets a page do hangs on these. */
import type { FanslySite } from '../../shared/fansly.ts';

/** Names become folders that get cleared, so nothing but plain characters may follow the prefix. */
export const isFanslyPartition = (name: string): boolean =>
  /^persist:fansly-crm(-[A-Za-z0-9_-]+)?$/.test(name);

export type IsFanslyUrl = (url: string) => boolean;

export function createIsFanslyUrl({ webOrigin }: FanslySite): IsFanslyUrl {
  const web = new URL(webOrigin);
  return (url) => {
    if (!URL.canParse(url)) return false;
    const { protocol, hostname } = new URL(url);
    return protocol === web.protocol && (hostname === web.hostname || hostname.endsWith(`.${web.hostname}`));
  };
}
