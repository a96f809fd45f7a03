/*
 * Turns rows of agent_tool_calls into AgentToolCall values for the rest of the module. The lookups
 * that return calls share one SELECT, which adds the approval scope, and then pass through
 * mapAgentToolCall, which throws if the owner columns contradict one another. One bad row
 * therefore fails the whole list it appears in. The statements are prepared once in the
 * constructor and kept for the life of the repository.
 */
import type {
  AgentToolCall,
  AgentToolCallStatus,
  ToolExecutionOwner,
  ToolStepKind,
} from '../../../../shared/contracts/agent-execution.js';
import { parseJson } from '../../../../shared/values/parse-json.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../../infrastructure/sqlite/optional-text.js';
import type { SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import type { AgentToolCallReadRepository } from '../ports/agent-tool-call-repository.js';
import { isActive } from './active-status.js';

export class SQLiteAgentToolCallReadRepository implements AgentToolCallReadRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  get(stepId: string): AgentToolCall | undefined {
    const row = this.#statements.byId.get(stepId);
    return row && mapAgentToolCall(row);
  }

  findByToolCall(runId: string, toolCallId: string): AgentToolCall | undefined {
    const row = this.#statements.byToolCall.get(runId, toolCallId);
    return row && mapAgentToolCall(row);
  }

  /**
   * The statement selects a constant instead of the row, so a call whose owner columns are
   * inconsistent still counts here and does not throw.
   */
  hasNonTerminal(runId: string): boolean {
    return this.#statements.active.get(runId) !== undefined;
  }

  /**
   * A run without calls keeps its empty list, so callers can tell it from a run they never asked
   * for. Keys keep the order of runIds, and a repeated id gives one entry.
   */
  listByRunIds(runIds: readonly string[]): Map<string, AgentToolCall[]> {
    const lists = new Map<string, AgentToolCall[]>(runIds.map((runId) => [runId, []]));
    if (lists.size === 0) return lists;
    // The ids travel as one JSON array that json_each unpacks, so a single prepared statement
    // serves a list of whatever length.
    for (const row of this.#statements.ofRuns.all(JSON.stringify(runIds))) {
      const toolCall = mapAgentToolCall(row);
      // The list is there because the query returns no run outside runIds, and the map was filled
      // from the same ids.
      lists.get(toolCall.runId)!.push(toolCall);
    }
    return lists;
  }

  /**
   * Without an owner, null is bound and coalesce compares the column with itself, so the filter
   * falls away; 'durable_task' narrows the list to that owner.
   */
  listByRun(runId: string, owner?: ToolExecutionOwner): AgentToolCall[] {
    return this.#statements.ofRun.all(runId, owner ?? null).map(mapAgentToolCall);
  }

  /**
   * Looks at queued runs of the 'pi' kernel alone. Calls of several runs come mixed, in order of
   * creation.
   */
  listOfQueuedRuns(sessionId: string): AgentToolCall[] {
    return this.#statements.ofQueuedRuns.all(sessionId).map(mapAgentToolCall);
  }

  /**
   * Newest first, unlike the other lists.
   */
  listByToolName(runId: string, toolName: string): AgentToolCall[] {
    return this.#statements.ofTool.all(runId, toolName).map(mapAgentToolCall);
  }
}

function prepareStatements(database: SQLiteConnection) {
  // The selection is spliced in as SQL text, so it must be a fixed fragment, with values bound
  // through its placeholders. The subquery gives NULL when no approving decision exists for the
  // call.
  const select = <Values extends unknown[]>(selection: string) =>
    database.prepare<Values, SQLiteRow>(`
      SELECT *, (SELECT approval_scope FROM agent_approval_decisions decision
          WHERE decision.run_id = call.run_id AND decision.tool_call_id = call.tool_call_id AND approved = 1
        ) AS approval_scope
      FROM agent_tool_calls call WHERE ${selection}`);
  return {
    byId: select<[string]>('id = ?'),
    byToolCall: select<[string, string]>('run_id = ? AND tool_call_id = ?'),
    ofRuns: select<[string]>('run_id IN (SELECT value FROM json_each(?)) ORDER BY run_id, created_at, rowid'),
    ofRun: select<[string, ToolExecutionOwner | null]>(
      'run_id = ? AND execution_owner = coalesce(?, execution_owner) ORDER BY created_at, rowid',
    ),
    ofQueuedRuns: select<[string]>(
      `run_id IN (SELECT id FROM agent_runs WHERE session_id = ? AND kernel = 'pi' AND status = 'queued')
       ORDER BY created_at, rowid`,
    ),
    ofTool: select<[string, string]>('run_id = ? AND tool_name = ? ORDER BY created_at DESC, rowid DESC'),
    active: database.prepare<[string]>(`SELECT 1 FROM agent_tool_calls WHERE run_id = ? AND ${isActive}`),
  };
}

/**
 * Optional columns are spread in, so a missing value leaves its key out instead of setting it to
 * undefined.
 */
function mapAgentToolCall(row: SQLiteRow): AgentToolCall {
  return {
    id: String(row.id),
    runId: String(row.run_id),
    sessionId: String(row.session_id),
    toolCallId: String(row.tool_call_id),
    toolName: String(row.tool_name),
    kind: row.kind as ToolStepKind,
    ...executionIdentity(row),
    status: row.status as AgentToolCallStatus,
    progress: Number(row.progress),
    ...optionalText('detail', row.detail),
    attempt: Number(row.attempt),
    maxAttempts: Number(row.max_attempts),
    ...optionalJson('input', row.input_json),
    ...optionalJson('output', row.output_json),
    ...optionalText('error', row.error),
    ...optionalText('vevaviNodeId', row.vevavi_node_id),
    ...optionalText('externalExecutionId', row.external_execution_id),
    ...((row.approval_scope === 'once' || row.approval_scope === 'session') && { approvalScope: row.approval_scope }),
    dependsOnStepIds: [],
    createdAt: String(row.created_at),
    updatedAt: String(row.updated_at),
  };
}

/** Who carries the call out. Were it mistaken, the call could be made twice. */
function executionIdentity(
  row: SQLiteRow,
): Pick<AgentToolCall, 'executionOwner' | 'durableTaskId' | 'durableTaskItemId'> {
  const { execution_owner: executionOwner, durable_task_id: taskId, durable_task_item_id: itemId } = row;
  if (executionOwner === 'tool_loop') {
    if (taskId !== null || itemId !== null) {
      throw new Error('ToolLoop-owned Agent Tool Call cannot carry a Durable Task Scheduler identity');
    }
    return { executionOwner };
  }
  if (executionOwner !== 'durable_task') {
    throw new Error(`Agent Tool Call execution owner is invalid: ${executionOwner}`);
  }
  // Tests for falsy values, not just NULL, because both ids are needed to find the task's item.
  if (!taskId || !itemId) {
    throw new Error('Durable Task Scheduler-owned Agent Tool Call is missing its Durable Task Scheduler identity');
  }
  return { executionOwner, durableTaskId: String(taskId), durableTaskItemId: String(itemId) };
}

/** An unreadable text counts as none: the call itself must stay visible. */
function optionalJson<Name extends 'input' | 'output'>(name: Name, text: unknown): { [K in Name]?: unknown } {
  const value = typeof text === 'string' ? parseJson(text) : undefined;
  return (value === undefined ? {} : { [name]: value }) as { [K in Name]?: unknown };
}
