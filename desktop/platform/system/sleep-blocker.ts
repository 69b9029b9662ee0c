import { spawn } from 'node:child_process';
import type { SleepBlocker } from '../platform.ts';

/**
 * Keeps the system from idle sleep through a helper program of the system. Each of them ends with this process, so a
 * crash never leaves the computer awake for good.
 */
export function preventSleep(): SleepBlocker {
  const [program, ...args] = helper(process.pid);
  const child = spawn(program, args, { stdio: 'ignore', windowsHide: true });
  let active = true;
  child.on('error', (error) => {
    active = false;
    console.warn(`[dovra] Idle sleep can't be prevented: ${error.message}`);
  });
  child.on('exit', (code) => {
    if (active) console.warn(`[dovra] Idle sleep is no longer prevented: ${program} ended with code ${code}`);
    active = false;
  });
  child.unref();
  return {
    get active() {
      return active;
    },
    release() {
      active = false;
      child.kill();
    },
  };
}

function helper(pid: number): [program: string, ...args: string[]] {
  if (process.platform === 'darwin') return ['caffeinate', '-i', '-w', String(pid)];
  if (process.platform === 'win32') {
    // ES_CONTINUOUS and ES_SYSTEM_REQUIRED: the system stays awake, the display may sleep.
    const signature =
      '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);';
    const script = [
      `$power = Add-Type -PassThru -Name Power -Namespace Dovra -MemberDefinition '${signature}'`,
      '$power::SetThreadExecutionState([uint32]"0x80000001") | Out-Null',
      `Wait-Process -Id ${pid}`,
    ].join('; ');
    return ['powershell', '-NoProfile', '-NonInteractive', '-Command', script];
  }
  const inhibit = ['--what=idle:sleep', '--mode=block', '--who=Dovra', '--why=The agent is at work'];
  return ['systemd-inhibit', ...inhibit, 'tail', `--pid=${pid}`, '-f', '/dev/null'];
}
