/** Names the one creator that the sales agent works for, by Fansly handle. Service and shell both keep to it. */
const pilotHandleVariable = 'DOVRA_AGENT_PILOT_HANDLE';

export const readPilotHandle = (env: Readonly<Record<string, string | undefined>>): string =>
  handleOf(env[pilotHandleVariable]);

/** Without a pilot handle, the agent works for nobody. */
export function isPilotCreator(
  creator: { platform_creator_id?: string | null; handle?: string | null } | null | undefined,
  pilotHandle: string,
): boolean {
  if (!creator || !pilotHandle) return false;
  const { platform_creator_id: platformId, handle } = creator;
  return platformId?.trim().toLowerCase() === `handle:${pilotHandle}` || handleOf(handle) === pilotHandle;
}

const handleOf = (text: string | null | undefined): string =>
  (text ?? '').trim().toLowerCase().replace(/^@/, '');
