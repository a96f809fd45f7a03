/*
 * Makes the parts that everything in the signed-in window shares, hands them down through two
 * contexts and chooses the screen to draw. The chosen view and the first prompt are state of the
 * outermost component, and their setters go into the parts too, so that navigation changes the
 * same view as the screens do. Which screen shows depends on that view and on the replica's
 * snapshot: a waiting or fatal screen until there is one, then the projects or the canvas. Actions
 * of the host report their failures to the replica.
 */
import './window.css';
import { type ReactNode, useState } from 'react';
import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';
import { useAgentCommands } from '../../agent/controller/use-agent-commands.js';
import { useWorkspaceNavigation } from '../../agent/controller/use-workspace-navigation.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { FatalScreen } from '../../app/errors/fatal-screen.js';
import { useWording } from '../../app/errors/use-wording.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { useWorkspace, WorkspaceReplicaContext } from '../../app/replica/use-workspace.js';
import { useWorkspaceState } from '../../app/replica/use-workspace-state.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import { Icon } from '../../app/ui/icon.js';
import { useMaterialLibrary } from '../../screens/material-library/use-material-library.js';
import type { VevaviInitialPrompt } from '../context/agent-commands.js';
import { type AppView, type WindowActions, type WindowParts, WindowPartsContext } from '../context/window-parts.js';
import { vevaviViewStore } from '../workspace/vevavi-view-store.js';
import { AppUpdateProvider } from './app-update.js';
import { ProjectsView } from './projects-view.js';
import { useWorkspaceView } from './use-workspace-view.js';

/** The main window once somebody is signed in. */
export function WorkspaceWindow(): ReactNode {
  const [appView, setAppView] = useState<AppView>('projects');
  const [initialPrompt, setVevaviInitialPrompt] = useState<VevaviInitialPrompt>();
  // React keeps both setters the same for as long as the window is mounted, so parts that are made
  // once may hold them.
  const parts = useNewWindowParts({ setAppView, setVevaviInitialPrompt });
  return (
    <WorkspaceReplicaContext value={parts.replica}>
      <WindowPartsContext value={parts}>
        <AppUpdateProvider>
          <Screen appView={appView} initialPrompt={initialPrompt} onAppViewChange={setAppView} />
        </AppUpdateProvider>
      </WindowPartsContext>
    </WorkspaceReplicaContext>
  );
}

function Screen({
  appView,
  initialPrompt,
  onAppViewChange,
}: {
  appView: AppView;
  initialPrompt?: VevaviInitialPrompt;
  onAppViewChange(view: AppView): void;
}): ReactNode {
  const { isReady, hasVevavi, projectId } = useWorkspace(({ snapshot }) => ({
    isReady: snapshot !== undefined,
    hasVevavi: Boolean(snapshot?.activeSession && snapshot.activeVevavi),
    projectId: snapshot?.activeProjectId,
  }));
  // The project whose canvas was drawn last. It stays when the runtime closes the canvas, as the
  // line that sets it is reached only while a canvas shows.
  const [leftProjectId, setLeftProjectId] = useState<string>();
  // Called before the first return, because React needs the same hooks in the same order at every
  // draw. While it gives no component, the projects show instead.
  const WorkspaceView = useWorkspaceView(isReady);
  if (!isReady) return <OpeningScreen />;
  // The runtime may close the canvas whatever the user last chose: its project was deleted, for example.
  if (appView === 'projects' || !hasVevavi || !WorkspaceView) {
    return <ProjectsView leftProjectId={leftProjectId} onAppViewChange={onAppViewChange} />;
  }
  // Set while drawing, which React allows for a component's own state: it draws again at once,
  // before the children. The comparison ends this. With 'p1' open for the first time, undefined
  // differs from 'p1' and is replaced; the second pass finds them equal.
  if (leftProjectId !== projectId) setLeftProjectId(projectId);
  return <WorkspaceView initialPrompt={initialPrompt} onAppViewChange={onAppViewChange} />;
}

function OpeningScreen(): ReactNode {
  const { t } = useLocale();
  // Matters only before the first snapshot. Once there is one, this screen is no longer drawn,
  // whatever the error.
  const error = useWorkspace((state) => state.error);
  if (error) return <FatalScreen message={error} />;
  return (
    <main className="start-screen" aria-busy="true">
      <Icon name="sparkle" />
      <p role="status">{t('app.loading.workspace')}</p>
    </main>
  );
}

/** Each part needs only those made before it. All of them are there for good: no change of state draws this again. */
function useNewWindowParts(screen: {
  setAppView(view: AppView): void;
  setVevaviInitialPrompt(prompt?: VevaviInitialPrompt): void;
}): WindowParts {
  const replica = useWorkspaceState();
  const [view] = useState(() => vevaviViewStore());
  const library = useMaterialLibrary({ replica, view });
  const navigation = useWorkspaceNavigation({ ...screen, replica, library });
  const agent = useAgentCommands({ replica, view, navigation });
  const actions = useWindowActions(replica);
  // The initial function runs at the first draw only, so what the hooks above return later is not
  // taken up. The context value therefore keeps its identity, and whatever a part must know of the
  // present it has to read when it is called.
  const [parts] = useState(() => ({ replica, view, library, navigation, agent, actions }));
  return parts;
}

/** What the host opens outside this window. */
function useWindowActions({ getState, setAuthSnapshot, setError }: WorkspaceReplica): WindowActions {
  const { errorMessage } = useWording();
  const [actions] = useState((): WindowActions => {
    // Looks for the desktop at each call and does nothing without one. A rejected promise ends in
    // setError, worded with the fallback key of that action, so callers have nothing to catch.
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
        // Clears an older error first, so that what shows afterwards belongs to this attempt. If
        // signing out is rejected, the next line never sets the new auth snapshot.
        setError(null);
        setAuthSnapshot(await desktop.signOut());
      }, 'app.error.signOut'),
      // Reads the state when asked, since the actions are made only once. Without a snapshot the
      // answer is false.
      isAgentAtWork: () => getState().snapshot?.sessions.some(({ status }) => status === 'running') ?? false,
    };
  });
  return actions;
}
