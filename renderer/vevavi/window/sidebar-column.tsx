/*
 * Feeds the sidebar with the canvases of the active project and carries out what is chosen in it.
 * Data flows in from the replica's snapshot and the library's state; changes go out as replica
 * commands, navigation calls or a switch of the app view. The handlers close over the values of
 * the draw they were made in. Where a result matters after a wait, the state is read again from
 * the replica.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspace } from '../../app/replica/use-workspace.js';
import { renameVevavi } from '../../app/replica/vevavi-renamings.js';
import { fetchPaidResults } from '../context/paid-results.js';
import { type AppView, useMaterialLibraryState, useWindowParts } from '../context/window-parts.js';
import { WorkspaceSidebar } from '../sidebar/workspace-sidebar.js';
import { accountProfile } from './account-profile.js';

/** The canvases of the open project. */
export function SidebarColumn({ onAppViewChange }: { onAppViewChange(view: AppView): void }): ReactNode {
  const { t } = useLocale();
  const parts = useWindowParts();
  const { replica, library, navigation, actions } = parts;
  const { invoke, setError } = replica;
  const projectId = useWorkspace(({ snapshot }) => snapshot?.activeProjectId);
  const project = useWorkspace(({ snapshot }) => snapshot?.projects.find(({ id }) => id === projectId));
  const vevaviId = useWorkspace(({ snapshot }) => snapshot?.activeVevaviId);
  const canvases = useWorkspace(({ snapshot }) => snapshot?.canvases);
  const sessions = useWorkspace(({ snapshot }) => snapshot?.sessions);
  const authSnapshot = useWorkspace((state) => state.authSnapshot);
  const busySessionIds = useWorkspace((state) => state.busySessionIds);
  const unreadSessionIds = useWorkspace((state) => state.unreadCompletedSessionIds);
  const libraryOpen = useMaterialLibraryState((state) => state.libraryOpen);
  // Nothing is drawn without an active project and its lists. The check stands below the hooks,
  // which must run on each draw.
  if (!projectId || !canvases || !sessions) return null;

  // The sessions are handed on unfiltered, unlike the canvases.
  const listed = canvases.filter((vevavi) => vevavi.projectId === projectId);
  const deleteVevavi = async (deletedId: string, deleteWorkspaceDirectory: boolean) => {
    // After the last canvas of a project the runtime opens one of another project, and nobody has asked for that.
    const isLast = listed.length === 1;
    // The view changes before the deletion starts; afterwards the foreign canvas would already be
    // showing. If the deletion does not succeed, the canvas is still there and the workspace comes
    // back.
    if (isLast) onAppViewChange('projects');
    const deleted = await invoke({ type: 'vevavi.delete', vevaviId: deletedId, deleteWorkspaceDirectory });
    if (isLast && !deleted) onAppViewChange('workspace');
  };
  // Answers with the new canvas, or undefined if none was opened. The replica is read after the
  // wait, while vevaviId is still the canvas from before: with 'a' before and 'b' now the entry of
  // 'b' is returned, with 'a' still active nothing is.
  const createVevavi = async () => {
    await navigation.createVevavi(projectId);
    const { canvases: all = [], activeVevaviId } = replica.getState().snapshot ?? {};
    return all.find(({ id }) => id === activeVevaviId && id !== vevaviId);
  };
  // Choosing the canvas that is already active has a meaning only with the library open: it closes
  // the library instead of navigating.
  const selectVevavi = (selectedId: string) => {
    // The canvas lies open below the library.
    if (libraryOpen && selectedId === vevaviId) void library.closeMaterialLibraryWorkspace();
    else void navigation.selectVevavi(selectedId);
  };
  // Keyed by project, so that state held inside the sidebar, whatever it is, does not carry over
  // to the next project.
  return (
    <WorkspaceSidebar
      key={projectId}
      projectName={project?.name ?? t('projects.fallbackName')}
      canvases={listed}
      sessions={sessions}
      busySessionIds={busySessionIds}
      unreadSessionIds={unreadSessionIds}
      activeVevaviId={vevaviId}
      libraryOpen={libraryOpen}
      profile={accountProfile(authSnapshot)}
      actions={actions}
      onBack={() => onAppViewChange('projects')}
      onOpenLibrary={
        libraryOpen
          ? () => void library.closeMaterialLibraryWorkspace()
          : () => void library.openMaterialLibraryWorkspace()
      }
      onSelectVevavi={selectVevavi}
      onCreateVevavi={createVevavi}
      onRenameVevavi={(renamedId, to) => renameVevavi(replica, { vevaviId: renamedId, to })}
      onFetchPaidResults={(paidId) => void fetchPaidResults(parts, paidId)}
      onDeleteVevavi={(deletedId, deleteFolder) => void deleteVevavi(deletedId, deleteFolder)}
      onRefuseDeletion={() => setError(t('agentError.detail.deletion_active_task.message'))}
    />
  );
}
