import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { NodeRevision, VevaviNode, VevaviNodeDraft } from '../../../shared/contracts/vevavi.js';

/** What a card that is still to be filled asks for; none for every other card. */
export function nodeDraft(node: Pick<VevaviNode, 'data'>): VevaviNodeDraft | undefined {
  const { draft } = node.data;
  return typeof draft === 'object' && draft !== null ? draft : undefined;
}

/** What a text card says, or is to become. */
export const textOfCard = (node: Pick<VevaviNode, 'data'>): string =>
  node.data.description ?? nodeDraft(node)?.prompt ?? '';

/** Whether a double click shows the card's content. Drafts show their settings at the card instead, but for texts. */
export function nodeOpenMode(node: VevaviNode): 'none' | 'preview' {
  if (node.kind === 'group') return 'none';
  const draft = nodeDraft(node);
  const isText = node.data.contentKind === 'text' || draft?.requestedKind === 'text';
  return !draft || isText ? 'preview' : 'none';
}

export function pickArtifactItem(items: ArtifactItem[] | undefined, itemId?: string): ArtifactItem | undefined {
  return items?.find(({ id }) => id === itemId) ?? items?.[0];
}

/** The picture that image tools, camera and mask work on. With half a picture they would fail, or cost points for nothing. */
export function transformableImageItem(node: Pick<VevaviNode, 'data'>): ArtifactItem | undefined {
  return node.data.items?.find(
    ({ kind, assetRef, isDamaged }) => kind === 'image' && assetRef?.shape === 'file' && !isDamaged,
  );
}

export function imageItemOfVersion(node: VevaviNode, versionId: string): ArtifactItem | undefined {
  return node.data.items?.find(({ kind, assetRef }) => kind === 'image' && assetRef?.versionId === versionId);
}

/**
 * The picture that a tool was called for, among the cards that lead to its draft. Where it is no longer shown, because its
 * card has a later version or the project was opened elsewhere, it is what is shown instead: a tool that costs nothing goes on
 * with that, one that is paid for has to be opened anew.
 */
export function pictureForTool(
  sources: readonly VevaviNode[],
  versionId: string,
): { sourceNode: VevaviNode; sourceItem: ArtifactItem } | undefined {
  for (const find of [(node: VevaviNode) => imageItemOfVersion(node, versionId), transformableImageItem]) {
    for (const sourceNode of sources) {
      const sourceItem = find(sourceNode);
      if (sourceItem) return { sourceNode, sourceItem };
    }
  }
  return undefined;
}

/** An exported canvas comes without its files, and others may have been deleted since. */
export const isWithoutFile = ({ previewUrl, exportToken }: ArtifactItem): boolean => !previewUrl && !exportToken;

export function currentRevision({ file }: VevaviNode): NodeRevision | undefined {
  return file?.revisions.find(({ id }) => id === file.currentRevisionId);
}

/** Whether something has come into the card since then, also if undo has taken it back. */
export function wasFilledSince({ file }: VevaviNode, since: string): boolean {
  return file?.revisions.some(({ createdAt }) => createdAt >= since) ?? false;
}

export function nodeContentKind(node: VevaviNode): string | undefined {
  return node.data.contentKind ?? currentRevision(node)?.contentKind;
}
