import { lstatSync } from 'node:fs';
import type { AssetAccessDescriptor } from '../../../shared/contracts/assets.js';
import type { Point, Rectangle } from '../../../shared/contracts/foundation.js';
import { COLLAPSED_VEVAVI_GROUP_SIZE } from '../../../shared/vevavi/vevavi-node-geometry.js';
import type { Clock } from '../../kernel/clock.js';
import { DomainError } from '../../kernel/domain-error.js';
import type { MaterialLibraryService } from '../artifact-delivery/material-library-service.js';
import type { RuntimeAssetAccessService } from '../assets/runtime-asset-access-service.js';
import type { SessionRepository } from '../conversation/session-repository.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import { besideAll, farthestCoordinate, wholeCoordinate } from '../vevavi/domain/vevavi-position.js';
import type { PlaceOfCopies } from '../vevavi/layout/places-at-hand.js';
import { boundsOf } from '../vevavi/layout/rectangles.js';
import { resolveVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import { showsTextFile } from './texts-of-files.js';
import { takeVevaviFragment, upperLeft, type VevaviFragment, type VevaviFragmentNode } from './vevavi-fragment.js';
import type { VevaviFragmentImportResult, VevaviFragmentImportService } from './vevavi-fragment-import-service.js';

export interface VevaviFragmentDependencies {
  documents: VevaviDocumentRepository;
  catalog: Pick<WorkspaceCatalogRepository, 'resolveVevaviId'>;
  sessions: Pick<SessionRepository, 'findLatestVevaviSessionId'>;
  assetAccess: Pick<RuntimeAssetAccessService, 'findArtifactAccesses'>;
  materialLibrary: Pick<MaterialLibraryService, 'resolveAccess'>;
  imports: Pick<VevaviFragmentImportService, 'importFragment'>;
  clock: Clock;
  host: Pick<VevaviHost, 'getVevaviId' | 'validateNodeIds' | 'measuredVevaviNodeSizes' | 'copy'>;
}

export interface VevaviFragmentExportInput {
  title: string;
  nodeIds: readonly string[];
}

/** The place from which the cards were copied. */
export interface VevaviFragmentImportSource {
  vevaviId: string;
  sessionId?: string;
}

export interface VevaviFragmentImport {
  /** The id of the canvas that gets the cards, or of a conversation there. */
  sessionId: string;
  /** What the list of changes shows. */
  reason: string;
  fragment: VevaviFragment;
  source: VevaviFragmentImportSource;
  /** Where the files lay when the cards were copied. Their project may be gone since. */
  knownFiles?: readonly AssetAccessDescriptor[];
  /** Where the upper left corner goes. Without it, the cards stand beside all others. */
  chooseOrigin?: (drawnCards: Rectangle[]) => PlaceOfCopies;
}

/** Takes copies of cards from a canvas, and puts such copies on one. */
export class VevaviFragmentService {
  readonly #deps: VevaviFragmentDependencies;

  constructor(deps: VevaviFragmentDependencies) {
    this.#deps = deps;
  }

  /** Groups with all that is in them. What is in the trash stays there. */
  exportFragment(
    vevaviId: string,
    { title, nodeIds }: VevaviFragmentExportInput,
  ): { fragment: VevaviFragment; origin: Point } {
    const { documents, clock, host } = this.#deps;
    const nodes = this.#selected(vevaviId, nodeIds);
    const fragment = takeVevaviFragment({
      title,
      nodes,
      edges: projectVevaviContentEdges(documents.listActiveNodeKinds(vevaviId), documents.listDocumentEdges(vevaviId)),
      revisions: documents.listNodeRevisions(nodes.map(({ id }) => id)),
      measuredSizes: host.measuredVevaviNodeSizes(vevaviId, nodes),
      createdAt: clock.now().toISOString(),
    });
    return { fragment, origin: upperLeft(nodes) };
  }

  /** All of the fragment but for cards whose files are gone, or nothing. Answers the titles of those, too. */
  async importFragment(given: VevaviFragmentImport): Promise<VevaviFragmentImportResult & { lostTitles?: string[] }> {
    const { imports, host } = this.#deps;
    const { lostTitles, sourceFiles, ...input } = this.#withFiles(given);
    const { sessionId, fragment, source } = input;
    const vevaviId = host.getVevaviId(sessionId);
    const placed = await imports.importFragment({
      sessionId,
      vevaviId,
      reason: given.reason,
      fragment,
      chooseOrigin: () => this.#pasteOrigin(vevaviId, input),
      sourceVevaviId: source.vevaviId,
      sourceFiles,
    });
    return { ...placed, ...(lostTitles.length > 0 && { lostTitles }) };
  }

  /** The files that can be had now, by the id of their item. */
  findFiles({ nodes }: VevaviFragment, sessionId: string): Map<string, AssetAccessDescriptor> {
    const questions = nodes.flatMap(({ data }) =>
      (data.items ?? []).flatMap(({ id, assetRef }) =>
        assetRef?.shape === 'file' ? [{ sessionId, itemId: id, assetRef }] : [],
      ),
    );
    const found = this.#deps.assetAccess.findArtifactAccesses(questions);
    return new Map(found.flatMap((file) => (file ? [[file.itemId, file]] : [])));
  }

  #selected(vevaviId: string, nodeIds: readonly string[]): VevaviDocumentNode[] {
    const { documents, host } = this.#deps;
    const requested = host.validateNodeIds(vevaviId, nodeIds);
    const members = documents.listActiveGroupMembers(vevaviId, requested).map(({ id }) => id);
    const nodes = documents
      .findDocumentNodes(vevaviId, [...new Set([...requested, ...members])])
      // The cards of finished work are its history, and pages do not show them.
      .filter(({ kind, trashedAt }) => kind !== 'operation' && !trashedAt);
    if (nodes.length === 0) throw new Error('Select at least one Vevavi node');
    return nodes;
  }

  /** Leaves out cards whose files are gone. Fails when nothing else was copied. */
  #withFiles(input: VevaviFragmentImport) {
    const { catalog, sessions } = this.#deps;
    const { fragment, source } = input;
    const { vevaviId, sessionId = '' } = source;
    const isThere = catalog.resolveVevaviId(sessionId) === vevaviId;
    // Any conversation of the canvas will do when the one in which it was copied has been deleted.
    const reader = isThere ? sessionId : sessions.findLatestVevaviSessionId(vevaviId);
    const sourceFiles = reader === undefined ? new Map() : this.findFiles(fragment, reader);
    this.#addLeftFiles(input, sourceFiles);
    const isLost = (node: VevaviFragmentNode) =>
      // A text was copied with its card.
      !showsTextFile(node) &&
      node.data.items?.some(({ id, assetRef }) => assetRef?.shape === 'file' && !sourceFiles.has(id));
    const lost = fragment.nodes.filter(isLost);
    const lostTitles = lost.map(({ data }) => data.title);
    if (lost.length === 0) return { ...input, sourceFiles, lostTitles };
    const lostIds = new Set(lost.map(({ sourceNodeId }) => sourceNodeId));
    const nodes = fragment.nodes.filter(({ sourceNodeId }) => !lostIds.has(sourceNodeId));
    if (nodes.every(({ kind }) => kind === 'group')) {
      const titles = lostTitles.join('", "');
      throw new DomainError('vevavi_clipboard_source_lost', `The files of "${titles}" are not there any more`);
    }
    const edges = fragment.edges.filter(
      ({ sourceNodeId, targetNodeId }) => !lostIds.has(sourceNodeId) && !lostIds.has(targetNodeId),
    );
    return { ...input, fragment: { ...fragment, nodes, edges }, sourceFiles, lostTitles };
  }

  /** The canvas may have been deleted since: then its files are in the library, or still lie where they were. */
  #addLeftFiles(
    { sessionId, fragment, knownFiles = [] }: VevaviFragmentImport,
    found: Map<string, AssetAccessDescriptor>,
  ) {
    const { sessions, materialLibrary, host } = this.#deps;
    const reader = sessions.findLatestVevaviSessionId(host.getVevaviId(sessionId));
    for (const { id: itemId, assetRef } of fragment.nodes.flatMap(({ data }) => data.items ?? [])) {
      if (assetRef?.shape !== 'file' || found.has(itemId)) continue;
      try {
        found.set(itemId, { ...materialLibrary.resolveAccess(reader!, assetRef.versionId), itemId });
      } catch {
        // No library of this project lists it.
        const known = knownFiles.find((file) => file.itemId === itemId);
        const status = known && lstatSync(known.runtimeLocator, { throwIfNoEntry: false });
        if (status?.isFile() && status.size === known!.totalBytes) found.set(itemId, known!);
      }
    }
  }

  #pasteOrigin(vevaviId: string, { fragment, chooseOrigin }: VevaviFragmentImport): PlaceOfCopies {
    const { documents } = this.#deps;
    const fragmentBounds = boundsOf(fragment.nodes.map(boundsOfCard));
    const isShown = ({ kind }: VevaviDocumentNode) => kind !== 'operation';
    const origin: PlaceOfCopies =
      chooseOrigin?.(asDrawn(fragment.nodes)) ??
      besideAll(documents.listActiveDocumentNodes(vevaviId).filter(isShown), 460);
    // As one block, so that no card is pushed onto another one at the edge of the canvas.
    const within = (start: number, length: number) =>
      wholeCoordinate(Math.max(-farthestCoordinate, Math.min(farthestCoordinate - length, start)));
    return { ...origin, x: within(origin.x, fragmentBounds.width), y: within(origin.y, fragmentBounds.height) };
  }
}

const boundsOfCard = ({ sourceNodeId: id, kind, position, size, data }: VevaviFragmentNode): Rectangle => ({
  ...position,
  ...(size ?? resolveVevaviNodeSize({ id, kind, data })),
});

/** What the user sees of the cards: a collapsed group is small and hides its members. */
function asDrawn(nodes: readonly VevaviFragmentNode[]): Rectangle[] {
  const collapsedIds = new Set(nodes.flatMap(({ sourceNodeId, data }) => (data.collapsed ? sourceNodeId : [])));
  return nodes
    .filter(({ groupSourceNodeId = '' }) => !collapsedIds.has(groupSourceNodeId))
    .map((node) => ({ ...boundsOfCard(node), ...(node.data.collapsed && COLLAPSED_VEVAVI_GROUP_SIZE) }));
}
