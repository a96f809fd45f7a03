/*
 * Puts the parts of a window together anew on each render. The workspace state and the view come
 * first and are handed on field by field, so the later hooks get current values. The library gives
 * navigation the means to remember its agent session, and navigation gives the agent commands the
 * means to create one. What the library and the agent change in the view goes back through small
 * closures over its update method.
 */
import { useAgentCommands } from '../../agent/controller/use-agent-commands.js';
import { useWorkspaceNavigation } from '../../agent/controller/use-workspace-navigation.js';
import { useWorkspaceState } from '../../app/replica/use-workspace-state.js';
import type { VevaviInitialPrompt } from '../context/agent-commands.js';
import { shownConversation } from '../context/shown-conversation.js';
import type { AppView, WindowParts } from '../context/window-parts.js';
import { useVevaviView } from '../workspace/use-vevavi-view.js';
import { useMaterialLibrary } from './stand-ins/use-material-library.js';
import { useWindowActions } from './use-window-actions.js';

/** Each part needs only those made before it. */
export function useWindowParts(screen: {
  setAppView(view: AppView): void;
  setVevaviInitialPrompt(prompt?: VevaviInitialPrompt): void;
}): WindowParts {
  const state = useWorkspaceState();
  const { snapshot, invoke, setError } = state;
  const view = useVevaviView();
  const library = useMaterialLibrary({
    snapshot,
    activeSessionId: state.activeSessionId,
    invoke,
    setError,
    // Each closure names a single field, so the library and the agent need not know the view
    // itself.
    setPreview: (preview) => view.update({ preview }),
    closeTrash: () => view.update({ trashOpen: false }),
  });
  const navigation = useWorkspaceNavigation({
    ...screen,
    snapshot,
    invoke,
    setUnreadCompletedSessionIds: state.setUnreadCompletedSessionIds,
    rememberLibraryAgentSession: library.rememberLibraryAgentSession,
  });
  const { selectedNodeIds, referenceGeneration, vevaviMask } = view.state;
  const agent = useAgentCommands({
    snapshot,
    authSnapshot: state.authSnapshot,
    session: shownConversation(snapshot),
    selectedNodeIds,
    setSelectedNodeIds: view.selectNodes,
    setBusySessionIds: state.setBusySessionIds,
    setError,
    invoke,
    createAgentSession: navigation.createAgentSession,
    referenceGeneration,
    setReferenceGeneration: (value) => view.update({ referenceGeneration: value }),
    vevaviMask,
    setVevaviMask: (value) => view.update({ vevaviMask: value }),
  });
  // A new object on each render. The hook inside the literal runs unconditionally, so the order of
  // hooks holds.
  return { state, view, library, navigation, agent, actions: useWindowActions(state) };
}
