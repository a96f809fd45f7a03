import type { AgentRun } from '../../shared/contracts/agent-execution.js';
import { messageOf } from '../../shared/values/message-of.js';
import { isLeftToNextStart } from '../agent/engine/pi-run-engine.js';
import { PiSessionCleanupError } from '../agent/engine/pi-session-cleanup.js';
import type { ResumePiRun } from '../agent/engine/resume-pi-run.js';
import { settleOrAbort } from '../agent/engine/settle-or-abort.js';
import { normalizeAgentToolBatchError } from '../kernel/normalize-agent-tool-batch-error.js';
import type { AgentRunCoordinator } from '../modules/agent-execution/application/agent-run-coordinator.js';
import type { Services } from '../store/store-services.js';
import type { DurableTaskRuntimeCoordinator } from '../tool-tasks/durable-task-runtime-coordinator.js';
import { createCommandHandler } from './command-handler.js';
import { type RunIdentity, type RunStopping, stopRun } from './stop-run.js';

export interface AgentLifecycleCommandDependencies extends RunStopping {
  services: RunStopping['services'] & Services<'sessionActivation' | 'agentRunReads' | 'agentRunUpdates'>;
  runs: Pick<AgentRunCoordinator, 'run' | 'isActive' | 'cancelAndJoin'>;
  tasks: Pick<DurableTaskRuntimeCoordinator, 'cancelAgentRunTasks' | 'settleAgentRunTasks'>;
  /** Tells the agent what has come of its tool calls. No tool runs. */
  reconcileInterrupted(sessionId: string, runId: string): void;
  /** What the user had added to a run that they have stopped, and the agent has not heard. */
  takeUnheardTexts(sessionId: string, runId: string): string[];
  resumeQueued: ResumePiRun;
}

/** Lets runs go on that were interrupted, and stops runs. */
export function createAgentLifecycleCommandHandler(dependencies: AgentLifecycleCommandDependencies) {
  const { services, publishState } = dependencies;
  const requireAgentRun = ({ sessionId, runId }: RunIdentity, refusal: string): AgentRun => {
    services.sessionActivation.activateSession(sessionId);
    const run = services.agentRunReads.get(runId);
    if (run?.kernel !== 'pi' || run.sessionId !== sessionId) throw new Error(refusal);
    return run;
  };
  return createCommandHandler({
    'agent.resume': async (command) => {
      const { status } = requireAgentRun(command, 'Only an Agent Run can be resumed');
      // While somebody works on the run, or it waits for an answer, its record is true and stays as it is.
      if (dependencies.runs.isActive(command.runId)) throw new Error('Agent Run is already active');
      if (status !== 'queued') throw new Error('Current task cannot continue; send the request again');
      await resume(dependencies, command);
      publishState(command.sessionId);
    },
    'agent.cancel': async (command) => {
      requireAgentRun(command, 'Agent Runs can only be stopped from the Agent panel');
      const isStopped = await stopRun(dependencies, command);
      publishState(command.sessionId);
      const unheardTexts = isStopped ? dependencies.takeUnheardTexts(command.sessionId, command.runId) : [];
      return unheardTexts.length > 0 ? { unheardTexts } : {};
    },
  });
}

async function resume(dependencies: AgentLifecycleCommandDependencies, run: RunIdentity): Promise<void> {
  const { runs, tasks, reconcileInterrupted, resumeQueued } = dependencies;
  const { sessionId, runId } = run;
  await runs.run(runId, async (signal) => {
    let isReconciled = false;
    try {
      const settled = await settleOrAbort(tasks.settleAgentRunTasks(runId), signal);
      if (settled.status === 'aborted') return;
      reconcileInterrupted(sessionId, runId);
      isReconciled = true;
      await resumeQueued(sessionId, runId, signal);
    } catch (error) {
      if (isLeftToNextStart({ signal })) return;
      noteFailure(dependencies, run, error, isReconciled);
    }
  });
}

/** A run whose tool calls are all settled can be tried again. The user who has stopped it is not told of a failure. */
function noteFailure(
  { services, publishState }: AgentLifecycleCommandDependencies,
  { sessionId, runId }: RunIdentity,
  error: unknown,
  isReconciled: boolean,
): void {
  const status = services.agentRunReads.get(runId)?.status;
  if (status === 'cancelled') return;
  const message = messageOf(error, 'Agent Run recovery failed');
  const text = normalizeAgentToolBatchError(message);
  const canRetry = isReconciled && (status === 'queued' || status === 'running');
  services.agentRunUpdates.update(
    runId,
    canRetry
      ? { status: 'queued', detail: services.conversationCopy('recovery.checkpointRetry', { message: text }) }
      : { status: 'failed', progress: 100, detail: text },
  );
  publishState(sessionId);
  throw error instanceof PiSessionCleanupError ? error : new Error(text, { cause: error });
}
