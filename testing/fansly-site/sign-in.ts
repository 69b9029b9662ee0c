import type { Partition } from '../../desktop/platform/platform.ts';
import { fanslySite } from '../../shared/fansly/site.ts';
import type { Creator } from './creator.ts';

/** Leaves in a session what a sign-in on the site would have left there. */
export async function signIn(partition: Partition, creator: Creator): Promise<void> {
  const { webOrigin } = fanslySite;
  await partition.setCookie({
    name: 'f-s-session',
    value: creator.id,
    domain: `.${new URL(webOrigin).host}`,
    path: '/',
    secure: true,
    httpOnly: true,
    sameSite: 'Lax',
    expires: Math.floor(Date.now() / 1000) + 30 * 86_400,
  });
  await partition.writeLocalStorage(webOrigin, {
    session_token: creator.token,
    device_id: creator.deviceId,
  });
}
