import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { ActiveVevavi, VevaviNodeData, VevaviNodeKind } from '../../shared/contracts/vevavi.js';
import type { VevaviChange, VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import { type PersistedWorkspaceCopyKey, persistedWorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import { applyVevaviDocumentDelta } from '../../shared/replica/vevavi-document-delta.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { insertRow } from '../infrastructure/sqlite/insert-row.js';
import { SQLiteDomainEventOutboxRepository } from '../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { SQLiteUnitOfWork } from '../infrastructure/sqlite/sqlite-unit-of-work.js';
import { TransactionalDomainEventService } from '../kernel/transactional-domain-event-service.js';
import { addSession } from '../modules/asset-fabric/asset-fabric-fixture.js';
import { vevaviNodeUpsertChange } from '../modules/vevavi/application/vevavi-document-delta-commit.js';
import { VevaviDocumentIdentityService } from '../modules/vevavi/application/vevavi-document-identity-service.js';
import { VevaviHistoryStacks } from '../modules/vevavi/application/vevavi-history-stacks.js';
import { createVevaviMutationCoordinator } from '../modules/vevavi/application/vevavi-mutation-coordinator.js';
import { VevaviRevisionService } from '../modules/vevavi/application/vevavi-revision-service.js';
import { VevaviStepEffects } from '../modules/vevavi/application/vevavi-step-effects.js';
import type { VevaviHost } from '../modules/vevavi/ports/vevavi-host.js';
import { SQLiteNodeRevisionRepository } from '../modules/vevavi/sqlite/sqlite-node-revision-repository.js';
import { SQLiteVevaviDocumentRepository } from '../modules/vevavi/sqlite/sqlite-vevavi-document-repository.js';
import { SQLiteVevaviHistoryReadRepository } from '../modules/vevavi/sqlite/sqlite-vevavi-history-read-repository.js';
import { SQLiteVevaviHistoryRepository } from '../modules/vevavi/sqlite/sqlite-vevavi-history-repository.js';
import { SQLiteVevaviStateReadRepository } from '../modules/vevavi/sqlite/sqlite-vevavi-state-read-repository.js';
import type { VevaviWorkspace } from '../modules/workspace/project-workspace.js';
import { SQLiteWorkspaceCatalogRepository } from '../modules/workspace/sqlite-workspace-catalog-repository.js';
import { ensureProjectWorkspace } from '../project-folder/project-folders.js';
import { vevaviDocumentReplacement } from './vevavi-document-replacement.js';
import { createWorkspaceDatabase } from './workspace-database.js';

/** What a card of a test is made of; the rest is filled in. */
export interface FixtureNode {
  id: string;
  kind?: VevaviNodeKind;
  x?: number;
  y?: number;
  groupId?: string;
  data?: Partial<VevaviNodeData>;
  /** Given: the card has a file `<id>.md` with this content. */
  text?: string;
}

/** The members of a canvas that deltas keep up to date in pages. */
export type VevaviContent = Pick<
  ActiveVevavi,
  'documentRevision' | 'nodeCount' | 'nodes' | 'trash' | 'edges' | 'vevaviView' | 'vevaviHistory'
>;

/**
 * A project with a folder, a canvas and a conversation, on a real database and disk. It holds what canvas services are
 * built with, under the names that they ask for: `new VevaviRelationService(openVevavi())`. Replace a member of `host`
 * with `vi.spyOn`, or add those of later rooms: `{ ...canvas, host: { ...canvas.host, resizeGroupsToMembers } }`.
 */
export function openVevavi({ hasFolder = true } = {}) {
  const { connection: database, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const sessionId = 'project/1';
  const vevaviId = 'project/canvas';
  addSession(database, sessionId);
  const workspace = hasFolder ? bindFolder(database, vevaviId, join(folder, 'Project')) : undefined;

  const documents = new SQLiteVevaviDocumentRepository(database);
  const stateReads = new SQLiteVevaviStateReadRepository(database);
  const unitOfWork = new SQLiteUnitOfWork(database);
  const clock = steppingClock();
  const catalog = new SQLiteWorkspaceCatalogRepository(database);
  const identity = new VevaviDocumentIdentityService({ catalog, documents, createId: randomUUID });
  const deltas: VevaviDocumentDelta[] = [];

  const host = {
    getVevaviId: (id) => identity.resolveVevaviId(id),
    validateNodeIds: (id, nodeIds) => identity.validateNodeIds(id, nodeIds),
    expandGroupNodeIds: (id, nodeIds) => identity.expandGroupNodeIds(id, nodeIds),
    resolveSemanticSourceNodeIds: (id, nodeIds) => identity.resolveSemanticSourceNodeIds(id, nodeIds),
    insertNode: (node) => identity.insertNode(node),
    insertEdge: (id, source, target) => identity.insertEdge(id, source, target),
    vevaviWorkspace: () => workspace,
    publishVevaviDocumentDelta: (delta) => void deltas.push(delta),
    copy: (key, values) => persistedWorkspaceCopy('en-US', key as PersistedWorkspaceCopyKey, values),
    // Belong to later rooms.
    persistVevaviWorkspace: (_vevaviId: string) => {},
    findNodeText: (_vevaviId, _nodeId, revisionId) => {
      const copy = workspace && textCopy(workspace, revisionId);
      return copy && existsSync(copy) ? copy : undefined;
    },
    rebuildNodeText: () => {},
    showNodeRevision() {
      throw new Error('There is no earlier content');
    },
    keepNodeContent: () => {},
    followArtifactFiles: () => {},
    commitVevaviFileJournal: ({ entries }) => {
      for (const { backup } of entries) if (backup) rmSync(backup);
    },
    rollbackVevaviFileJournal: ({ entries }) => {
      for (const { target, backup } of entries.toReversed()) {
        rmSync(target, { force: true });
        if (backup) renameSync(backup, target);
      }
    },
    reconcileRestoredVevaviOperations: (_vevaviId: string) => {},
  } satisfies Partial<VevaviHost>;

  const history = new SQLiteVevaviHistoryRepository(database);
  const nodeRevisions = new SQLiteNodeRevisionRepository(database);
  const now = () => clock.now().toISOString();
  const stepEffects = new VevaviStepEffects({ history, nodeRevisions, now, host });
  const services = {
    documents,
    stateReads,
    history,
    historyReads: new SQLiteVevaviHistoryReadRepository(database),
    stepEffects,
    historyStacks: new VevaviHistoryStacks({ history, stepEffects, clock, createId: randomUUID }),
    nodeRevisions,
    unitOfWork,
    domainEvents: new TransactionalDomainEventService({
      unitOfWork,
      outbox: new SQLiteDomainEventOutboxRepository(database),
    }),
    catalog,
    clock,
    now,
    createId: randomUUID as () => string,
    createEventId: randomUUID as () => string,
    identity,
    host,
  };
  const mutateVevavi = createVevaviMutationCoordinator(services);
  const revisions = new VevaviRevisionService({ ...services, mutateVevavi });

  /** One committed change: `write` writes rows and answers what pages are to hear. */
  function change(write: () => VevaviChange[], { reason = 'Change' }: { reason?: string | undefined } = {}): void {
    mutateVevavi({ vevaviId, plan: (document) => document.revise(), reason, write });
  }

  /** Cards that are there from the start: no undo entry. */
  function addNodes(...nodes: FixtureNode[]): void {
    mutateVevavi({
      vevaviId,
      plan: (document) => document.revise(),
      write: () => nodes.map((node) => vevaviNodeUpsertChange(insertNode(node))),
    });
  }

  function insertNode({ id, kind = 'artifact', x = 0, y = 0, groupId, data, text }: FixtureNode) {
    documents.insertNode({ id, vevaviId, kind, x, y, data: { title: id, ...data } });
    if (groupId) documents.setNodeGroup(vevaviId, id, groupId);
    if (text !== undefined) bindFile(id, `${id}.md`, text);
    return documents.findNodeRecord(vevaviId, id)!;
  }

  function bindFile(nodeId: string, filePath: string, text: string): void {
    const revisionId = randomUUID();
    const path = join(workspace!.vevaviRoot, filePath);
    writeFileSync(path, text);
    documents.updateNodeFileBinding({ vevaviId, nodeId, filePath, fileMtimeMs: statSync(path).mtimeMs });
    const copy = textCopy(workspace!, revisionId);
    mkdirSync(dirname(copy), { recursive: true });
    writeFileSync(copy, text);
    services.nodeRevisions.record(vevaviId, nodeId, {
      id: revisionId,
      origin: 'user',
      availability: 'workspace',
      contentKind: 'text',
      locator: filePath,
    });
  }

  /** What a read of the tables gives. */
  function stored(): VevaviContent {
    const { type, ...content } = vevaviDocumentReplacement(services, vevaviId);
    return comparable({ documentRevision: documents.getDocumentRevision(vevaviId), ...content });
  }

  const opened = { ...stateReads.getVevavi(vevaviId)!.summary, ...stored() } satisfies ActiveVevavi;

  return {
    ...services,
    mutateVevavi,
    database,
    folder,
    projectId: 'project',
    vevaviId,
    sessionId,
    workspace,
    revisions,
    /** Published so far. */
    deltas,
    change,
    addNodes,
    insertNode,
    bindFile,
    stored,
    /** What a page shows that was open all along and has heard of every delta. */
    shown: (): VevaviContent =>
      comparable(deltas.reduce((page, delta) => applyVevaviDocumentDelta(page, delta)!, opened)),
    /** The content of a card's file, found where its row says. */
    textOf: (nodeId: string) =>
      readFileSync(join(workspace!.vevaviRoot, documents.findNodeFileState(vevaviId, nodeId)!.filePath!), 'utf8'),
  };
}

function bindFolder(database: SQLiteConnection, vevaviId: string, projectRoot: string): VevaviWorkspace {
  const directory = 'Vevavies/Canvas';
  ensureProjectWorkspace(projectRoot);
  mkdirSync(join(projectRoot, directory));
  const projectId = 'project';
  const noon = '2030-01-01T12:00:00.000Z';
  insertRow(database, 'project_folder_bindings', {
    id: 'folder',
    project_id: projectId,
    canonical_path: projectRoot,
    display_name: 'Project',
    created_at: noon,
    verified_at: noon,
  });
  database.prepare('UPDATE canvases SET directory_path = ? WHERE id = ?').run(directory, vevaviId);
  return {
    vevaviId,
    projectId,
    projectName: projectId,
    projectRoot,
    vevaviTitle: vevaviId,
    directory,
    vevaviRoot: join(projectRoot, directory),
  };
}

/** Where the text of a card's file stays when the file gets another one. */
function textCopy({ projectRoot }: VevaviWorkspace, revisionId: string): string {
  return join(projectRoot, '.ambrel/revisions', revisionId);
}

/** One second later at each look. Set `time` to move it. */
function steppingClock() {
  return {
    time: Date.UTC(2030, 0, 1),
    now() {
      this.time += 1_000;
      return new Date(this.time);
    },
  };
}

/**
 * All but cards by id: pages add what is new at the end, while a read lists groups first and the trash by time. Groups
 * without a size: pages draw them by the frame in their data, so nobody tells them of the other.
 */
function comparable({ documentRevision, nodeCount, nodes, trash, edges, ...rest }: VevaviContent): VevaviContent {
  const { vevaviView, vevaviHistory } = rest;
  const byId = (left: { id: string }, right: { id: string }) => (left.id < right.id ? -1 : 1);
  const groups = nodes.filter(({ kind }) => kind === 'group').map((node) => ({ ...node, size: undefined }));
  return {
    documentRevision,
    nodeCount,
    nodes: [...groups.toSorted(byId), ...nodes.filter(({ kind }) => kind !== 'group')],
    trash: trash.toSorted(byId),
    // The order counts among those of one card.
    edges: edges.toSorted((left, right) => left.target.localeCompare(right.target)),
    vevaviView,
    vevaviHistory,
  };
}
