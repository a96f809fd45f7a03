import { mkdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { PiRunServices } from '../agent/tools/pi-run-context.js';
import type { SessionMusicPackage } from '../agent/tools/session-music-package.js';
import type { WorkspaceCapabilityDependencies } from '../commands/workspace-capabilities.js';
import type { WorkspaceCommandDependencies } from '../commands/workspace-command-handler.js';
import type { HostRuntimes } from '../infrastructure/process/host-runtimes.js';
import { localAccountKey, storageIdentitySegment } from '../project-folder/storage-identities.js';
import { standIn } from '../store/store-context.js';
import type { Services } from '../store/store-services.js';

/** Runs commands of the user and the agent in the folders of a conversation. */
export type ProjectShellService = PiRunServices['projectShell'] &
  WorkspaceCommandDependencies['projectShell'] &
  WorkspaceCapabilityDependencies['projectShell'];

const { platform } = process;
/** Whatever `detectHostRuntimes` finds: nothing runs commands in it yet, and the prompt must promise agents no shell. */
const noSandbox = {
  platform,
  sandboxBackend: 'unavailable',
  available: false,
  unavailableReason: 'This build has no sandbox for commands',
} as const;

/**
 * What is built on the workspace and is not there yet. Whoever builds one of them takes it out here, with its type, and
 * composes it in the entry.
 */
export const servicesToCome = {
  musicPackageForSession: () => standIn<SessionMusicPackage>('SessionMusicPackage'),
  hostRuntimes: {
    platform,
    sandbox: () => noSandbox,
    shell: () => ({ ...noSandbox, commandLanguage: 'posix-shell', shell: 'unavailable' }),
  } satisfies HostRuntimes,
};

/** The shell is still to come, but agents have their folders: one for the conversation, and that of the project. */
export function projectShellToCome(
  services: Services<'sessionTranscripts' | 'projectWorkspaceQueries'>,
  scratchRoot: string,
): ProjectShellService {
  const projects = join(scratchRoot, 'accounts', localAccountKey, 'projects');
  const sessionWorkspace = (sessionId: string): string => {
    const { projectId, vevaviId } = services.sessionTranscripts.getStorage(sessionId);
    const [project, canvas, session] = [projectId, vevaviId, sessionId].map(storageIdentitySegment) as [
      string,
      string,
      string,
    ];
    const path = join(projects, project, 'canvases', canvas, 'sessions', session);
    mkdirSync(path, { recursive: true });
    return realpathSync.native(path);
  };
  return standIn<ProjectShellService>('ProjectShellService', {
    snapshot: () => ({ locations: [], runs: [] }),
    locations: (sessionId) => {
      const { folder } = services.projectWorkspaceQueries.get(sessionId);
      return [
        { id: 'session', label: 'Session workspace', kind: 'session', displayPath: sessionWorkspace(sessionId) },
        ...(folder ? [{ id: folder.id, label: folder.name, kind: 'project' as const, displayPath: folder.path }] : []),
      ];
    },
  });
}
