import { accessSync, constants, lstatSync, type Stats } from 'node:fs';
import { basename } from 'node:path';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import type { FilesystemCheckpoint } from '../../kernel/filesystem-checkpoint.js';
import { readPortableProjectManifest } from '../../project-folder/portable-manifests.js';
import { keptFilesRelativePath } from '../../project-folder/project-package.js';
import { canonicalProjectRoot } from '../../project-folder/project-paths.js';
import { announceProjectOwner, findProjectPackage } from '../../project-folder/require-project-folder.js';
import { arrangeLibrary } from '../assets/arrange-library.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import type { SessionActivationResult } from '../conversation/session-records.js';
import type { VevaviWorkspacePersistenceService } from '../vevavi-files/vevavi-workspace-persistence-service.js';
import { catalogName } from '../workspace/catalog-names.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import type { WorkspaceCreationService } from '../workspace/workspace-creation-service.js';
import type {
  PortableProjectRestoreInput,
  PortableProjects,
  VevaviMeasurements,
} from '../workspace/workspace-neighbours.js';
import {
  createIdentityRewriter,
  createPortableIdentities,
  longestIdentity,
  type PortableIdentities,
} from './portable-identities.js';
import { type DamageListener, type PortableProject, readPortableProject } from './portable-project.js';
import {
  type KnownFiles,
  type PortableRestore,
  type PortableRestoreServices,
  rowsByVevavi,
} from './portable-project-restore.js';
import type { KnownPackages, ProjectPackageProjectionRepository } from './project-package-projection.js';
import { type RelocatedTranscripts, relocatePortableTranscripts } from './relocate-portable-transcripts.js';
import { restorePortableArtifacts } from './restore-portable-artifacts.js';
import { RestoredCards } from './restore-portable-cards.js';
import {
  connectPortableSessions,
  insertPortableSession,
  restorePortableMessages,
  restorePortableRuns,
  restorePortableTranscripts,
} from './restore-portable-conversations.js';
import { restorePortableMemories } from './restore-portable-memories.js';
import { type RestoredVevavi, restorePortableRelations, restorePortableVevavi } from './restore-portable-vevavi.js';
import { setFilesAside } from './set-files-aside.js';
import { settleInterruptedChanges } from './settle-interrupted-changes.js';

export interface PortableProjectRestoreDependencies extends PortableRestoreServices {
  filesystemCheckpoint: FilesystemCheckpoint;
  creation: Pick<WorkspaceCreationService, 'insertProjectFolder' | 'createVevaviRecords'>;
  activation: SessionActivationService;
  catalog: Pick<WorkspaceCatalogRepository, 'getProjectRoot'>;
  measurements: VevaviMeasurements;
  knownPackages: KnownPackages & Pick<ProjectPackageProjectionRepository, 'listReconciliationCandidates'>;
  vevaviFolders: Pick<VevaviWorkspacePersistenceService, 'requestPersist'>;
  /** Hears the titles of canvases that were opened as the last checkpoint knows them. */
  onDamagedVevavies(projectId: string, titles: readonly string[]): void;
  /** Hears what was left out because it is damaged, in the user's words, and the folder with the damaged files. */
  onLeftOut(projectId: string, parts: readonly string[], folder: string): void;
  conversationCopy: ConversationCopy;
  workspaceCopy: WorkspaceCopy;
  now: () => string;
}

/** Makes a project again out of what its folder says of it: all of it, or nothing. */
export class PortableProjectRestoreService implements PortableProjects {
  readonly #deps: PortableProjectRestoreDependencies;

  constructor(deps: PortableProjectRestoreDependencies) {
    this.#deps = deps;
  }

  restore(input: PortableProjectRestoreInput): SessionActivationResult {
    const { repository, filesystemCheckpoint, assetFabric, createId } = this.#deps;
    const { existingProjectId, replaces } = input.options ?? {};
    if (existingProjectId !== undefined && existingProjectId !== input.manifest.id) {
      throw new Error('Project Package identity does not match the bound Project');
    }
    const projectRoot = canonicalProjectRoot(input.folderInput.path);
    accessSync(projectRoot, constants.W_OK);
    const damage = this.#collectDamage();
    // What somebody has changed elsewhere must be whole to take the place of what is here.
    const project = readPortableProject(projectRoot, input.manifest, replaces === undefined ? damage : undefined);
    const isListed = repository.listTakenIds('project', [project.id]).size > 0;
    const isCopy =
      existingProjectId === undefined && replaces === undefined && (isListed || project.id.length > longestIdentity);
    settleInterruptedChanges(project);

    const projectId = isCopy ? createId() : project.id;
    const keptFolder = keptFilesRelativePath(this.#deps.now());
    const withdraw = isCopy ? announceProjectOwner({ projectId, projectRoot }) : undefined;
    let restored: { selected: RestoredVevavi; vevavies: RestoredVevavi[] };
    let transcripts: RelocatedTranscripts | undefined;
    let putDamagedBack: (() => void) | undefined;
    const restoreRows = () => {
      const listTakenIds: typeof repository.listTakenIds = (kind, ids) =>
        repository.listTakenIds(kind, ids, { replacedProjectId: replaces });
      const ids = createPortableIdentities({ project, isCopy, listTakenIds, createId });
      transcripts = relocatePortableTranscripts(project, ids);
      const read = { project, ids, projectId, transcripts };
      const rows = repository.markOnce(() => this.#restoreRows(input, read));
      if (input.manifest.schema === 'ambrel.project.v2') {
        const options = { takenOverAt: this.#deps.now(), isComplete: replaces !== undefined };
        this.#deps.knownPackages.adopt(projectId, input.manifest.package, options);
      }
      return rows;
    };
    try {
      putDamagedBack = setFilesAside(projectRoot, damage.paths, keptFolder);
      restored = filesystemCheckpoint.run(() => assetFabric.writeTogether(restoreRows));
    } catch (error) {
      transcripts?.discard();
      withdraw?.();
      putDamagedBack?.();
      throw error;
    }
    for (const { session_id } of transcripts?.leftBehind ?? []) {
      damage.leftOut.push(this.#transcriptOf(project.state.sessions.find(({ id }) => id === session_id)?.title));
    }
    transcripts?.keep();
    for (const { vevaviId } of restored.vevavies) this.#deps.measurements.clearVevavi(vevaviId);
    // The folder says all but the new ids, which it learns soon, like any change.
    for (const { vevaviId } of restored.vevavies) this.#deps.vevaviFolders.requestPersist(vevaviId);
    if (damage.vevavies.length > 0) this.#deps.onDamagedVevavies(projectId, damage.vevavies);
    if (damage.leftOut.length > 0) this.#deps.onLeftOut(projectId, damage.leftOut, keptFolder);
    const { vevaviId, sessionId } = restored.selected;
    return { projectId, vevaviId, sessionId };
  }

  takeOverNewer(projectId: string): void {
    const { knownPackages, catalog } = this.#deps;
    const path = catalog.getProjectRoot(projectId);
    const found = path === undefined ? undefined : findProjectPackage({ projectId, projectRoot: path });
    if (path === undefined || !found || !knownPackages.isUnknown(projectId, found)) return;
    const manifest = readPortableProjectManifest(path)!;
    const isPending = knownPackages.listReconciliationCandidates(projectId)[0]?.projectionPending === true;
    const isOwn = found.writtenBy === knownPackages.workspaceId();
    const hasOurs = knownPackages.followsOurs(projectId, found) && (isOwn || !isPending);
    // Changes of two people at the same moment are not merged: the next package of this workspace keeps the other one beside.
    const since = knownPackages.knowsUntil(projectId, found);
    const project = readPortableProject(path, manifest);
    if (this.#wouldEndWork(projectId, project) || (!hasOurs && !this.#hasAllOf(projectId, since, project))) return;
    const { name } = manifest;
    const folderInput = { path, name: basename(path) || path };
    this.restore({ name, folderInput, manifest, options: { replaces: projectId, activate: false } });
  }

  /** Whether somebody has deleted the conversation in which an agent works here. */
  #wouldEndWork(projectId: string, { state }: PortableProject): boolean {
    const found = new Set<unknown>(state.sessions.map(({ id }) => id));
    return this.#deps.repository.listBusySessions(projectId).some((id) => !found.has(id));
  }

  /** Whether nothing that somebody has made here would be lost. */
  #hasAllOf(
    projectId: string,
    since: string | undefined,
    { state, vevavies, assets, library }: PortableProject,
  ): boolean {
    const nodes = vevavies.flatMap(({ manifest }) => manifest.nodes);
    const found = new Set<unknown>([
      ...state.messages.map(({ id }) => id),
      ...nodes.flatMap(({ id, revisions = [] }) => [id, ...revisions.map((revision) => revision.id)]),
      ...assets.map(({ contentDigest }) => contentDigest),
      ...library.collections.map(({ name }) => name),
    ]);
    return this.#deps.repository.listMadeThings(projectId, since).every((thing) => found.has(thing));
  }

  #restoreRows(
    { name, folderInput, manifest, options = {} }: PortableProjectRestoreInput,
    read: {
      project: PortableProject;
      ids: PortableIdentities;
      projectId: string;
      transcripts: RelocatedTranscripts;
    },
  ) {
    const { creation, activation, assetFabric, now } = this.#deps;
    const { project, ids, projectId, transcripts } = read;
    const { existingProjectId, replaces } = options;
    const timestamp = now();
    const knownFiles = replaces === undefined ? noFiles : this.#deps.repository.listKnownFiles(replaces);
    const repository =
      replaces === undefined ? this.#deps.repository : this.#deps.repository.forgetRecords(replaces, ids);
    if (existingProjectId === undefined) {
      const title =
        catalogName(name) || catalogName(manifest.name) || this.#deps.workspaceCopy('workspace.untitledProject');
      repository.insert('projects', { id: projectId, name: title, created_at: timestamp, updated_at: timestamp });
      if (replaces === undefined) creation.insertProjectFolder(projectId, folderInput);
    }
    const folderId = repository.firstProjectFolderId(projectId);
    if (folderId === undefined) throw new Error('Project working-directory binding failed');

    const restore: PortableRestore = {
      services: { ...this.#deps, repository },
      project,
      ids,
      knownFiles,
      portableSessionsByVevavi: rowsByVevavi(project.state.sessions),
      remapPortableValue: createIdentityRewriter(ids),
      projectId,
      folderId,
      statusOf: createStatusReader(),
      timestamp,
      text: this.#texts(),
    };
    const cards = new RestoredCards(restore);
    const vevavies = project.vevavies.map((vevavi) => restorePortableVevavi(restore, vevavi, cards));
    // A project without a canvas to open would look like a failure.
    const selected = vevavies.find(({ isArchived }) => !isArchived) ?? this.#addVevavi(projectId, vevavies);
    this.#restoreNodeSessions(restore, cards);
    connectPortableSessions(restore);
    restorePortableRuns(restore);
    const artifacts = restorePortableArtifacts(restore, selected.sessionId);
    const sessionIds = new Map(project.vevavies.map(({ id }, index) => [id, vevavies[index]!.sessionId]));
    cards.complete(artifacts, sessionIds);
    for (const vevavi of project.vevavies) restorePortableRelations(restore, vevavi);
    restorePortableTranscripts(restore, transcripts.targetTranscriptLocators);
    restorePortableMessages(restore);
    // A project that lost only its canvases has kept them.
    if (existingProjectId === undefined) {
      restorePortableMemories(restore);
      const { sessionId } = selected;
      const scopeId = assetFabric.ensureSessionProject(sessionId);
      arrangeLibrary(assetFabric, { sessionId, scopeId }, project.library, artifacts.assetRefs);
    }
    if (options.activate !== false) activation.activateSession(selected.sessionId);
    return { selected, vevavies };
  }

  #restoreNodeSessions(restore: PortableRestore, cards: RestoredCards): void {
    const rows = restore.project.state.sessions.filter(({ scope }) => scope === 'node');
    if (rows.length > 0) cards.write();
    for (const row of rows) insertPortableSession(restore, row);
  }

  #addVevavi(projectId: string, vevavies: RestoredVevavi[]): RestoredVevavi {
    const options = { activate: false };
    const vevavi = { ...this.#deps.creation.createVevaviRecords(undefined, projectId, options), isArchived: false };
    vevavies.push(vevavi);
    return vevavi;
  }

  #collectDamage() {
    const { conversationCopy } = this.#deps;
    const vevavies: string[] = [];
    const leftOut: string[] = [];
    const paths: string[] = [];
    const leaveOut = (path: string, part: string) => {
      paths.push(path);
      leftOut.push(part);
    };
    return {
      vevavies,
      leftOut,
      paths,
      onVevavi: (title) => void vevavies.push(catalogName(title)),
      onAssets: (path) => leaveOut(path, conversationCopy('notice.libraryList')),
      onTranscript: (path, title) => leaveOut(path, this.#transcriptOf(title)),
    } satisfies DamageListener & Record<string, unknown>;
  }

  #transcriptOf(sessionTitle: unknown): string {
    const { conversationCopy } = this.#deps;
    const title = catalogName(String(sessionTitle ?? '')) || conversationCopy('notice.untitled');
    return conversationCopy('notice.transcript', { title });
  }

  #texts(): PortableRestore['text'] {
    const { conversationCopy, workspaceCopy } = this.#deps;
    return {
      restoredConversation: conversationCopy('portable.restoredConversation'),
      importedAgentRun: conversationCopy('portable.importedAgentRun'),
      interruptedAgentRun: conversationCopy('portable.interruptedAgentRun'),
      untitledVevavi: workspaceCopy('workspace.untitledVevavi'),
    };
  }
}

const noFiles: KnownFiles = { delivered: new Map(), artifacts: new Map() };

function createStatusReader(): PortableRestore['statusOf'] {
  const statuses = new Map<string, Stats | undefined>();
  return (path) => {
    if (!statuses.has(path)) statuses.set(path, lstatSync(path, { throwIfNoEntry: false }));
    return statuses.get(path);
  };
}
