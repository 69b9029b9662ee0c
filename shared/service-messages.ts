/**
 * What the desktop shell and the service that it has started say to each other over the child process's own channel.
 * No other program can speak there.
 */

/** A number brings a connection that the shell has accepted for the service; `stop` asks the service to end. */
export type ShellMessage = number | 'stop';

export type ServiceMessage =
  /** The database is open, and connections are answered from now on. */
  | { type: 'ready' }
  /** The connection with this number has arrived. Of those before it, none will any more. */
  | { type: 'connected'; connection: number }
  /** The process is ending, but the last save is still on its way: how much of how many bytes. Comes twice a second. */
  | { type: 'saving'; sent: number; bytes: number }
  /** The start has failed, and the process ends. */
  | { type: 'failed'; reason: string };
