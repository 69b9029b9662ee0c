/** Whether the service at this address is ours and has its database. */
export async function isServerUp(url: string, http: typeof fetch): Promise<boolean> {
  try {
    const response = await http(new URL('/api/health', url), { signal: AbortSignal.timeout(2_000) });
    const health = (await response.json()) as { service?: unknown; databaseReady?: unknown } | null;
    return response.ok && health?.service === 'dovra-crm' && health.databaseReady === true;
  } catch {
    return false;
  }
}
