/*
 * Offers to repeat a run that failed before any tool was used. The choice is made by a pure
 * function over the active session, whose result the component turns into a button that hands the
 * run's id to the agent.
 */
import type { ReactNode } from 'react';
import type { ActiveSession } from '../../../shared/contracts/application.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveSession, useWorkspace } from '../../app/replica/use-workspace.js';
import { useWindowParts } from '../../vevavi/context/window-parts.js';
import { conversationRuns } from '../references/run-classification.js';
import { timeOf } from './time-of.js';

/** The run that the last message began, when it has failed before anything was done. */
export function runToRetry({
  messages,
  runs,
  agentActivity,
}: Pick<ActiveSession, 'messages' | 'runs' | 'agentActivity'>): string | undefined {
  const message = messages.at(-1);
  if (message?.role !== 'user') return undefined;
  // Exactly one such run may exist since the message: with the message at 10 s, a failed run at 10
  // s qualifies, but another at 12 s rules out both.
  const [run, ...others] = conversationRuns(runs).filter(
    ({ kernel, createdAt }) => kernel === 'pi' && timeOf(createdAt) >= timeOf(message.createdAt),
  );
  if (run?.status !== 'failed' || others.length > 0) return undefined;
  // A tool call of any status counts as work done.
  const isDone = agentActivity.some(({ kind, runId }) => kind === 'tool' && runId === run.id);
  return isDone ? undefined : run.id;
}

/** Below the last message, when it came to nothing: nobody has to write it again. */
export function TryAgain(): ReactNode {
  const { t } = useLocale();
  const { agent } = useWindowParts();
  const runId = useActiveSession(runToRetry);
  const sessionId = useActiveSession(({ id }) => id);
  // While the session is busy the button is gone, so a second press cannot start the run again.
  const isBusy = useWorkspace(({ busySessionIds }) => busySessionIds.has(sessionId));
  if (!runId || isBusy) return null;
  return (
    <li>
      <button type="button" className="btn btn--small btn--line" onClick={() => void agent.retryRun(runId)}>
        {t('agent.run.tryAgain')}
      </button>
    </li>
  );
}
