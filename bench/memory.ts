import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';

/** The process of the browser that runs on a profile. */
export const browserOf = (profile: string): number =>
  Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1));

/** Other systems have no such figure. */
export const knowsMemory = process.platform === 'linux';

/** All that the browser and its pages use, in megabytes. */
export async function settledMemory(pid: number): Promise<number> {
  if (!knowsMemory) return 0;
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  return processTree(pid).reduce((sum, member) => sum + memoryOf(member), 0);
}

function processTree(root: number): number[] {
  const parents = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(
      (name) => [Number(name), Number(/^PPid:\s+(\d+)/m.exec(read(`/proc/${name}/status`))?.[1])] as const,
    );
  const tree = [root];
  for (const member of tree)
    tree.push(...parents.filter(([, parent]) => parent === member).map(([pid]) => pid));
  return tree;
}

/** Memory that processes share counts in parts, so that the sum is what they really use. */
const memoryOf = (pid: number) =>
  Number(/^Pss:\s+(\d+)/m.exec(read(`/proc/${pid}/smaps_rollup`))?.[1] ?? 0) / 1024;

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}
