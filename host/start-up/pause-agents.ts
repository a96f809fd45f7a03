import { messageOf } from '../../shared/values/message-of.js';
import type { DesktopHost } from './desktop-host.js';

/** The next runtime offers to go on with their tasks. Never rejects: a failure here must keep nobody signed in. */
export async function pauseAgents({ runtime, log }: Pick<DesktopHost, 'runtime' | 'log'>): Promise<void> {
  try {
    const snapshot = await runtime?.invoke({ type: 'bootstrap' });
    if (snapshot?.sessions.some(({ status }) => status === 'running')) await runtime?.restart();
  } catch (error) {
    log.error('account.pause-agents-failed', { message: messageOf(error) });
  }
}
