import { statSync } from 'node:fs';
import type { SandboxCommandRequest } from '../infrastructure/process/sandbox-runner.js';
import type {
  SandboxedCommandExecutionService,
  SandboxedCommandOutcome,
} from '../infrastructure/process/sandboxed-command-execution-service.js';

/** What the program does, and where. All that only its order says is left out. */
export type ProgramCommand = Omit<SandboxCommandRequest, 'laterEnvironment' | 'signal' | 'onOutput'>;

export interface ProgramOrder extends Pick<SandboxCommandRequest, 'signal' | 'onOutput'> {
  /** Who orders, and under which key. */
  environment: Readonly<Record<string, string>>;
}

/** Somebody who leaves a question open for longer can wait for the start of a program, too. */
const longestWaitMs = 5 * 60_000;

/** A program in its sandbox that does nothing before its order, which it carries out as if it had only then been started. */
export class WaitingProgram {
  readonly #identity: string;
  #begin!: (environment: ProgramOrder['environment']) => void;
  #refuse!: (reason: Error) => void;
  readonly #stop = new AbortController();
  readonly #outcome: Promise<SandboxedCommandOutcome>;
  readonly #waiting: NodeJS.Timeout;
  #onOutput: ProgramOrder['onOutput'];
  #isOver = false;

  constructor(commandExecution: Pick<SandboxedCommandExecutionService, 'run'>, command: ProgramCommand) {
    this.#identity = identityOf(command);
    const laterEnvironment = new Promise<ProgramOrder['environment']>((resolve, reject) => {
      this.#begin = resolve;
      this.#refuse = reject;
    });
    laterEnvironment.catch(() => {}); // the outcome tells of it
    this.#outcome = commandExecution.run({
      ...command,
      laterEnvironment,
      signal: this.#stop.signal,
      onOutput: (output) => this.#onOutput?.(output),
    });
    const end = () => {
      this.#isOver = true;
    };
    this.#outcome.then(end, end);
    this.#waiting = setTimeout(() => this.end(), longestWaitMs).unref();
  }

  /** Whether it would do exactly this, and can still be told to. */
  isReadyFor(command: ProgramCommand): boolean {
    return !this.#isOver && this.#identity === identityOf(command);
  }

  order({ environment, signal, onOutput }: ProgramOrder): Promise<SandboxedCommandOutcome> {
    clearTimeout(this.#waiting);
    this.#onOutput = onOutput;
    const stop = () => this.#stop.abort();
    if (signal?.aborted) stop();
    signal?.addEventListener('abort', stop, { once: true });
    this.#begin(environment);
    return this.#outcome;
  }

  /** Nothing is ordered any more. It leaves alone what was ordered. */
  end(): void {
    clearTimeout(this.#waiting);
    this.#isOver = true;
    this.#refuse(new Error('Nothing was ordered'));
  }
}

/** The sandbox goes on showing the files that it was started with, whatever has taken their names since. */
function identityOf(command: ProgramCommand): string {
  const files = command.readRoots.map((path) => {
    const { dev, ino } = statSync(path);
    return [dev, ino];
  });
  return JSON.stringify([command, files]);
}
