/*
 * Records what users decided about tool calls and answers questions about those decisions from
 * SQLite. A decision is found again either by its full key or through its tool call, which the
 * joins match by run and tool call id. `insertDecision` stores the boolean as a number and
 * `withApproved` turns it back, so callers see only booleans. Grants for a session have a table of
 * their own and are read without a look at the decision behind them.
 */
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../../infrastructure/sqlite/optional-text.js';
import type {
  AgentApprovalRepository,
  ApprovalDecisionKey,
  ApprovalDecisionRecord,
  ApprovalSessionGrant,
  ExternalDataApprovalRow,
  InterruptedApprovalRow,
  InterruptedApprovalSettlement,
} from '../ports/agent-approval-repository.js';
import { isActive } from './active-status.js';
import { withoutNulls } from './without-nulls.js';

/** A row as SQLite gives it, which knows no truth values. */
type Stored<Row extends { approved: boolean }> = Omit<Row, 'approved'> & { approved: number };
/**
 * The tool call and the decision have columns of the same meaning, such as the run id. In one flat
 * row they would overwrite each other, so those of the tool call carry the prefix `step` until
 * `findExternalDataApproval` nests them.
 */
type StoredExternalDataApproval = Stored<Omit<ExternalDataApprovalRow, 'step'>> & {
  stepRunId: string;
  stepSessionId: string;
  stepToolCallId: string;
  stepToolName: string;
  stepInputJson: string | null;
};

export class SQLiteAgentApprovalRepository implements AgentApprovalRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  hasActiveToolBatch(runId: string): boolean {
    return this.#statements.activeToolBatch.get(runId) !== undefined;
  }

  hasDurableTaskBinding(runId: string, toolCallId: string): boolean {
    return this.#statements.durableTaskBinding.get(runId, toolCallId) !== undefined;
  }

  /**
   * There is no conflict clause, unlike for session grants: a decision that breaks a unique
   * constraint throws instead of being dropped silently.
   */
  insertDecision(decision: ApprovalDecisionKey & ApprovalDecisionRecord): void {
    this.#statements.insertDecision.run({ ...decision, approved: decision.approved ? 1 : 0 });
  }

  /**
   * A second grant for the same session, capability and key changes nothing, so the label and
   * source approval of the first one remain.
   */
  insertSessionGrant(grant: ApprovalSessionGrant): void {
    this.#statements.insertSessionGrant.run(grant);
  }

  hasSessionGrant(sessionId: string, capability: string, grantKey: string): boolean {
    return this.#statements.sessionGrant.get(sessionId, capability, grantKey) !== undefined;
  }

  /**
   * Counts refusals as well as approvals, and includes a decision made exactly at `since`. Times
   * are compared as text, so `since` must have the format of the stored ones. An aggregate without
   * GROUP BY gives a row even when nothing matches, which is why the result is never undefined.
   */
  countDecisions(runId: string, capability: string, since: string): number {
    return this.#statements.countDecisions.get(runId, capability, since)!;
  }

  /**
   * Finds calls that are approved and still active while their `pi` run is queued or running.
   * `observedExecutionId` comes from the provider execution with the highest attempt: with
   * attempts 1 and 2 it is that of attempt 2, even if the call itself has noted another id or
   * none.
   */
  listInterruptedApprovedToolCalls(runId: string): Partial<InterruptedApprovalRow>[] {
    return this.#statements.interrupted.all(runId).map(withoutNulls);
  }

  /**
   * Unlike the list above, this filters neither by status nor by approval. It returns both, so a
   * caller must check them before it settles anything.
   */
  getInterruptedApprovalSettlement(
    stepId: string,
    runId: string,
    toolCallId: string,
  ): InterruptedApprovalSettlement | undefined {
    return withApproved(this.#statements.settlement.get(stepId, runId, toolCallId));
  }

  findExternalDataApproval(runId: string, stepId: string): ExternalDataApprovalRow | undefined {
    // The statement wants the step id first, the reverse of this method's parameters. Both are
    // strings, so the type check would not notice a swap; the query would just find nothing.
    const row = withApproved(this.#statements.externalData.get(stepId, runId));
    if (!row) return undefined;
    // What stays in `decision` was recorded when the user decided, while `step` shows the tool
    // call as it is stored now. Keeping them apart lets a caller compare the two.
    const { stepRunId, stepSessionId, stepToolCallId, stepToolName, stepInputJson, ...decision } = row;
    return {
      ...decision,
      step: {
        runId: stepRunId,
        sessionId: stepSessionId,
        toolCallId: stepToolCallId,
        toolName: stepToolName,
        ...optionalText('inputJson', stepInputJson),
      },
    };
  }

  /**
   * All six members of the key must match. A call that was approved with one input hash and comes
   * back with another finds no decision.
   */
  findDecision(key: ApprovalDecisionKey): ApprovalDecisionRecord | undefined {
    return withApproved(this.#statements.decision.get(key));
  }
}

/**
 * Only a stored 1 counts as approved. A missing row stays undefined and does not become a refusal.
 */
function withApproved<Row extends { approved: number }>(
  row: Row | undefined,
): (Omit<Row, 'approved'> & { approved: boolean }) | undefined {
  return row && { ...row, approved: row.approved === 1 };
}

/**
 * These column lists work only in a query that names the decisions table `decision`.
 */
const decisionRecord = `decision.approval_id AS approvalId, decision.approved, decision.approval_scope AS approvalScope,
  decision.execution_owner AS executionOwner, decision.grant_json AS grantJson, decision.grant_hash AS grantHash,
  decision.decided_at AS decidedAt`;

const decisionKey = `decision.run_id AS runId, decision.session_id AS sessionId, decision.tool_call_id AS toolCallId,
  decision.model_tool_name AS modelToolName, decision.capability, decision.input_hash AS inputHash`;

function prepareStatements(database: SQLiteConnection) {
  // `isActive` starts with the bare column name, so `step.` in front of it gives `step.status IN
  // (...)`. Without that prefix the column would be ambiguous, as the joined run has a status,
  // too. The condition must keep this form, with `status` first and only once. Calls created at
  // the same time follow in the order of their `rowid`, which keeps the list stable.
  return {
    activeToolBatch: database.prepare<[string]>(
      "SELECT 1 FROM agent_tool_batches WHERE run_id = ? AND status = 'running'",
    ),
    durableTaskBinding: database.prepare<[string, string]>(
      'SELECT 1 FROM durable_task_bindings WHERE agent_run_id = ? AND tool_call_id = ?',
    ),
    insertDecision: database.prepare(`
      INSERT INTO agent_approval_decisions (approval_id, run_id, session_id, tool_call_id, model_tool_name, capability,
        execution_owner, input_hash, grant_json, grant_hash, approved, approval_scope, decided_at)
      VALUES (@approvalId, @runId, @sessionId, @toolCallId, @modelToolName, @capability, @executionOwner, @inputHash,
        @grantJson, @grantHash, @approved, @approvalScope, @decidedAt)`),
    insertSessionGrant: database.prepare(`
      INSERT INTO agent_approval_session_grants (session_id, capability, grant_key, grant_label, source_approval_id,
        created_at)
      VALUES (@sessionId, @capability, @grantKey, @grantLabel, @sourceApprovalId, @createdAt)
      ON CONFLICT (session_id, capability, grant_key) DO NOTHING`),
    sessionGrant: database.prepare<[string, string, string]>(
      'SELECT 1 FROM agent_approval_session_grants WHERE session_id = ? AND capability = ? AND grant_key = ?',
    ),
    countDecisions: database
      .prepare<[string, string, string], number>(
        'SELECT count(*) FROM agent_approval_decisions WHERE run_id = ? AND capability = ? AND decided_at >= ?',
      )
      .pluck(),
    interrupted: database.prepare<[string], Partial<InterruptedApprovalRow>>(`
      SELECT step.id AS stepId, step.session_id AS sessionId, step.tool_call_id AS toolCallId,
        step.tool_name AS toolName, step.input_json AS inputJson, step.external_execution_id AS externalExecutionId,
        decision.model_tool_name AS modelToolName, decision.input_hash AS inputHash, run.context_json AS contextJson,
        (SELECT external_execution_id FROM provider_executions
          WHERE agent_tool_call_id = step.id ORDER BY attempt DESC LIMIT 1) AS observedExecutionId
      FROM agent_tool_calls step
      JOIN agent_runs run ON run.id = step.run_id
      JOIN agent_approval_decisions decision USING (run_id, tool_call_id)
      WHERE step.run_id = ? AND run.kernel = 'pi' AND run.status IN ('queued', 'running')
        AND step.execution_owner = 'tool_loop' AND decision.execution_owner = 'tool_loop'
        AND step.${isActive} AND decision.approved = 1
      ORDER BY step.created_at, step.rowid`),
    settlement: database.prepare<[string, string, string], Stored<InterruptedApprovalSettlement>>(`
      SELECT step.session_id AS sessionId, step.status, step.input_json AS inputJson,
        decision.model_tool_name AS modelToolName, decision.input_hash AS inputHash, decision.approved,
        run.context_json AS contextJson
      FROM agent_tool_calls step
      JOIN agent_runs run ON run.id = step.run_id
      JOIN agent_approval_decisions decision USING (run_id, tool_call_id)
      WHERE step.id = ? AND step.run_id = ? AND step.tool_call_id = ?
        AND step.execution_owner = 'tool_loop' AND decision.execution_owner = 'tool_loop'`),
    externalData: database.prepare<[string, string], StoredExternalDataApproval>(`
      SELECT ${decisionRecord}, ${decisionKey}, step.run_id AS stepRunId, step.session_id AS stepSessionId,
        step.tool_call_id AS stepToolCallId, step.tool_name AS stepToolName, step.input_json AS stepInputJson
      FROM agent_tool_calls step JOIN agent_approval_decisions decision USING (run_id, tool_call_id)
      WHERE step.id = ? AND step.run_id = ?`),
    decision: database.prepare<[ApprovalDecisionKey], Stored<ApprovalDecisionRecord>>(`
      SELECT ${decisionRecord} FROM agent_approval_decisions decision
      WHERE run_id = @runId AND session_id = @sessionId AND tool_call_id = @toolCallId
        AND model_tool_name = @modelToolName AND capability = @capability AND input_hash = @inputHash`),
  };
}
