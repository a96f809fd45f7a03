/*
 * Shows the projects home and supplies what it needs: lists from the snapshot, the profile menu
 * and a set of actions. homeActions translates each wish of the home into a call to the replica,
 * the navigation, the desktop bridge or the window's actions. Results of those calls come back
 * through the replica's state or its error. The exception is a failed deletion, which may be
 * answered to the caller. Creating a project is handled here in a dialog, and success switches the
 * window to the workspace.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { askHost } from '../../app/errors/ask-host.js';
import { type ErrorMessage, useErrorMessage } from '../../app/errors/use-error-message.js';
import { useWorkspace } from '../../app/replica/use-workspace.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { ProjectsHome, type ProjectsHomeActions } from '../../screens/projects/projects-home.js';
import { fetchPaidResults } from '../context/paid-results.js';
import { type AppView, useWindowParts, type WindowParts } from '../context/window-parts.js';
import { ProjectCreateDialog } from '../dialogs/project-create-dialog.js';
import { WorkspaceProfileMenu } from '../sidebar/workspace-profile-menu.js';
import { accountProfile } from './account-profile.js';
import { WindowNotices } from './window-notices.js';

/** The home, with what the window does for it. */
export function ProjectsView({
  leftProjectId,
  onAppViewChange,
}: {
  leftProjectId?: string;
  onAppViewChange(view: AppView): void;
}): ReactNode {
  const { replica, navigation, actions, library } = useWindowParts();
  // It would go on reading, for a conversation that is no longer in front.
  useEffect(() => library.hideMaterialLibrary(), [library]);
  const authSnapshot = useWorkspace((state) => state.authSnapshot);
  // Until a snapshot has arrived the home gets empty lists.
  const listed = useWorkspace(({ snapshot }) => ({
    projects: snapshot?.projects ?? [],
    canvases: snapshot?.canvases ?? [],
    sessions: snapshot?.sessions ?? [],
    featuredSkills: snapshot?.featuredSkills ?? [],
  }));
  const errorMessage = useErrorMessage();
  const [creating, setCreating] = useState(false);
  return (
    <>
      <ProjectsHome
        {...listed}
        accountProfile={<WorkspaceProfileMenu profile={accountProfile(authSnapshot)} actions={actions} />}
        leftProjectId={leftProjectId}
        actions={homeActions({ replica, navigation, actions }, errorMessage, () => setCreating(true))}
      />
      <WindowNotices />
      <PresenceLayer value={creating || undefined} modal>
        {(_, phase) => (
          <ProjectCreateDialog
            phase={phase}
            onClose={() => setCreating(false)}
            onCreated={() => onAppViewChange('workspace')}
            onError={replica.setError}
          />
        )}
      </PresenceLayer>
    </>
  );
}

/**
 * Pure wiring: it calls no hooks, and what it needs from them is passed in.
 */
function homeActions(
  { replica, navigation, actions }: Pick<WindowParts, 'replica' | 'navigation' | 'actions'>,
  errorMessage: ErrorMessage,
  createProject: () => void,
): ProjectsHomeActions {
  const { invoke, setError } = replica;
  // Looks at the replica when an action runs, so canvases that came or went since the last draw
  // are taken into account. Without a snapshot there are none.
  const vevaviesOf = (projectId: string) =>
    replica.getState().snapshot?.canvases.filter((vevavi) => vevavi.projectId === projectId) ?? [];

  return {
    createProject,
    openCommunity: actions.openCommunity,
    openProject: (projectId) => void navigation.openProject(projectId),
    renameProject: (projectId, name) => void invoke({ type: 'project.rename', projectId, name }),
    revealProjectFolder: (projectId) =>
      askHost({ setError, errorMessage }, 'app.error.revealProjectFolder', (desktop) =>
        desktop.revealProjectFolder(projectId),
      ),
    // Resolves to a message if the caller is to show the failure itself, and to undefined if it
    // was deleted or the failure went to the window's error.
    async deleteProject(projectId, deleteFolder) {
      setError(null);
      try {
        await ambrelDesktop()?.deleteProject(projectId, deleteFolder);
        return undefined;
      } catch (error) {
        const message = errorMessage(error, 'app.error.projectDelete');
        const isAtWork = presentAgentError(error, 'system').detail?.code === 'deletion_active_task';
        // The caller gets the message just when the folder was to be kept and no task is running
        // in the project. With deleteFolder set, or with the code deletion_active_task, it goes to
        // the window.
        if (!deleteFolder && !isAtWork) return message;
        setError(message);
        return undefined;
      }
    },
    openSampleVevavi(projectId, title) {
      // Found by its exact title; of several with the same title the first is opened. A renamed
      // sample no longer matches, and a new one is created.
      const vevavi = vevaviesOf(projectId).find((sample) => sample.title === title);
      if (vevavi) void navigation.selectVevavi(vevavi.id);
      else void navigation.createVevavi(projectId, title);
    },
    startSampleSkill(projectId, title, skillName) {
      const vevavies = vevaviesOf(projectId);
      // More lenient than openSampleVevavi: without a match the project's first canvas will do,
      // and one is created only if the project has none.
      const vevavi = vevavies.find((sample) => sample.title === title) ?? vevavies[0];
      // The space at the end closes the skill's name, so that what the user types next is not
      // joined to it.
      const prompt = `/skill:${skillName} `;
      if (vevavi) void navigation.selectVevavi(vevavi.id, prompt);
      else void navigation.createVevavi(projectId, title, prompt);
    },
    fetchPaidResults: (vevaviId) => void fetchPaidResults({ replica, navigation }, vevaviId),
    coverPickerClosed: () => void invoke({ type: 'bootstrap' }),
  };
}
