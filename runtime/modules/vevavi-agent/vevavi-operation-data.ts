/*
 * Writes the state of a run or tool call into the data of its operation card.
 * `updateOperationData` loads the card and hands a copy of its data to a callback, which
 * `showRunState` or `showToolCall` can fill. Both share `showState` for the members they have in
 * common.
 */
import { isDeepStrictEqual } from 'node:util';
import type { AgentRunStatus, AgentToolCallStatus } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviOperationRun, VevaviOperationToolCall } from './sqlite-vevavi-operation-repository.js';

// What the card of a run or tool call says of it.

const stateWords: Readonly<Partial<Record<string, string>>> = {
  running: 'LIVE',
  waiting_approval: 'APPROVAL',
  completed: 'COMPLETED',
  failed: 'FAILED',
  cancelled: 'STOPPED',
} satisfies Partial<Record<AgentRunStatus | AgentToolCallStatus, string>>;

/**
 * A status without a word of its own reads as QUEUED.
 */
export function operationEyebrow(status: string): string {
  return `AGENT OPERATION · ${stateWords[status] ?? 'QUEUED'}`;
}

export function showRunState(data: VevaviNodeData, run: VevaviOperationRun): void {
  showState(data, run);
  data.agentRunId = run.id;
  // An empty detail leaves the former description standing.
  if (run.detail) data.description = run.detail;
  if (run.toolName) data.tool = run.toolName;
}

export function showToolCall(data: VevaviNodeData, call: VevaviOperationToolCall): void {
  showState(data, call);
  data.agentToolCallId = call.id;
  // The detail goes before the error; if both are empty, the description stays.
  data.description = call.detail || call.error || data.description;
}

function showState(data: VevaviNodeData, { status, progress }: { status: string; progress: number }): void {
  Object.assign(data, { eyebrow: operationEyebrow(status), status, progress });
}

/** Leaves other cards alone, and writes only what has changed: a written row is one more that undo keeps. */
export function updateOperationData(
  documents: Pick<VevaviDocumentRepository, 'findDocumentNode' | 'updateNodeData'>,
  vevaviId: string,
  nodeId: string,
  change: (data: VevaviNodeData) => void,
): void {
  const node = documents.findDocumentNode(vevaviId, nodeId);
  if (node?.kind !== 'operation') return;
  // `change` alters its argument in place. Without the copy, the comparison below would hold the
  // data against itself and nothing would be written.
  const data = structuredClone(node.data);
  change(data);
  if (!isDeepStrictEqual(data, node.data)) documents.updateNodeData(vevaviId, nodeId, data);
}
