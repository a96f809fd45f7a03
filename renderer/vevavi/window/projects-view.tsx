import { type ReactNode, useState } from 'react';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { ProjectsHome, type ProjectsHomeActions } from '../../screens/projects/projects-home.js';
import type { AppView, WindowParts } from '../context/window-parts.js';
import { ProjectCreateDialog } from '../dialogs/project-create-dialog.js';
import { isBuilt } from '../rules/unbuilt.js';
import { WorkspaceProfileMenu } from '../sidebar/workspace-profile-menu.js';
import { accountProfile } from './account-profile.js';

/** The home, with what the window does for it. */
export function ProjectsView({
  parts,
  notices,
  leftProjectId,
  onAppViewChange,
}: {
  parts: WindowParts;
  notices: ReactNode;
  leftProjectId?: string;
  onAppViewChange(view: AppView): void;
}): ReactNode {
  const { state, actions } = parts;
  const { snapshot } = state;
  const [creating, setCreating] = useState(false);
  const homeActions = useHomeActions(parts, () => setCreating(true));
  if (!snapshot) return null;
  return (
    <>
      <ProjectsHome
        projects={snapshot.projects}
        canvases={snapshot.canvases}
        sessions={snapshot.sessions}
        featuredSkills={snapshot.featuredSkills ?? []}
        accountProfile={
          <WorkspaceProfileMenu
            profile={accountProfile(state.authSnapshot)}
            onOpenTools={actions.openTools}
            onOpenSettings={actions.openSettings}
            onSignOut={actions.signOut}
          />
        }
        leftProjectId={leftProjectId}
        offersCovers={isBuilt('material-library')}
        actions={homeActions}
      />
      {notices}
      <PresenceLayer value={creating || undefined} modal>
        {(_, phase) => (
          <ProjectCreateDialog
            phase={phase}
            onClose={() => setCreating(false)}
            onCreated={() => onAppViewChange('workspace')}
            onError={state.setError}
          />
        )}
      </PresenceLayer>
    </>
  );
}

function useHomeActions({ state, navigation, actions }: WindowParts, createProject: () => void): ProjectsHomeActions {
  const errorMessage = useErrorMessage();
  const { snapshot, invoke, setError } = state;
  const desktop = ambrelDesktop();
  const vevaviesOf = (projectId: string) => snapshot?.canvases.filter((vevavi) => vevavi.projectId === projectId) ?? [];
  const atHost = (request: Promise<unknown> | undefined, fallbackKey: MessageKey) => {
    setError(null);
    request?.catch((error) => setError(errorMessage(error, fallbackKey)));
  };

  return {
    createProject,
    openCommunity: actions.openCommunity,
    openProject: (projectId) => void navigation.openProject(projectId),
    renameProject: (projectId, name) => void invoke({ type: 'project.rename', projectId, name }),
    revealProjectFolder: (projectId) =>
      atHost(desktop?.revealProjectFolder(projectId), 'app.error.revealProjectFolder'),
    deleteProject: (projectId, deleteFolder) =>
      atHost(desktop?.deleteProject(projectId, deleteFolder), 'app.error.projectDelete'),
    openSampleVevavi(projectId, title) {
      const vevavi = vevaviesOf(projectId).find((sample) => sample.title === title);
      if (vevavi) void navigation.selectVevavi(vevavi.id);
      else void navigation.createVevavi(projectId, title);
    },
    startSampleSkill(projectId, title, skillName) {
      const vevavies = vevaviesOf(projectId);
      const vevavi = vevavies.find((sample) => sample.title === title) ?? vevavies[0];
      const prompt = `/skill:${skillName} `;
      if (vevavi) void navigation.selectVevavi(vevavi.id, prompt);
      else void navigation.createVevavi(projectId, title, prompt);
    },
    coverPickerClosed: () => void invoke({ type: 'bootstrap' }),
  };
}
