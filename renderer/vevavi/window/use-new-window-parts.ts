/*
 * Builds the parts of a window on the first render and hands out the same object from then on. The
 * replica and the view store come first; the library takes both, navigation takes the library, and
 * the agent commands take navigation. The hooks still run on each render, so their order must stay
 * fixed.
 */
import { useState } from 'react';
import { useAgentCommands } from '../../agent/controller/use-agent-commands.js';
import { useWorkspaceNavigation } from '../../agent/controller/use-workspace-navigation.js';
import { useWorkspaceState } from '../../app/replica/use-workspace-state.js';
import { useMaterialLibrary } from '../../screens/material-library/use-material-library.js';
import type { VevaviInitialPrompt } from '../context/agent-commands.js';
import type { AppView, WindowParts } from '../context/window-parts.js';
import { vevaviViewStore } from '../workspace/vevavi-view-store.js';
import { useWindowActions } from './use-window-actions.js';

/** Each part needs only those made before it. All of them are there for good: no change of state draws this again. */
export function useNewWindowParts(screen: {
  setAppView(view: AppView): void;
  setVevaviInitialPrompt(prompt?: VevaviInitialPrompt): void;
}): WindowParts {
  const replica = useWorkspaceState();
  const [view] = useState(() => vevaviViewStore());
  const library = useMaterialLibrary({ replica, view });
  const navigation = useWorkspaceNavigation({ ...screen, replica, library });
  const agent = useAgentCommands({ replica, view, navigation });
  const actions = useWindowActions(replica);
  // The initialiser runs once, so what a hook returns on a later render does not get into this
  // object.
  const [parts] = useState(() => ({ replica, view, library, navigation, agent, actions }));
  return parts;
}
