import { currentRuntimeProtocolVersion } from '../../shared/compatibility/data-format-versions.js';
import type { RuntimeCommand } from '../../shared/contracts/runtime-commands.js';
import type { RuntimeFailure, RuntimeProtocolReady, RuntimeResponse } from '../../shared/contracts/runtime-messages.js';
import type { RuntimeQuery } from '../../shared/contracts/runtime-queries.js';
import { presentAgentError } from '../../shared/failures/present-agent-error.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { HandleCommand } from '../commands/runtime-command-dispatch.js';
import type { HandleQuery } from '../commands/runtime-query-handler.js';
import type { HostAnswerClient, ParentPort } from '../host-link/parent-port.js';
import { reasonOf } from '../kernel/domain-error.js';
import { normalizeAgentToolBatchError } from '../kernel/normalize-agent-tool-batch-error.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';
import type { RuntimeLifecycleCoordinator } from './runtime-lifecycle-coordinator.js';

export interface RuntimeMessageLoopDependencies {
  port: ParentPort;
  launch: Pick<RuntimeLaunchArguments, 'runtimeVersion' | 'runtimeSessionNonce'>;
  lifecycle: Pick<RuntimeLifecycleCoordinator, 'ready' | 'stopAndDrain'>;
  authTokenClient: HostAnswerClient;
  htmlRenderer: HostAnswerClient;
  handleCommand: HandleCommand;
  handleQuery: HandleQuery;
  exit(status: number): void;
}

export interface RuntimeMessageLoop {
  /** Announces this process, and from then on answers the host. */
  start(): void;
  /** Ends the process in order. Only the first call counts. */
  shutdown(): Promise<void>;
}

/** A request as it came: nothing but the identity is certain. */
interface Request {
  requestId: string;
  kind?: unknown;
  command?: RuntimeCommand;
  query?: RuntimeQuery;
}

/** The host gives up after five seconds. */
const drainTimeoutMs = 4_500;

/** Requests do not wait for one another; each gets one answer, after the events that it has caused. */
export function createRuntimeMessageLoop(dependencies: RuntimeMessageLoopDependencies): RuntimeMessageLoop {
  const { port, launch, lifecycle, authTokenClient, htmlRenderer, handleCommand, handleQuery, exit } = dependencies;
  let end: Promise<void> | undefined;

  const shutdown = () => {
    end ??= lifecycle.stopAndDrain(drainTimeoutMs).then(({ timedOut, unsettledTaskIds }) => {
      exit(timedOut || unsettledTaskIds.length > 0 ? 1 : 0);
    });
    return end;
  };

  const carryOut = async ({ kind, command, query }: Request): Promise<unknown> => {
    await lifecycle.ready();
    return kind === 'command' ? handleCommand(typed(command, 'command')) : handleQuery(typed(query, 'query'));
  };

  const answer = async (request: Request): Promise<void> => {
    const { requestId } = request;
    const post = (response: RuntimeResponse) => port.postMessage(response);
    try {
      post({ requestId, ok: true, data: await carryOut(request) });
    } catch (error) {
      const failure = presentFailure(error);
      post({ requestId, ok: false, failure, error: failure.diagnostic });
    }
  };

  const receive = (message: unknown): void => {
    if (isRecord(message) && message.kind === 'runtime.control.shutdown') void shutdown();
    else if (authTokenClient.accept(message) || htmlRenderer.accept(message)) return;
    else if (isRecord(message) && 'requestId' in message) void answer(message as unknown as Request);
    else console.error('[Agent Runtime] A message of the host has no requestId, so nobody can be answered');
  };

  return {
    start() {
      port.postMessage(announcement(launch));
      port.on('message', receive);
    },
    shutdown,
  };
}

const announcement = ({
  runtimeVersion,
  runtimeSessionNonce,
}: RuntimeMessageLoopDependencies['launch']): RuntimeProtocolReady => ({
  type: 'runtime.protocol.ready',
  protocolVersion: currentRuntimeProtocolVersion,
  minimumHostProtocolVersion: currentRuntimeProtocolVersion,
  maximumHostProtocolVersion: currentRuntimeProtocolVersion,
  runtimeVersion,
  capabilities: ['bootstrap-snapshot.v1', 'command-result.v1', 'feature-delta.v1', 'graceful-shutdown.v1'],
  sessionNonce: runtimeSessionNonce,
});

/** The host checks what pages send; of its own requests, only this much has to hold before a handler looks at them. */
function typed<Content extends { type: string }>(content: Content | undefined, kind: string): Content {
  if (isRecord(content) && typeof content.type === 'string') return content;
  throw new Error(`The Agent Runtime was sent a ${kind} without a type`);
}

/** Logs and pages get the diagnostic, so it goes without secrets and local paths. */
function presentFailure(error: unknown): RuntimeFailure {
  const message = error instanceof Error ? error.message : 'Unknown Agent Runtime error';
  const presented = presentAgentError(error, 'system');
  // Pages have words for some codes only; the host goes by all of them.
  const reason = reasonOf(error);
  const detail = presented.detail ?? (reason && { code: reason.code });
  return { diagnostic: normalizeAgentToolBatchError(message), error: detail ? { ...presented, detail } : presented };
}
