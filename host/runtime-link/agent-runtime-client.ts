/*
 * Carries commands and queries to a forked runtime process and matches the answers to them by a
 * random id. A request first waits for the shared start, is posted and then stays in `#pending`
 * until it is answered or its process ends. Incoming messages are requests to the host, answers,
 * or events, and ordinary answers wait until the events before them are delivered. `#runtime` is
 * the process that counts at the moment: exits of any other are ignored, and answers of the host
 * are not sent to it.
 */
import { randomUUID } from 'node:crypto';
import type { ForkBackgroundProcess } from '../../packages/desktop-shell/index.js';
import type { AppSnapshot } from '../../shared/contracts/application.js';
import type { RuntimeCommandAnswer } from '../../shared/contracts/desktop.js';
import type { RuntimeCommand, RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import {
  isRuntimeFailure,
  isRuntimeHostRequest,
  type RuntimeEvent,
  type RuntimeHostResponse,
  type RuntimeRequest,
  type RuntimeResponse,
} from '../../shared/contracts/runtime-messages.js';
import type {
  RuntimeMigrationReport,
  RuntimeQuery,
  RuntimeQueryAnswers,
} from '../../shared/contracts/runtime-queries.js';
import type { VevaviViewport } from '../../shared/contracts/vevavi.js';
import { RuntimeFailureError } from '../asset-access/runtime-failure-error.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import { RuntimeEventChain, type RuntimeEventDelivery } from './runtime-event-chain.js';
import { runtimeHandshakeLimitMs } from './runtime-handshake.js';
import { RuntimeHostRequests, type RuntimeHostServices } from './runtime-host-requests.js';
import { type RuntimeLaunch, RuntimeProcess } from './runtime-process.js';
import {
  RuntimeHostStoppingError,
  RuntimeProcessExitedError,
  RuntimeProcessSupervisor,
} from './runtime-process-supervisor.js';

/** Why the runtime is asked to end in order. */
export type DrainReason = 'application-quit' | 'update-install' | 'upgrade-restore' | 'upgrade-retry';

/**
 * The whole object is handed on to the event chain, to the host requests and to each process as
 * its launch data.
 */
export interface AgentRuntimeClientDependencies extends RuntimeLaunch, RuntimeEventDelivery, RuntimeHostServices {
  runtimeEntry: string;
  fork: ForkBackgroundProcess;
  supervisor?: RuntimeProcessSupervisor;
  handshakeTimeoutMs?: number;
}

type RequestBody = { kind: 'command'; command: RuntimeCommand } | { kind: 'query'; query: RuntimeQuery };

/**
 * Without `waitForEventPreparation` the answer waits for the events before it. `isSnapshot` marks
 * an answer that must itself be prepared like a snapshot event.
 */
interface AnswerHandling {
  waitForEventPreparation?: boolean;
  isSnapshot?: boolean;
}

interface PendingRequest extends AnswerHandling {
  complete(data: unknown): void;
  fail(reason: unknown): void;
}

/**
 * The host's link to the Agent Runtime. The first request starts the process; when it has ended, the next request starts
 * another one, as soon as the supervisor allows.
 */
export class AgentRuntimeClient implements RuntimeLink {
  readonly #dependencies: AgentRuntimeClientDependencies;
  readonly #supervisor: RuntimeProcessSupervisor;
  readonly #events: RuntimeEventChain;
  readonly #hostRequests: RuntimeHostRequests;
  /**
   * Requests that were posted and not yet answered, by request id.
   */
  readonly #pending = new Map<string, PendingRequest>();
  /**
   * Set from the fork on, so it may not have announced itself yet.
   */
  #runtime: RuntimeProcess | undefined;
  /**
   * Present while a start or a restart is under way; requests wait for it.
   */
  #start: Promise<void> | undefined;
  /** The process that ends because `restart` has asked it to. */
  #replaced: RuntimeProcess | undefined;

  constructor(dependencies: AgentRuntimeClientDependencies) {
    this.#dependencies = dependencies;
    this.#supervisor = dependencies.supervisor ?? new RuntimeProcessSupervisor();
    this.#events = new RuntimeEventChain(dependencies);
    this.#hostRequests = new RuntimeHostRequests(dependencies);
  }

  /** Resolves when a process has announced itself. Everybody who waits shares one start. */
  async start(): Promise<void> {
    if (this.#supervisor.stopped) throw new RuntimeHostStoppingError();
    // A process that is still starting is in `#runtime` too. Only when no start is pending has it
    // announced itself.
    if (!this.#start && this.#runtime) return;
    await (this.#start ?? this.#shareStart(this.#startProcess()));
  }

  async invoke<Command extends RuntimeCommand>(command: Command): Promise<RuntimeCommandAnswer<Command>> {
    const answer = await this.#request({ kind: 'command', command }, { isSnapshot: command.type === 'bootstrap' });
    return answer as RuntimeCommandAnswer<Command>;
  }

  async query<Query extends RuntimeQuery>(query: Query): Promise<RuntimeQueryAnswers[Query['type']]> {
    return (await this.#request({ kind: 'query', query })) as RuntimeQueryAnswers[Query['type']];
  }

  async queryForSnapshotPreparation<Query extends RuntimeQuery>(
    query: Query,
  ): Promise<RuntimeQueryAnswers[Query['type']]> {
    // A preparation runs inside the event chain, so an answer that waited for that chain would
    // wait for itself.
    const answer = await this.#request({ kind: 'query', query }, { waitForEventPreparation: false });
    return answer as RuntimeQueryAnswers[Query['type']];
  }

  migrationReport(): Promise<RuntimeMigrationReport> {
    return this.query({ type: 'runtime.migration.report' });
  }

  refreshModelCatalog(): Promise<RuntimeCommandCompleted> {
    return this.invoke({ type: 'model.catalog.refresh' });
  }

  async persistVevaviViewport(sessionId: string, viewport: VevaviViewport): Promise<void> {
    await this.invoke({ type: 'vevavi.viewport.persist', sessionId, viewport });
  }

  /**
   * Pauses the agents at work, as the end of the application does: the next process offers to go on with their tasks.
   * Whoever asks something meanwhile waits for it.
   */
  restart(timeoutMs = 5_000): Promise<void> {
    // A start under way is left to finish first. Its failure does not matter here, since a new
    // process follows anyway.
    const running = this.#start?.catch(() => {}) ?? Promise.resolve();
    return this.#shareStart(running.then(() => this.#replaceProcess(timeoutMs)));
  }

  /** Lets the runtime finish what it does. Rejects when it had to be killed. */
  async stopAndWait(timeoutMs = 5_000): Promise<void> {
    const runtime = this.#runtime;
    // Comes before the shutdown message, so that the exit finds the supervisor stopped and is not
    // logged as a crash.
    this.#refuseRequests();
    if (!runtime || (await endsInOrder(runtime, timeoutMs))) return;
    // Cleared before the kill, so that `#processEnded` ignores the exit that follows.
    this.#runtime = undefined;
    runtime.kill();
    throw new Error('Agent Runtime did not shut down safely before the deadline');
  }

  /** Ends the runtime at once, whatever it does. */
  stop(): void {
    const runtime = this.#runtime;
    this.#refuseRequests();
    this.#runtime = undefined;
    runtime?.kill();
  }

  #shareStart(start: Promise<void>): Promise<void> {
    const shared = start.finally(() => {
      // A restart may have put its own promise here while this start was running. Clearing that
      // one would let requests through before the new process is ready.
      if (this.#start === shared) this.#start = undefined;
    });
    this.#start = shared;
    return shared;
  }

  async #replaceProcess(timeoutMs: number): Promise<void> {
    const runtime = this.#runtime;
    // Lets `#processEnded` recognise this exit as intended: the requests left over fail, but no
    // crash is counted or logged.
    this.#replaced = runtime;
    if (runtime && !(await endsInOrder(runtime, timeoutMs))) {
      runtime.kill();
      // The next process is forked only when this one has really ended.
      await runtime.ended;
    }
    await this.#startProcess();
  }

  async #startProcess(): Promise<void> {
    await this.#supervisor.waitForStartPermission();
    const runtime = this.#fork();
    // Set before the announcement, so that a stop or an exit during the wait finds the process.
    this.#runtime = runtime;
    this.#supervisor.recordStarted();
    try {
      await runtime.ready;
    } catch (error) {
      // Otherwise it has ended already, or it is being stopped, and that is somebody else's work.
      if (this.#runtime === runtime && !this.#supervisor.stopped) {
        // Reached when the announcement is late or does not fit. This clears `#runtime` before the
        // kill, so the exit is not counted as a second crash.
        this.#lose(error as Error);
        runtime.kill();
      }
      throw error;
    }
  }

  #fork(): RuntimeProcess {
    // The stop may have come during the wait for permission to start.
    if (this.#supervisor.stopped) throw new RuntimeHostStoppingError();
    const launch = this.#dependencies;
    const { fork, runtimeEntry, writeLog, handshakeTimeoutMs = runtimeHandshakeLimitMs(launch) } = launch;
    try {
      const runtime: RuntimeProcess = new RuntimeProcess({
        fork,
        runtimeEntry,
        launch,
        handshakeTimeoutMs,
        writeLog,
        onMessage: (message) => this.#receive(runtime, message),
        onExit: (code) => this.#processEnded(runtime, code),
      });
      return runtime;
    } catch (error) {
      // No process exists that could report an exit, so the failure is counted here.
      this.#supervisor.recordUnexpectedExit();
      throw error;
    }
  }

  async #request(body: RequestBody, handling: AnswerHandling = {}): Promise<unknown> {
    await this.start();
    if (this.#supervisor.stopped) throw new RuntimeHostStoppingError();
    const runtime = this.#runtime;
    // The process can end between its announcement and the moment this caller goes on.
    if (!runtime) throw new Error('Agent Runtime did not remain running after startup');
    const request: RuntimeRequest = { requestId: randomUUID(), ...body };
    return new Promise((complete, fail) => {
      // If posting throws, the promise rejects and no entry is left behind. An answer cannot
      // overtake the entry, as both lines run without a pause.
      runtime.post(request);
      this.#pending.set(request.requestId, { complete, fail, ...handling });
    });
  }

  #receive(runtime: RuntimeProcess, message: unknown): void {
    if (typeof message !== 'object' || message === null) return;
    // Has to be asked first: requests to the host carry a `requestId` too and would pass for
    // answers.
    if (isRuntimeHostRequest(message)) {
      this.#hostRequests.handle(message, (response) => this.#answer(runtime, response));
    } else if ('requestId' in message) {
      this.#settle(message as RuntimeResponse);
    } else {
      this.#events.append(message as RuntimeEvent);
    }
  }

  /** Only whoever asked gets the answer: a later process knows nothing of the request. */
  #answer(runtime: RuntimeProcess, response: RuntimeHostResponse): void {
    if (this.#runtime !== runtime) return;
    try {
      runtime.post(response);
    } catch {
      // It has just ended; its exit is about to be reported.
    }
  }

  #settle(response: RuntimeResponse): void {
    const request = this.#pending.get(response.requestId);
    // The request was answered before, or it has failed with its process.
    if (!request) return;
    // Removed before the wait for the events, so that a crash during that wait cannot fail a
    // request that already has its answer.
    this.#pending.delete(response.requestId);
    // A refused bootstrap has no snapshot to prepare and is settled like any other request.
    if (request.isSnapshot && response.ok) {
      void this.#events.prepareAnswer(response.data as AppSnapshot).then(request.complete, request.fail);
      return;
    }
    const settle = () => {
      if (response.ok) request.complete(response.data);
      else request.fail(failureOf(response));
    };
    // Whoever sees a command complete finds its effects in the pages already.
    if (request.waitForEventPreparation ?? true) void this.#events.delivered().then(settle);
    else settle();
  }

  #processEnded(runtime: RuntimeProcess, code: number | undefined): void {
    // The process was stopped or given up before, and whoever did that has dealt with its
    // requests.
    if (this.#runtime !== runtime) return;
    const { stopped } = this.#supervisor;
    const error = new RuntimeProcessExitedError(code);
    if (this.#replaced === runtime) {
      this.#runtime = undefined;
      this.#failEverything(error);
      return;
    }
    this.#lose(error);
    // Ends a start that still waits for the announcement. `#runtime` is empty by now, so
    // `#startProcess` does not count the crash again.
    runtime.giveUp(error);
    if (stopped) return;
    this.#dependencies.writeLog('error', 'utility.process-exited', { code, supervisor: this.#supervisor.snapshot() });
  }

  /** Whoever waits for the process must hear that it will not answer. */
  #lose(error: Error): void {
    this.#runtime = undefined;
    this.#supervisor.recordUnexpectedExit();
    this.#failEverything(error);
  }

  /**
   * The supervisor is stopped first, so that a start which fails through `giveUp` leaves the
   * process to the caller and no new one is forked.
   */
  #refuseRequests(): void {
    const error = new RuntimeHostStoppingError();
    this.#supervisor.stop();
    this.#runtime?.giveUp(error);
    this.#failEverything(error);
  }

  #failEverything(error: Error): void {
    this.#hostRequests.abortAll();
    // Copied and cleared first, so the map is empty before any caller hears of the failure and
    // asks again.
    const requests = [...this.#pending.values()];
    this.#pending.clear();
    for (const request of requests) request.fail(error);
  }
}

/**
 * A structured failure wins over the plain text. An empty text gets the general message, just as a
 * missing one does.
 */
function failureOf({ failure, error }: RuntimeResponse & { ok: false }): Error {
  return isRuntimeFailure(failure)
    ? new RuntimeFailureError(failure)
    : new Error(error || 'Agent Runtime request failed');
}

/**
 * False means that the process still runs after the time limit; killing it is left to the caller.
 */
async function endsInOrder(runtime: RuntimeProcess, timeoutMs: number): Promise<boolean> {
  try {
    runtime.post({ kind: 'runtime.control.shutdown' });
  } catch {
    runtime.kill(); // its channel is closed: it would never hear us
  }
  return endsWithin(runtime.ended, timeoutMs);
}

async function endsWithin(ended: Promise<void>, timeoutMs: number): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined;
  const deadline = new Promise<false>((resolve) => {
    timer = setTimeout(() => resolve(false), timeoutMs);
  });
  const inTime = await Promise.race([ended.then(() => true), deadline]);
  // Otherwise the timer would keep the host's event loop busy until the limit, 5 seconds by
  // default, although the process has ended.
  clearTimeout(timer);
  return inTime;
}
