import type { AgentRunStatus, AgentToolCallStatus } from '../../shared/contracts/agent-execution.js';
import { type ConversationCopy, persistedConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import { AgentActivityEventService } from '../modules/agent-execution/application/agent-activity-event-service.js';
import { AgentInputService } from '../modules/agent-execution/application/agent-input-service.js';
import { AgentRunCreationService } from '../modules/agent-execution/application/agent-run-creation-service.js';
import { AgentRunReadService } from '../modules/agent-execution/application/agent-run-read-service.js';
import { AgentRunUpdateService } from '../modules/agent-execution/application/agent-run-update-service.js';
import { AgentToolBatchService } from '../modules/agent-execution/application/agent-tool-batch-service.js';
import { AgentToolCallLifecycleService } from '../modules/agent-execution/application/agent-tool-call-lifecycle-service.js';
import type { DurableAgentMessage } from '../modules/agent-execution/domain/durable-agent-context.js';
import { SQLiteAgentActivityEventRepository } from '../modules/agent-execution/sqlite/sqlite-agent-activity-event-repository.js';
import { SQLiteAgentInputRepository } from '../modules/agent-execution/sqlite/sqlite-agent-input-repository.js';
import { SQLiteAgentRunReadRepository } from '../modules/agent-execution/sqlite/sqlite-agent-run-read-repository.js';
import { SQLiteAgentRunRepository } from '../modules/agent-execution/sqlite/sqlite-agent-run-repository.js';
import { SQLiteAgentToolCallReadRepository } from '../modules/agent-execution/sqlite/sqlite-agent-tool-call-read-repository.js';
import { SQLiteAgentToolCallWriteRepository } from '../modules/agent-execution/sqlite/sqlite-agent-tool-call-write-repository.js';
import { conversationsIn } from '../modules/conversation/conversation-fixture.js';
import { createWorkspaceDatabase } from './workspace-database.js';

/**
 * The only time that `now` ever gives here. Rows written at different steps get equal times, so a
 * test can't order them by time.
 */
const timestamp = '2030-06-01T00:00:00.000Z';
/**
 * Binds the locale, so that the stored texts are the same on every machine.
 */
const copy: ConversationCopy = (key, values) => persistedConversationCopy('en-US', key, values);

/**
 * For tests: a conversation on the canvas "canvas", which has the node "card", and the services of its runs on a real
 * database. It holds what they are built with, under the names that they ask for.
 */
export function openAgentExecution() {
  const conversations = conversationsIn(createWorkspaceDatabase());
  const { database, unitOfWork, settings, timeline } = conversations;
  // The conversation must exist before a run does, because `startRun` passes this id to each run
  // it creates.
  const sessionId = conversations.creation.create({ title: 'Conversation', vevaviId: 'canvas' });
  // The services find their dependencies here by property name, so renaming a key breaks the
  // service that asks for it. Identity resolves to `canvas` whatever it is asked, and the update
  // of operation nodes does nothing, so tests of runs need no canvas behaviour.
  const parts = {
    unitOfWork,
    sessionSettings: settings,
    conversationTimeline: timeline,
    identity: { resolveVevaviId: () => 'canvas' },
    operationNodes: { updateAgentToolCallVevaviNode: (_stepId: string): void => {} },
    copy,
    now: () => timestamp,
    runs: new SQLiteAgentRunRepository(database),
    runReads: new SQLiteAgentRunReadRepository(database),
    toolCallReads: new SQLiteAgentToolCallReadRepository(database),
    toolCallWrites: new SQLiteAgentToolCallWriteRepository(database, copy),
    inputs: new SQLiteAgentInputRepository(database),
    events: new SQLiteAgentActivityEventRepository(database),
  };
  const { runs } = parts;
  // Built ahead of the returned object because `startRun` calls it as well.
  const runCreation = new AgentRunCreationService(parts);
  return {
    ...parts,
    database,
    sessionId,
    timestamp,
    runCreation,
    runReadService: new AgentRunReadService(parts),
    runUpdates: new AgentRunUpdateService(parts),
    toolCalls: new AgentToolCallLifecycleService(parts),
    steering: new AgentInputService(parts),
    activityEvents: new AgentActivityEventService(parts),
    checkpoints: new AgentToolBatchService(parts),
    /** The stored columns of the conversation. */
    session: () => conversations.session(sessionId)!,
    /** A new run of the agent, with the context and in the status that a test begins with. */
    startRun({
      vevaviNodeId,
      status,
      messages,
    }: {
      vevaviNodeId?: string;
      status?: AgentRunStatus;
      messages?: DurableAgentMessage[];
    } = {}): string {
      // Creation goes through the service, so the run starts out as a real one does. The context
      // and the status are then laid over it only if the test gives them; without them the run
      // keeps what creation stored.
      const runId = runCreation.create({ sessionId, title: 'Run', kernel: 'pi', vevaviNodeId });
      if (messages) runs.replaceContext(runId, JSON.stringify({ messages }), timestamp);
      // Written with plain SQL, past the services. A run can thus begin as `completed` without the
      // steps that lead there, but nothing else that goes with such a status is written.
      if (status) database.prepare('UPDATE agent_runs SET status = ? WHERE id = ?').run(status, runId);
      return runId;
    },
    // Sets the column alone, like the status in `startRun`; no activity event or run update comes
    // with it.
    setStepStatus: (stepId: string, status: AgentToolCallStatus) =>
      void database.prepare('UPDATE agent_tool_calls SET status = ? WHERE id = ?').run(status, stepId),
  };
}

/**
 * The type checks that each entry is a valid status, not that the list is complete, so a new
 * status has to be added here by hand.
 */
export const agentStatuses: readonly AgentRunStatus[] = [
  'queued',
  'running',
  'waiting_approval',
  'completed',
  'failed',
  'cancelled',
];

/** The messages of a tool call and, unless it is still open, its result. */
export function toolCallMessages(toolCallId: string, input: object = {}, value?: unknown): DurableAgentMessage[] {
  // Spread into both messages, so the result carries the same id and tool name as its call.
  const call = { toolCallId, toolName: 'vevavi_inspect' };
  const output = { type: 'json', value };
  // Only `undefined` means that the call is still open; `null` counts as a result.
  // `toolCallMessages('earlier', { a: 1, b: 2 }, 'result')` gives two messages, an assistant one
  // and a tool one, while `toolCallMessages('call')` gives the assistant one alone.
  return [
    { role: 'assistant', content: [{ type: 'tool-call', ...call, input }] },
    ...(value === undefined
      ? []
      : [{ role: 'tool' as const, content: [{ type: 'tool-result' as const, ...call, output }] }]),
  ];
}
