import { mkdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { agentUsesProjectWorkspace } from '../../shared/agents/agent-definitions.js';
import type { ProjectShellLocation } from '../../shared/contracts/workspace.js';
import { storageIdentitySegment } from '../project-folder/storage-identities.js';
import type { Services } from '../store/store-services.js';

export type ShellLocationServices = Services<'projectWorkspaceQueries' | 'sessionTranscripts' | 'sessionSettings'>;

/** The folders of conversations: one of its own for each, and that of its project. */
export class ShellLocations {
  readonly #services: ShellLocationServices;
  /** Holds the folders of all conversations, by project. */
  readonly projects: string;

  constructor(services: ShellLocationServices, workspaceRoot: string) {
    this.#services = services;
    this.projects = join(workspaceRoot, 'projects');
  }

  /** Lists the locations; that of the conversation comes first. */
  list(sessionId: string): ProjectShellLocation[] {
    const { folder } = this.#services.projectWorkspaceQueries.get(sessionId);
    return [
      { id: 'session', label: 'Session workspace', kind: 'session', displayPath: this.sessionWorkspace(sessionId) },
      ...(folder ? [{ id: folder.id, label: folder.name, kind: 'project' as const, displayPath: folder.path }] : []),
    ];
  }

  /** Where the agent of the conversation works. */
  agentLocation(sessionId: string): ProjectShellLocation {
    const locations = this.list(sessionId);
    const definition = this.#services.sessionSettings.getAgentDefinition(sessionId);
    const kind = agentUsesProjectWorkspace(definition) ? 'project' : 'session';
    const location = locations.find((candidate) => candidate.kind === kind);
    if (!location) throw new Error('Project has no bound working directory');
    return location;
  }

  /** The workspace of a conversation, by its real path once it is there. */
  sessionWorkspace(sessionId: string): string {
    const { projectId, vevaviId } = this.#services.sessionTranscripts.getStorage(sessionId);
    const [project, canvas, session] = [projectId, vevaviId, sessionId].map(storageIdentitySegment) as [
      string,
      string,
      string,
    ];
    const path = join(this.projects, project, 'canvases', canvas, 'sessions', session);
    mkdirSync(path, { recursive: true });
    return realpathSync.native(path);
  }
}
