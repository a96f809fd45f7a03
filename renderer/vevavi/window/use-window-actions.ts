import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { WorkspaceState } from '../../app/replica/workspace-state.js';
import type { WindowActions } from '../context/window-parts.js';

/** What the host opens outside this window. */
export function useWindowActions({ authSnapshot, setAuthSnapshot, setError }: WorkspaceState): WindowActions {
  const errorMessage = useErrorMessage();
  const asking = (ask: (desktop: AmbrelDesktop) => Promise<unknown>, fallbackKey: MessageKey) => () => {
    const desktop = ambrelDesktop();
    if (desktop) ask(desktop).catch((error) => setError(errorMessage(error, fallbackKey)));
  };
  const signOut = async (desktop: AmbrelDesktop) => {
    setError(null);
    setAuthSnapshot(await desktop.signOut());
  };
  return {
    openMembership: asking((desktop) => desktop.openMembershipPage(), 'app.error.openMembership'),
    openTools: asking((desktop) => desktop.openToolsPage(), 'app.error.openTools'),
    openCommunity: asking((desktop) => desktop.openCommunityPage(), 'app.error.openCommunity'),
    openSettings: asking((desktop) => desktop.openSettings(), 'app.error.openSettings'),
    ...(authSnapshot.account && { signOut: asking(signOut, 'app.error.signOut') }),
  };
}
