import './window.css';
import { type ReactNode, useState } from 'react';
import { FatalScreen } from '../../app/errors/fatal-screen.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspace, WorkspaceReplicaContext } from '../../app/replica/use-workspace.js';
import { Icon } from '../../app/ui/icon.js';
import type { VevaviInitialPrompt } from '../context/agent-commands.js';
import { type AppView, WindowPartsContext } from '../context/window-parts.js';
import { AppUpdateProvider } from './app-update.js';
import { ProjectsView } from './projects-view.js';
import { useNewWindowParts } from './use-new-window-parts.js';
import { useWorkspaceView } from './use-workspace-view.js';

/** The main window once somebody is signed in. */
export function WorkspaceWindow(): ReactNode {
  const [appView, setAppView] = useState<AppView>('projects');
  const [initialPrompt, setVevaviInitialPrompt] = useState<VevaviInitialPrompt>();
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
  const [leftProjectId, setLeftProjectId] = useState<string>();
  const WorkspaceView = useWorkspaceView(isReady);
  if (!isReady) return <OpeningScreen />;
  // The runtime may close the canvas whatever the user last chose: its project was deleted, for example.
  if (appView === 'projects' || !hasVevavi || !WorkspaceView) {
    return <ProjectsView leftProjectId={leftProjectId} onAppViewChange={onAppViewChange} />;
  }
  if (leftProjectId !== projectId) setLeftProjectId(projectId);
  return <WorkspaceView initialPrompt={initialPrompt} onAppViewChange={onAppViewChange} />;
}

function OpeningScreen(): ReactNode {
  const { t } = useLocale();
  const error = useWorkspace((state) => state.error);
  if (error) return <FatalScreen message={error} />;
  return (
    <main className="start-screen" aria-busy="true">
      <Icon name="sparkle" />
      <p role="status">{t('app.loading.workspace')}</p>
    </main>
  );
}
