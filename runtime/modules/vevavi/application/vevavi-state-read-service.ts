import type { ArtifactItem, ProjectFileLocation } from '../../../../shared/contracts/assets.js';
import type { ActiveVevavi, VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { projectVevaviContentEdges } from '../domain/project-vevavi-content-edges.js';
import { listedRevisions } from '../domain/told-revisions.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviFileChanges, VevaviProjectFiles } from '../ports/vevavi-neighbours.js';
import type { VevaviStateReadRepository } from '../ports/vevavi-state-read-repository.js';
import { listedHistory } from './listed-history.js';

export interface VevaviStateReadServiceDependencies {
  stateReads: VevaviStateReadRepository;
  documents: Pick<
    VevaviDocumentRepository,
    'vevaviExists' | 'findDocumentNodes' | 'listNodeRevisions' | 'readView' | 'readHistory'
  >;
  files: VevaviFileChanges;
  projectFiles: VevaviProjectFiles;
}

/** The whole canvas as it is now, for the readers inside the runtime: it still names places on this machine. */
export class VevaviStateReadService {
  readonly #deps: VevaviStateReadServiceDependencies;

  constructor(deps: VevaviStateReadServiceDependencies) {
    this.#deps = deps;
  }

  /** Takes over first what was changed in the canvas folder from outside, so reading may write. */
  getVevavi(
    vevaviId: string,
    options: {
      /** Decides which project's files are named with the items; otherwise the latest conversation does. */
      accessSessionId?: string;
      /** Adds groups and the cards of agent work, with the relations as they are stored. */
      includeStructureNodes?: boolean;
      /** Set for pages, which never learn where a file lies. */
      omitProjectFiles?: boolean;
    } = {},
  ): ActiveVevavi {
    const { stateReads, documents, files } = this.#deps;
    const { includeStructureNodes = false, omitProjectFiles = false } = options;
    if (!documents.vevaviExists(vevaviId)) throw new Error('Vevavi does not exist');
    files.scan(vevaviId);
    const state = stateReads.getVevavi(vevaviId, includeStructureNodes)!;
    const { summary, documentRevision, latestSessionId, allNodes, edges } = state;
    const nodes = this.#withRevisions(state.nodes);
    const accessSessionId = options.accessSessionId || latestSessionId;
    return {
      ...summary,
      documentRevision,
      nodes: accessSessionId && !omitProjectFiles ? this.#withProjectFiles(accessSessionId, nodes) : nodes,
      trash: this.#withRevisions(state.trash),
      edges: includeStructureNodes ? edges : projectVevaviContentEdges(allNodes, edges),
      vevaviView: documents.readView(vevaviId),
      vevaviHistory: listedHistory(documents, vevaviId),
    };
  }

  activeAgentNodeIds(vevaviId: string): string[] {
    return this.#deps.stateReads.activeAgentNodeIds(vevaviId);
  }

  /** Keeps the ids that a conversation can refer to: not those of cards of agent work, but those in the trash. */
  filterActiveNodeIds(vevaviId: string, nodeIds: readonly string[]): string[] {
    return this.#deps.documents
      .findDocumentNodes(vevaviId, nodeIds)
      .filter(({ kind }) => kind !== 'operation')
      .map(({ id }) => id);
  }

  #withRevisions(nodes: readonly VevaviNode[]): VevaviNode[] {
    const withFile = nodes.filter(({ file }) => file).map(({ id }) => id);
    const revisions = this.#deps.documents.listNodeRevisions(withFile);
    return nodes.map((node) =>
      node.file
        ? {
            ...node,
            file: {
              ...node.file,
              revisions: listedRevisions(revisions.get(node.id) ?? [], node.file.currentRevisionId),
            },
          }
        : node,
    );
  }

  /** Adds to each item where its file lies in the project folder, if it does. */
  #withProjectFiles(sessionId: string, nodes: readonly VevaviNode[]): VevaviNode[] {
    const versionIds = nodes.flatMap(({ data }) => (data.items ?? []).flatMap((item) => fileVersionId(item) ?? []));
    const locations = this.#deps.projectFiles.projectFilesForVersions(sessionId, versionIds);
    return nodes.map((node) => {
      const { items } = node.data;
      return items ? { ...node, data: { ...node.data, items: items.map((item) => located(item, locations)) } } : node;
    });
  }
}

/** Undefined for what is no single file, such as a collection. */
function fileVersionId({ assetRef }: ArtifactItem): string | undefined {
  return assetRef?.shape === 'file' ? assetRef.versionId : undefined;
}

/** A location that was stored with the item may be out of date. */
function located(item: ArtifactItem, locations: ReadonlyMap<string, ProjectFileLocation>): ArtifactItem {
  const versionId = fileVersionId(item);
  if (versionId === undefined) return item;
  const { projectFile: _stored, ...rest } = item;
  const projectFile = locations.get(versionId);
  return { ...rest, ...(projectFile && { projectFile }) };
}
