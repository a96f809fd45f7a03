import type { AgentSession } from '../../../packages/agent-loop/index.js';
import { messageOf } from '../../../shared/values/message-of.js';
import { startUnreferencedTimer } from '../../kernel/unreferenced-timer.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { quarantinedPiSessions, settlingPiSessions } from './active-pi-runs.js';
import { publishQuarantine } from './pi-lifecycle-activity.js';

export interface PiSession {
  session: AgentSession;
  /** The session's own, on machines that have one. */
  browser?: { close(): Promise<void> };
}

/** A conversation in which no agent can begin until the next start. The run's record says so already. */
export class PiSessionCleanupError extends Error {
  override readonly name = 'PiSessionCleanupError';
  readonly runId: string;
  readonly sessionId: string;

  constructor({
    runId,
    sessionId,
    reason,
    cause,
  }: { runId: string; sessionId: string; reason: string; cause: unknown }) {
    super(reason, { cause });
    this.runId = runId;
    this.sessionId = sessionId;
  }
}

/** Lets go of everything that the session holds; a step that fails keeps none of the others from being taken. */
export async function releasePiSession({ session, browser }: PiSession, unsubscribe = () => {}): Promise<void> {
  const steps = [async () => unsubscribe(), async () => browser && closeBrowser(browser), () => session.dispose()];
  const failures: unknown[] = [];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, 'Conversation resources were not fully released');
}

/** Isolates the conversation: what an agent still holds there could act, or be written to, behind the back of the next. */
export function quarantinePiSession(context: PiRunContext, failure: unknown): PiSessionCleanupError {
  const { runId, sessionId, services, notifySnapshot } = context;
  const reason = [
    'Conversation resource cleanup failed and the conversation was isolated',
    'Restart Ambrel before continuing',
    messageOf(failure).slice(0, 1_200),
  ].join('; ');
  quarantinedPiSessions.set(sessionId, { runId, reason });
  let cause = failure;
  try {
    services.agentRunCleanupFailures.record(runId, reason);
    publishQuarantine(context);
    notifySnapshot();
  } catch (error) {
    const message = 'PI resource cleanup failed and its failure diagnostic could not be persisted';
    cause = new AggregateError([failure, error], message);
  }
  return new PiSessionCleanupError({ runId, sessionId, reason, cause });
}

/** Refuses a run in a conversation that is isolated, and notes the reason with the run. */
export function refuseQuarantinedSession({ runId, sessionId, services, notifySnapshot }: PiRunContext): void {
  const quarantine = quarantinedPiSessions.get(sessionId);
  if (!quarantine) return;
  const reason = `${quarantine.reason}; the current Run was rejected`;
  let cause: Error = new Error('Current process still holds conversation resources whose release is unconfirmed');
  try {
    services.agentRunCleanupFailures.record(runId, reason);
    notifySnapshot();
  } catch (error) {
    cause = new AggregateError([cause, error], 'Conversation-isolation diagnostics could not be persisted');
  }
  throw new PiSessionCleanupError({ runId, sessionId, reason, cause });
}

/**
 * Looks after a session that nobody waits for any more: releases it once its creation or its prompt has settled. Until
 * then no other run can begin in the conversation.
 */
export function cleanUpDetached(
  context: PiRunContext,
  phase: 'creating' | 'prompting',
  pending: Promise<{ pi: PiSession; unsubscribe?: () => void } | undefined>,
): void {
  const { runId, sessionId } = context;
  const marker = { runId, phase, released: release() };
  settlingPiSessions.set(sessionId, marker);

  async function release(): Promise<void> {
    try {
      // A creation that fails leaves nothing behind.
      const abandoned = await pending.catch(() => undefined);
      if (abandoned) await releasePiSession(abandoned.pi, abandoned.unsubscribe);
    } catch (failure) {
      const { cause } = quarantinePiSession(context, failure);
      if (cause !== failure) {
        console.error('[Agent Runtime] PI detached cleanup failure could not be persisted', cause);
      }
    } finally {
      if (settlingPiSessions.get(sessionId) === marker) settlingPiSessions.delete(sessionId);
    }
  }
}

const browserAttempts = 3;
const browserTimeoutMs = 20_000;

async function closeBrowser(browser: { close(): Promise<void> }): Promise<void> {
  const failures: unknown[] = [];
  for (let attempt = 1; attempt <= browserAttempts; attempt += 1) {
    let stopTimer = () => {};
    const timedOut = new Promise<never>((_, reject) => {
      const message = `Browser cleanup attempt ${attempt} exceeded ${browserTimeoutMs}ms`;
      stopTimer = startUnreferencedTimer(browserTimeoutMs, () => reject(new Error(message)));
    });
    try {
      await Promise.race([browser.close(), timedOut]);
      return;
    } catch (error) {
      failures.push(error);
    } finally {
      stopTimer();
    }
  }
  const message = `Browser resources were not released after ${browserAttempts} cleanup attempts`;
  throw new AggregateError(failures, message);
}
