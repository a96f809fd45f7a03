import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';
import type { MessageKey } from '../locale/message-catalog.js';
import type { ErrorMessage } from './use-error-message.js';

/** Has the host do something for the window, which says so when that fails. Then nothing is answered. */
export async function askHost<Answer>(
  window: { setError(message: string | null): void; errorMessage: ErrorMessage },
  failure: MessageKey,
  ask: (desktop: AmbrelDesktop) => Promise<Answer>,
): Promise<Answer | undefined> {
  const desktop = ambrelDesktop();
  if (!desktop) return undefined;
  window.setError(null);
  try {
    return await ask(desktop);
  } catch (error) {
    window.setError(window.errorMessage(error, failure));
    return undefined;
  }
}
