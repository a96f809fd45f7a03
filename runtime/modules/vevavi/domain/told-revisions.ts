import type { NodeRevision, VevaviNode } from '../../../../shared/contracts/vevavi.js';

/** Other programs can rewrite a file many times a minute, and of most of these states nothing is left to go back to. */
const mostWithoutContent = 20;
const mostInChange = 10;

/** The revisions of a card as readers get them: all that still have content, and the latest of the others. */
export function listedRevisions(revisions: readonly NodeRevision[], currentRevisionId?: string): NodeRevision[] {
  let withoutContent = 0;
  return revisions.filter(({ id, availability }) => {
    if (availability !== 'metadata_only') return true;
    withoutContent += 1;
    return withoutContent <= mostWithoutContent || id === currentRevisionId;
  });
}

/** The node for a delta: pages have the earlier revisions of a card already, and each save of a text adds one. */
export function withLatestRevisions(node: VevaviNode): VevaviNode {
  const { file } = node;
  if (!file || file.revisions.length <= mostInChange) return node;
  const revisions = file.revisions.filter(({ id }, at) => at < mostInChange || id === file.currentRevisionId);
  return { ...node, file: { ...file, revisions, omitsEarlierRevisions: true } };
}
