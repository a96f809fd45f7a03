/*
 * Reads a canvas from its repositories and turns it into the single change that replaces a page's
 * whole document. Cards and trash pass through the same projection as nodes in ordinary deltas,
 * which keeps the two forms comparable. The function only reads, and callers hand in just the
 * repository methods that it needs.
 */
import { isContentNode } from '../../shared/contracts/is-content-node.js';
import type { VevaviNode } from '../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../shared/contracts/vevavi-document.js';
import { vevaviNodeProjection } from '../modules/vevavi/application/vevavi-document-delta-commit.js';
import { projectVevaviContentEdges } from '../modules/vevavi/domain/project-vevavi-content-edges.js';
import { listedRevisions } from '../modules/vevavi/domain/told-revisions.js';
import type { VevaviDocumentRepository } from '../modules/vevavi/ports/vevavi-document-repository.js';
import type { VevaviStateReadRepository } from '../modules/vevavi/ports/vevavi-state-read-repository.js';

export type VevaviDocumentReplacement = Extract<VevaviChange, { type: 'document.replaced' }>;

/** For tests: the whole canvas as pages have it: groups first, and without the cards of agent work. */
export function vevaviDocumentReplacement(
  deps: {
    documents: Pick<VevaviDocumentRepository, 'listNodeRevisions' | 'readView' | 'readHistory'>;
    stateReads: Pick<VevaviStateReadRepository, 'getVevavi'>;
  },
  vevaviId: string,
): VevaviDocumentReplacement {
  const state = deps.stateReads.getVevavi(vevaviId, true);
  // An unknown canvas is an error, never an empty document.
  if (!state) throw new Error('Vevavi document cannot be read after History restore');
  const groups = state.nodes.filter(({ kind }) => kind === 'group');
  const content = state.nodes.filter(isContentNode);
  const trash = state.trash.filter(isContentNode);
  // Cards in the trash count too, since their files are projected with revisions as well. One call
  // fetches the revisions for all of them.
  const fileNodeIds = [...content, ...trash].filter(({ file }) => file).map(({ id }) => id);
  const revisions = deps.documents.listNodeRevisions(fileNodeIds);
  const project = (node: VevaviNode) =>
    vevaviNodeProjection(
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
  // Groups are in `nodes` but not in `nodeCount`: one group and two content cards give three nodes
  // and a count of 2. Edges are worked out from `allNodes`, not from the filtered lists.
  return {
    type: 'document.replaced',
    nodes: [...groups, ...content].map(project),
    trash: trash.map(project),
    edges: projectVevaviContentEdges(state.allNodes, state.edges),
    nodeCount: content.length,
    vevaviView: deps.documents.readView(vevaviId),
    vevaviHistory: deps.documents.readHistory(vevaviId),
  };
}
