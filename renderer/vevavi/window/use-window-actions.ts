/*
 * Gives the window a fixed set of callbacks that reach the host through the desktop bridge, and
 * one check on the local state. The callbacks that ask the host are wrapped by one helper, which
 * looks up the bridge at the moment of the call and turns a rejected promise into an error text.
 */
import { useState } from 'react';
import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { useWording } from '../../app/errors/use-wording.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import type { WindowActions } from '../context/window-parts.js';

/** What the host opens outside this window. */
export function useWindowActions({ getState, setAuthSnapshot, setError }: WorkspaceReplica): WindowActions {
  const { errorMessage } = useWording();
  const [actions] = useState((): WindowActions => {
    // Without a bridge the callback does nothing and reports nothing.
    const asking = (ask: (desktop: AmbrelDesktop) => Promise<unknown>, fallbackKey: MessageKey) => () => {
      const desktop = ambrelDesktop();
      if (desktop) ask(desktop).catch((error) => setError(errorMessage(error, fallbackKey)));
    };
    return {
      openMembership: asking((desktop) => desktop.openMembershipPage(), 'app.error.openMembership'),
      openTools: asking((desktop) => desktop.openToolsPage(), 'app.error.openTools'),
      openCommunity: asking((desktop) => desktop.openCommunityPage(), 'app.error.openCommunity'),
      openSettings: asking((desktop) => desktop.openSettings(), 'app.error.openSettings'),
      signOut: asking(async (desktop) => {
        // Cleared before the call, so that a failure's own message is set afterwards and stays.
        setError(null);
        setAuthSnapshot(await desktop.signOut());
      }, 'app.error.signOut'),
      // Reads the state when called, as this closure is made only once. Without a snapshot the
      // answer is false.
      isAgentAtWork: () => getState().snapshot?.sessions.some(({ status }) => status === 'running') ?? false,
    };
  });
  return actions;
}
