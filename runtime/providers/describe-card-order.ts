/*
 * Derives from the execution journal what the card of an ended run adds: whether undelivered
 * results wait for its node, and why its steps failed. A run without a node, or one still going,
 * gets nothing.
 */
import type { AgentRun, CardOrder } from '../../shared/contracts/agent-execution.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { ProviderExecutionJournal } from './provider-execution-journal.js';

const endedStatuses: ReadonlySet<AgentRun['status']> = new Set(['completed', 'failed', 'cancelled']);

/** What the card of an ended run shows of its orders; nothing when there is no more to say. */
export function describeCardOrder(
  executions: Pick<ProviderExecutionJournal, 'list' | 'listUndelivered'>,
  { sessionId, vevaviNodeId, status, steps }: AgentRun,
): CardOrder | undefined {
  if (!vevaviNodeId || !endedStatuses.has(status)) return undefined;
  const isFetchable = executions.listUndelivered(sessionId, vevaviNodeId).length > 0;
  // Only a failed run has its steps looked up; a completed or cancelled one gives no reasons.
  const results = status === 'failed' ? steps.flatMap(({ id }) => executions.list(id)) : [];
  // The shape of a stored result is not known, so a list with even one entry that is not text is
  // passed over whole.
  const reasons = results.flatMap(({ result }) => (isRecord(result) && isTexts(result.reasons) ? result.reasons : []));
  if (!isFetchable && !reasons.length) return undefined;
  // Absent members are left out instead of being false or empty, and a reason shared by several
  // steps appears once.
  return { ...(isFetchable && { isFetchable }), ...(reasons.length > 0 && { reasons: [...new Set(reasons)] }) };
}

const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((entry) => typeof entry === 'string');
