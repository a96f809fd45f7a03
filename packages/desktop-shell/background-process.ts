import { type ChildProcess, fork } from 'node:child_process';
import { EventHub } from './event-hub.js';
import { endWithParent } from './system/end-with-parent.js';

export interface BackgroundProcessEvents {
  message: [unknown];
  exit: [number | undefined]; // undefined: a signal ended it, or it never started
  stdout: [string];
  stderr: [string];
}

export interface BackgroundProcess {
  /** Arrives whole, in order, and with bytes as bytes. Throws when the channel is closed. */
  post(message: unknown): void;
  /** Ends the process at once. Whoever wants an orderly end asks for it with a message first. */
  kill(): void;
  on<Name extends keyof BackgroundProcessEvents>(
    event: Name,
    listener: (...details: BackgroundProcessEvents[Name]) => void,
  ): () => void;
}

export type ForkBackgroundProcess = (options: {
  modulePath: string;
  arguments: readonly string[];
  serviceName: string;
  /** Switches of Node.js itself. */
  nodeSwitches?: readonly string[];
  environment?: Record<string, string>;
}) => BackgroundProcess;

/**
 * Runs a module as a Node.js process of its own. When its channel closes, this process is gone, and the child should end in
 * order; it has five seconds for that.
 */
export const forkBackgroundProcess: ForkBackgroundProcess = (options) => {
  const child = fork(options.modulePath, options.arguments, {
    serialization: 'advanced',
    silent: true,
    // On Windows it would else open a console, or hear of Ctrl+C in ours. The types do not know this option.
    ...({ windowsHide: true } as object),
    execArgv: [
      ...process.execArgv,
      ...(options.nodeSwitches ?? []),
      `--title=${options.serviceName}`,
      ...endWithParent(),
    ],
    env: { ...process.env, ...options.environment },
  });
  const events = new EventHub<BackgroundProcessEvents>();
  child.on('message', (message) => events.emit('message', message));
  for (const stream of ['stdout', 'stderr'] as const) {
    child[stream]?.setEncoding('utf8').on('data', (chunk: string) => events.emit(stream, chunk));
  }
  reportEnd(child, (code) => events.emit('exit', code));
  return {
    post(message) {
      if (!child.connected) throw new Error(`${options.serviceName} has ended and takes no more messages`);
      child.send(message as object);
    },
    kill: () => void child.kill('SIGKILL'),
    on: (event, listener) => events.on(event, listener),
  };
};

function reportEnd(child: ChildProcess, report: (code: number | undefined) => void): void {
  child.on('exit', (code) => report(code ?? undefined));
  child.on('error', () => {
    // Either it did not start, and no exit follows, or a message was on its way when it ended.
    if (child.pid === undefined) report(undefined);
  });
}
