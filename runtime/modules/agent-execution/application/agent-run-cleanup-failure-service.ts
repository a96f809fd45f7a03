/*
 * Adds a cleanup failure to the detail of a run and ends the run as failed if it was still active.
 * The reason is checked and shortened first; reading the run, writing its status and detail,
 * failing its open tool calls and touching the session then share one transaction. Recording may
 * be repeated, since joinDetail leaves a detail alone that already has the reason.
 */
import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { SessionSettingsService } from '../../conversation/session-settings-service.js';
import { agentRunProjectsToConversation, isActiveAgentStatus } from '../domain/agent-run.js';
import type { AgentRunRepository } from '../ports/agent-run-repository.js';

export interface AgentRunCleanupFailureDependencies {
  unitOfWork: UnitOfWork;
  runs: AgentRunRepository;
  sessionSettings: Pick<SessionSettingsService, 'touch'>;
  now: () => string;
}

const maxReasonLength = 2_000;

/** Notes on a run that what its agent session held could not be released. */
export class AgentRunCleanupFailureService {
  readonly #dependencies: AgentRunCleanupFailureDependencies;

  constructor(dependencies: AgentRunCleanupFailureDependencies) {
    this.#dependencies = dependencies;
  }

  /** Gives the status with which the run has ended: a result that it has reached stays. */
  record(runId: string, reason: string): AgentRunStatus {
    const { unitOfWork, runs, sessionSettings, now } = this.#dependencies;
    // Blank reasons are refused before the transaction starts, and longer ones are cut to their
    // first 2000 characters.
    const shownReason = reason.trim().slice(0, maxReasonLength);
    if (!shownReason) throw new Error('Agent resource cleanup failure reason cannot be empty');
    return unitOfWork.run(() => {
      const run = runs.getCleanupState(runId);
      if (!run) throw new Error('Agent Run does not exist');
      if (run.kernel !== 'pi') throw new Error('Resource cleanup failures can only be recorded on PI Agent Runs');
      // An active run becomes failed, while a completed, cancelled or failed one keeps its status
      // and only gains the detail.
      const status = isActiveAgentStatus(run.status) ? 'failed' : run.status;
      const timestamp = now();
      runs.persistCleanupFailure(runId, { status, detail: joinDetail(run.detail, shownReason), timestamp });
      // This also runs for a run that had failed before, so tool calls still active there are
      // closed too. A completed or cancelled run leaves its calls untouched.
      if (status === 'failed') runs.failActiveAgentToolCalls(runId, shownReason, timestamp);
      sessionSettings.touch(run.sessionId, agentRunProjectsToConversation(run.vevaviNodeId) ? 'ready' : undefined);
      return status;
    });
  }
}

/** Told again, the same reason stands there once. */
function joinDetail(detail: string | undefined, reason: string): string {
  // A missing detail counts as empty. With the detail "Stopped" and the reason "File locked" the
  // result is "Stopped；File locked", and a second call with that reason gives it back unchanged.
  const known = detail?.trim() ?? '';
  if (known.includes(reason)) return known;
  return known ? `${known}；${reason}` : reason;
}
