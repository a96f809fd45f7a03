import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { WorkspaceState } from '../../app/replica/workspace-state.js';
import type { WindowActions } from '../context/window-parts.js';

/** What the host opens outside this window. */
export function useWindowActions({ authSnapshot, setAuthSnapshot, setError }: WorkspaceState): WindowActions {
  const errorMessage = useErrorMessage();
  const desktop = ambrelDesktop();
  const opening = (open: (() => Promise<unknown>) | undefined, fallbackKey: MessageKey) => () => {
    open?.().catch((error) => setError(errorMessage(error, fallbackKey)));
  };
  const signOut = async () => {
    setError(null);
    const signedOut = await desktop?.signOut();
    if (signedOut) setAuthSnapshot(signedOut);
  };
  return {
    openMembership: opening(desktop?.openMembershipPage, 'app.error.openMembership'),
    openTools: opening(desktop?.openToolsPage, 'app.error.openTools'),
    openCommunity: opening(desktop?.openCommunityPage, 'app.error.openCommunity'),
    openSettings: opening(desktop && (() => desktop.openSettings()), 'app.error.openSettings'),
    ...(authSnapshot.account && desktop && { signOut: opening(signOut, 'app.error.signOut') }),
  };
}
