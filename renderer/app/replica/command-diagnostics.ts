/*
 * Turns a failed command into a flat record for the log and into a failed entry for the
 * conversation. The record takes fields by name from the two tables below, so a new field of a
 * command stays out of the log until it is listed here. Time, counters and snapshot all come from
 * the caller, and neither function keeps state.
 */
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';

export const commandDiagnosticIdFields = [
  'projectId',
  'vevaviId',
  'sessionId',
  'nodeId',
  'groupId',
  'runId',
  'approvalId',
  'revisionId',
] as const;

/**
 * Name in the log, then the list in the command whose length it gets: `nodeIds: ['a', 'b']`
 * becomes `nodeCount: 2`, without the ids.
 */
const counts = {
  nodeCount: 'nodeIds',
  groupCount: 'groupIds',
  assignmentCount: 'assignments',
  sourceNodeCount: 'sourceNodeIds',
  referenceNodeCount: 'referenceNodeIds',
} as const;

/** What the log says of a failed command: ids and numbers, never what the user wrote. */
export function commandDiagnostics(input: {
  command: PageCommand;
  invocationId: number;
  elapsedMs: number;
  snapshot?: AppSnapshot;
}): Record<string, unknown> {
  const { snapshot } = input;
  // Copied into an open record because each field exists on some commands only. The type checks
  // below then leave out whatever is absent or of another kind.
  const command: Record<string, unknown> = { ...input.command };
  const ids = commandDiagnosticIdFields.filter((field) => typeof command[field] === 'string');
  const lengths = Object.entries(counts).flatMap(([name, field]) => {
    const list = command[field];
    return Array.isArray(list) ? [[name, list.length]] : [];
  });
  return {
    commandType: command.type,
    invocationId: input.invocationId,
    elapsedMs: input.elapsedMs,
    ...Object.fromEntries(ids.map((field) => [field, command[field]])),
    ...(typeof command.expectedRevision === 'number' && { expectedRevision: command.expectedRevision }),
    ...Object.fromEntries(lengths),
    activeSessionId: snapshot?.activeSessionId,
    activeVevaviId: snapshot?.activeVevaviId,
    activeVevaviDocumentRevision: snapshot?.activeVevavi?.documentRevision,
  };
}

/** The entry that stands in a conversation for a command that failed; `number` counts the failures of the window. */
export function transientCommandFailureActivity(error: unknown, number: number, now: string): AgentActivity {
  // The number keeps the ids of several failures apart: the third gets
  // `renderer-command-failure:3`.
  return {
    id: `renderer-command-failure:${number}`,
    kind: 'system',
    status: 'failed',
    error: presentAgentError(error, 'system'),
    createdAt: now,
    updatedAt: now,
  };
}
