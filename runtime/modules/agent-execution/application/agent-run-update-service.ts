/*
 * Applies partial changes to a run that is still active and shows its resulting status in the
 * conversation. A new context is first compared with the stored one, so that no tool call or
 * result is lost, and is then written against the revision that was compared. If another writer
 * came in between, the write does not happen and the caller gets an error, unless the run has
 * ended meanwhile.
 */
import type { AgentRunStatus, ApprovalRequest } from '../../../../shared/contracts/agent-execution.js';
import type { SessionStatus } from '../../../../shared/contracts/workspace.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { SessionSettingsService } from '../../conversation/session-settings-service.js';
import { agentRunProjectsToConversation, isActiveAgentStatus } from '../domain/agent-run.js';
import {
  type CheckpointToolScan,
  type DurableAgentContext,
  findRewrittenToolMessage,
  parseDurableAgentContext,
  scanCheckpointToolMessages,
  scanStoredAgentContext,
} from '../domain/durable-agent-context.js';
import type { AgentRunReadRepository, AgentRunRepository } from '../ports/agent-run-repository.js';

/** Only members that are present are written; null empties one. */
export interface AgentRunPatch {
  status?: AgentRunStatus;
  progress?: number;
  toolName?: string | null;
  detail?: string | null;
  approval?: ApprovalRequest | null;
  context?: DurableAgentContext | null;
}

export interface AgentRunUpdateDependencies {
  unitOfWork: UnitOfWork;
  runs: AgentRunRepository;
  runReads: AgentRunReadRepository;
  sessionSettings: Pick<SessionSettingsService, 'touch'>;
  now: () => string;
}

/** What a conversation shows of its run. */
const sessionStatuses: Readonly<Record<AgentRunStatus, SessionStatus>> = {
  queued: 'running',
  running: 'running',
  waiting_approval: 'waiting_approval',
  completed: 'completed',
  failed: 'ready',
  cancelled: 'ready',
};

export class AgentRunUpdateService {
  readonly #dependencies: AgentRunUpdateDependencies;

  constructor(dependencies: AgentRunUpdateDependencies) {
    this.#dependencies = dependencies;
  }

  /** Changes nothing once the run has ended: whoever comes late, such as an engine that was stopped, cannot revive it. */
  update(runId: string, { approval, context, ...columns }: AgentRunPatch): void {
    const { unitOfWork, runs, now } = this.#dependencies;
    const status = runs.getStatus(runId);
    if (status === undefined) throw new Error('Operation Run does not exist');
    if (!isActiveAgentStatus(status)) return;
    const approvalJson = jsonText(approval);
    const contextJson = jsonText(context);
    // A context of null is checked as well, since emptying could lose an open call. Without a
    // context in the patch no revision is expected, and other columns can be written whatever the
    // context's revision is.
    const expectedContextRevision = contextJson === undefined ? undefined : this.#checkedRevision(runId, contextJson);
    unitOfWork.run(() => {
      const hasChanged = runs.updateActive({
        runId,
        patch: { ...columns, approvalJson, contextJson },
        expectedContextRevision,
        timestamp: now(),
      });
      // Inside the unit of work, so the run and its conversation change together or not at all.
      if (hasChanged) this.#showInConversation(runId);
      else if (contextJson !== undefined) this.#refuseLostContext(runId);
    });
  }

  /** The revision of the context that the next one continues, without losing any call or result. */
  #checkedRevision(runId: string, contextJson: string | null): number {
    const { revision, contextJson: storedJson } = this.#dependencies.runs.getContextState(runId)!;
    const stored = scanStoredAgentContext(storedJson);
    // There is no scan for a context that is absent or older than checkpoints, and anything may
    // replace it.
    if (stored) assertContinues(stored, contextJson);
    return revision;
  }

  #showInConversation(runId: string): void {
    const { runReads, sessionSettings } = this.#dependencies;
    // Read after the write, so the status is the new one, or the current one if the patch named
    // none.
    const { sessionId, vevaviNodeId, status } = runReads.get(runId)!;
    if (agentRunProjectsToConversation(vevaviNodeId)) sessionSettings.touch(sessionId, sessionStatuses[status]);
  }

  #refuseLostContext(runId: string): void {
    const status = this.#dependencies.runs.getStatus(runId);
    // The run ended between the first check and the write. That is treated like any late update:
    // dropped without an error.
    if (status === undefined || !isActiveAgentStatus(status)) return;
    throw new Error('Agent Run context was updated concurrently; retry the operation');
  }
}

function assertContinues(stored: CheckpointToolScan, contextJson: string | null): void {
  if (contextJson === null) {
    // Answered calls may go with the context; an open one would lose its place for the result.
    if (stored.unresolved.length === 0) return;
    throw new Error('Agent Run context still contains an unfinished Tool Call and cannot be cleared');
  }
  // Judged as it will be read again.
  const next = scanCheckpointToolMessages(parseDurableAgentContext(contextJson).messages);
  // If the stored call 'done' has the input x = 1 and the next context gives it x = 2, the call is
  // reported. If the call is the same but its result is gone, the result is.
  const rewritten = findRewrittenToolMessage(stored, next);
  if (!rewritten) return;
  const message = rewritten.kind === 'call' ? 'Tool Call' : 'Tool Result';
  throw new Error(`Agent Run context cannot omit or rewrite ${message}: ${rewritten.toolCallId}`);
}

function jsonText(value: object | null | undefined): string | null | undefined {
  // Undefined and null pass through unchanged, which keeps "leave it" apart from "empty it" in the
  // patch.
  return value && JSON.stringify(value);
}
