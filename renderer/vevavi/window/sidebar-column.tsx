import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { WindowParts } from '../context/window-parts.js';
import { WorkspaceSidebar } from '../sidebar/workspace-sidebar.js';
import { accountProfile } from './account-profile.js';

/** The canvases of the open project. */
export function SidebarColumn({
  parts,
  activeVevaviId,
  onBack,
}: {
  parts: WindowParts;
  activeVevaviId: string;
  onBack(): void;
}): ReactNode {
  const { t } = useLocale();
  const { state, library, navigation, actions } = parts;
  const { snapshot, invoke } = state;
  const projectId = snapshot?.activeProjectId;
  if (!snapshot || !projectId) return null;

  const selectVevavi = (vevaviId: string) => {
    // The canvas lies open below the library.
    if (library.libraryOpen && vevaviId === activeVevaviId) void library.closeMaterialLibraryWorkspace();
    else void navigation.selectVevavi(vevaviId);
  };
  return (
    <WorkspaceSidebar
      projectName={snapshot.projects.find(({ id }) => id === projectId)?.name ?? t('projects.fallbackName')}
      canvases={snapshot.canvases.filter((vevavi) => vevavi.projectId === projectId)}
      sessions={snapshot.sessions}
      busySessionIds={state.busySessionIds}
      unreadSessionIds={state.unreadCompletedSessionIds}
      activeVevaviId={activeVevaviId}
      libraryOpen={library.libraryOpen}
      profile={accountProfile(state.authSnapshot)}
      actions={actions}
      onBack={onBack}
      onSelectVevavi={selectVevavi}
      onCreateVevavi={() => void navigation.createVevavi(projectId)}
      onRenameVevavi={(vevaviId, title) => void invoke({ type: 'vevavi.rename', vevaviId, title })}
      onDeleteVevavi={(vevaviId, deleteWorkspaceDirectory) =>
        void invoke({ type: 'vevavi.delete', vevaviId, deleteWorkspaceDirectory })
      }
    />
  );
}
