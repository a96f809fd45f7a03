/*
 * Turns a project that was read from its folder into workspace records, either as a new project,
 * as a copy under new ids, or in place of records that exist. Both public entries end in one
 * shared write, which settles the ids first, moves transcripts, writes the rows inside a file
 * system checkpoint, and informs other services after that has succeeded. One damage record
 * travels along: reading the folder fills it, the write sets aside the paths it names, and the
 * listeners hear of it at the end. A failure during the write undoes the steps taken around the
 * rows and throws again.
 */
import { accessSync, constants, lstatSync, type Stats } from 'node:fs';
import { basename } from 'node:path';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import type { FilesystemCheckpoint } from '../../kernel/filesystem-checkpoint.js';
import { keptFilesRelativePath } from '../../project-folder/project-package.js';
import { canonicalProjectRoot } from '../../project-folder/project-paths.js';
import type { ProjectManifestWithPackage } from '../../project-folder/project-state-reader.js';
import { announceProjectOwner } from '../../project-folder/require-project-folder.js';
import { arrangeLibrary } from '../assets/arrange-library.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import type { SessionActivationResult } from '../conversation/session-records.js';
import type { VevaviWorkspacePersistenceService } from '../vevavi-files/vevavi-workspace-persistence-service.js';
import { catalogName } from '../workspace/catalog-names.js';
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
import type { KnownPackages } from './project-package-projection.js';
import { type RelocatedTranscripts, relocatePortableTranscripts } from './relocate-portable-transcripts.js';
import { removeLeftFiles } from './remove-left-files.js';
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
  /**
   * The folder is bound for a project that is new here. Canvas records are created here just for a
   * package that has no unarchived canvas.
   */
  creation: Pick<WorkspaceCreationService, 'insertProjectFolder' | 'createVevaviRecords'>;
  activation: SessionActivationService;
  measurements: VevaviMeasurements;
  knownPackages: Pick<KnownPackages, 'adopt' | 'forget'>;
  vevaviFolders: Pick<VevaviWorkspacePersistenceService, 'requestPersist'>;
  /** Hears the titles of canvases that were opened as the last checkpoint knows them. */
  onDamagedVevavies(projectId: string, titles: readonly string[]): void;
  /** Hears what was left out because it is damaged, in the user's words, and the folder with the damaged files. */
  onLeftOut(projectId: string, parts: readonly string[], folder: string): void;
  conversationCopy: ConversationCopy;
  workspaceCopy: WorkspaceCopy;
  /**
   * Asked twice in one restore, for the name of the folder of kept files and for the timestamp of
   * the rows, so the two may differ slightly.
   */
  now: () => string;
}

/** Makes a project again out of what its folder says of it: all of it, or nothing. */
export class PortableProjectRestoreService implements Pick<PortableProjects, 'restore'> {
  readonly #deps: PortableProjectRestoreDependencies;

  constructor(deps: PortableProjectRestoreDependencies) {
    this.#deps = deps;
  }

  /**
   * With `existingProjectId` the package must carry that very id, and its contents go into the
   * project that is listed. Without it a project row is inserted. The checks of identity and write
   * access come before the folder is read, so a refusal leaves everything as it was.
   */
  restore(input: PortableProjectRestoreInput): SessionActivationResult {
    const { existingProjectId } = input.options ?? {};
    if (existingProjectId !== undefined && existingProjectId !== input.manifest.id) {
      throw new Error('Project Package identity does not match the bound Project');
    }
    const projectRoot = canonicalProjectRoot(input.folderInput.path);
    accessSync(projectRoot, constants.W_OK);
    // The same object goes to the reader and then to `#write`: the reader fills its lists through
    // the callbacks, and `#write` takes the paths and titles from them.
    const damage = this.#collectDamage();
    const project = readPortableProject(projectRoot, input.manifest, damage);
    settleInterruptedChanges(project);
    return this.#write(input, project, damage);
  }

  /**
   * Makes a listed project what its newer package says. False where somebody has deleted the conversation in which an agent
   * works here.
   */
  replace(project: PortableProject, manifest: ProjectManifestWithPackage): boolean {
    // An agent may be at work in a session that the package lacks. With busy sessions a and b and
    // a package that has just a, b is not found and the answer is false, before anything is
    // written.
    const { projectRoot: path, id: replaces, state } = project;
    const found = new Set<unknown>(state.sessions.map(({ id }) => id));
    if (this.#deps.repository.listBusySessions(replaces).some((id) => !found.has(id))) return false;
    const folderInput = { path, name: basename(path) || path };
    const options = { activate: false, replaces };
    // Has to be read before `#write`, which puts new records in place of these. The places before
    // and after are then compared to find the files that are left.
    const places = this.#deps.repository.listCardPlaces(replaces);
    // The project was read by the caller, so this damage record starts empty: no files are set
    // aside for it. `activate: false` leaves the selection of the user alone.
    this.#write({ name: manifest.name, folderInput, manifest, options }, project, this.#collectDamage());
    removeLeftFiles(path, places, this.#deps.repository.listCardPlaces(replaces));
    return true;
  }

  #write(input: RestoreInput, project: PortableProject, damage: Damage): SessionActivationResult {
    const { repository, filesystemCheckpoint, assetFabric, createId } = this.#deps;
    const { existingProjectId, replaces } = input.options ?? {};
    const { projectRoot } = project;
    const isListed = repository.listTakenIds('project', [project.id]).size > 0;
    // A package whose id is listed becomes a copy with a new id, unless the caller has named the
    // project to fill or to replace. An id of 201 characters does so too, even if it is free,
    // because the limit is 200.
    const isCopy =
      existingProjectId === undefined && replaces === undefined && (isListed || project.id.length > longestIdentity);
    const projectId = isCopy ? createId() : project.id;
    const keptFolder = keptFilesRelativePath(this.#deps.now());
    // Announced before the rows exist, so a failure has to withdraw it again. Just a copy needs
    // this, as its id differs from the one that its folder names.
    const withdraw = isCopy ? announceProjectOwner({ projectId, projectRoot }) : undefined;
    let restored: { selected: RestoredVevavi; vevavies: RestoredVevavi[] };
    let transcripts: RelocatedTranscripts | undefined;
    let putDamagedBack: (() => void) | undefined;
    const restoreRows = () => {
      // Tells the repository which project is about to give up its ids. If those counted as taken,
      // each record would get a new id with every replacement.
      const listTakenIds: typeof repository.listTakenIds = (kind, ids) =>
        repository.listTakenIds(kind, ids, { replacedProjectId: replaces });
      const ids = createPortableIdentities({ project, isCopy, listTakenIds, createId });
      // Kept in the outer variable, not in a local one: the `catch` discards these transcripts if
      // a later row fails, and the success path keeps them.
      transcripts = relocatePortableTranscripts(project, ids);
      const read = { project, ids, projectId, transcripts };
      const rows = repository.markOnce(() => this.#restoreRows(input, read));
      if (input.manifest.schema === 'ambrel.project.v2') {
        const { knownPackages } = this.#deps;
        // True for copies as well, since they are listed for the first time. Neither a bound nor a
        // replaced project counts as new.
        const isNew = existingProjectId === undefined && replaces === undefined;
        // All three must hold: nothing damaged, no canvas newer than the manifest says, and no id
        // changed. A copy fails the last one as soon as it holds a single id, so its package is
        // adopted as incomplete.
        const isAsWritten = damage.paths.length === 0 && isAsInPackage(project, input) && keepsAll(ids);
        const isComplete = replaces !== undefined || isAsWritten;
        if (isNew) knownPackages.forget(projectId);
        knownPackages.adopt(projectId, input.manifest.package, { isComplete, isUnchanged: isNew });
      }
      return rows;
    };
    try {
      putDamagedBack = setFilesAside(projectRoot, damage.paths, keptFolder);
      restored = filesystemCheckpoint.run(() => assetFabric.writeTogether(restoreRows));
    } catch (error) {
      // Undoes what was done around the rows. Each step is optional, because the failure may have
      // come before it: if setting files aside throws, there are no transcripts yet and nothing to
      // put back.
      transcripts?.discard();
      withdraw?.();
      putDamagedBack?.();
      throw error;
    }
    // Known only once the rows are written, so these join the list late, but before `onLeftOut` is
    // told. They add no path, as the files to set aside were settled earlier.
    for (const { session_id } of transcripts?.leftBehind ?? []) {
      damage.leftOut.push(this.#transcriptOf(project.state.sessions.find(({ id }) => id === session_id)?.title));
    }
    transcripts?.keep();
    // Waits for success, so that a failed restore clears no measurements. A canvas that was added
    // for want of an open one is in this list, too.
    for (const { vevaviId } of restored.vevavies) this.#deps.measurements.clearVevavi(vevaviId);
    // The folder says all but the new ids, which it learns soon, like any change.
    for (const { vevaviId } of restored.vevavies) this.#deps.vevaviFolders.requestPersist(vevaviId);
    if (damage.vevavies.length > 0) this.#deps.onDamagedVevavies(projectId, damage.vevavies);
    if (damage.leftOut.length > 0) this.#deps.onLeftOut(projectId, damage.leftOut, keptFolder);
    const { vevaviId, sessionId } = restored.selected;
    return { projectId, vevaviId, sessionId };
  }

  #restoreRows(
    { name, folderInput, manifest, options = {} }: RestoreInput,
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
    // Asked before `forgetRecords` is called for the same project, so that the answer still
    // describes its earlier state.
    const knownFiles = replaces === undefined ? noFiles : this.#deps.repository.listKnownFiles(replaces);
    const repository =
      replaces === undefined ? this.#deps.repository : this.#deps.repository.forgetRecords(replaces, ids);
    // A replaced project gets its row again under the same id, but no second folder: the lookup
    // below has to find the one it has, or the restore fails.
    if (existingProjectId === undefined) {
      const title =
        catalogName(name) || catalogName(manifest.name) || this.#deps.workspaceCopy('workspace.untitledProject');
      repository.insert('projects', { id: projectId, name: title, created_at: timestamp, updated_at: timestamp });
      if (replaces === undefined) creation.insertProjectFolder(projectId, folderInput);
    }
    const folderId = repository.firstProjectFolderId(projectId);
    if (folderId === undefined) throw new Error('Project working-directory binding failed');

    // The repository placed after the spread takes the place of the one in the dependencies. The
    // restoring functions thus work with what `forgetRecords` returned when a project is being
    // replaced.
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
    // One object for all canvases: it gathers their cards, lends the shown items to the artifacts,
    // and is completed when artifacts and sessions are known.
    const cards = new RestoredCards(restore);
    const vevavies = project.vevavies.map((vevavi) => restorePortableVevavi(restore, vevavi, cards));
    // A project without a canvas to open would look like a failure.
    const selected = vevavies.find(({ isArchived }) => !isArchived) ?? this.#addVevavi(projectId, vevavies);
    this.#restoreNodeSessions(restore, cards);
    connectPortableSessions(restore);
    repository.bringOrdersAlong(ids.session);
    restorePortableRuns(restore);
    const artifacts = restorePortableArtifacts(restore, selected.sessionId, cards.shownItems);
    // Pairs by position: the restored canvases stand in the order of the package. An added canvas
    // is appended behind them and shifts none, so index 0 still means the first of the package.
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
    // A missing option activates, too; just an explicit `false` prevents it.
    if (options.activate !== false) activation.activateSession(selected.sessionId);
    return { selected, vevavies };
  }

  /**
   * The cards are written before the first session that belongs to a node is inserted. Without
   * such sessions this early write is skipped.
   */
  #restoreNodeSessions(restore: PortableRestore, cards: RestoredCards): void {
    const rows = restore.project.state.sessions.filter(({ scope }) => scope === 'node');
    if (rows.length > 0) cards.write();
    for (const row of rows) insertPortableSession(restore, row);
  }

  /**
   * Appends to the list of the caller on purpose: the new canvas must be among those that are
   * persisted afterwards.
   */
  #addVevavi(projectId: string, vevavies: RestoredVevavi[]): RestoredVevavi {
    const options = { activate: false };
    const vevavi = { ...this.#deps.creation.createVevaviRecords(undefined, projectId, options), isArchived: false };
    vevavies.push(vevavi);
    return vevavi;
  }

  #collectDamage(): Damage {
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
      // Notes a title and no path, so the files of a damaged canvas stay where they are. Library
      // lists and transcripts name a path and are set aside.
      onVevavi: (title) => void vevavies.push(catalogName(title)),
      onAssets: (path) => leaveOut(path, conversationCopy('notice.libraryList')),
      onTranscript: (path, title) => leaveOut(path, this.#transcriptOf(title)),
    };
  }

  /**
   * The title is a stored value of unknown type. Null and undefined become empty text, and what
   * gives no usable name is called untitled.
   */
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

/**
 * `replaces` exists in this inner type alone; `replace` sets it, and callers of `restore` are not
 * offered it.
 */
type RestoreInput = Omit<PortableProjectRestoreInput, 'options'> & {
  options?: PortableProjectRestoreInput['options'] & {
    /** The project is listed already, in an older state. */
    replaces?: string;
  };
};

interface Damage extends DamageListener {
  vevavies: string[];
  leftOut: string[];
  paths: string[];
}

/** Whether no canvas has changed since the package was written. */
function isAsInPackage({ vevavies }: PortableProject, { manifest }: RestoreInput): boolean {
  const times = new Map(manifest.canvases.map(({ id, updatedAt }) => [id, updatedAt]));
  // Times are compared as text, which needs one common form. A canvas without a time passes; one
  // with a time that the manifest does not list is compared with empty text and fails.
  return vevavies.every(({ id, manifest: { updatedAt } }) => (updatedAt ?? '') <= (times.get(id) ?? ''));
}

/** Some ids of a removed project may be taken by what is left of it. */
const keepsAll = (ids: PortableIdentities): boolean =>
  Object.values(ids).every((kind) => [...kind].every(([from, to]) => from === to));

/**
 * Shared by all restores that replace nothing, so nobody may add to these maps.
 */
const noFiles: KnownFiles = { delivered: new Map(), artifacts: new Map() };

/**
 * Looks at each path once and does not follow links. `has` is asked rather than the value, so a
 * missing file is remembered as well. A change after the first look goes unnoticed, hence a new
 * reader for each restore.
 */
function createStatusReader(): PortableRestore['statusOf'] {
  const statuses = new Map<string, Stats | undefined>();
  return (path) => {
    if (!statuses.has(path)) statuses.set(path, lstatSync(path, { throwIfNoEntry: false }));
    return statuses.get(path);
  };
}
