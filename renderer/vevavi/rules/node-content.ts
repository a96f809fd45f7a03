import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { NodeRevision, VevaviNode, VevaviNodeDraft } from '../../../shared/contracts/vevavi.js';

/** What a card that is still to be filled asks for; none for every other card. */
export function nodeDraft(node: Pick<VevaviNode, 'data'>): VevaviNodeDraft | undefined {
  const { draft } = node.data;
  return typeof draft === 'object' && draft !== null ? draft : undefined;
}

/** Whether a double click shows the card's content. Drafts show their settings at the card instead, but for texts. */
export function nodeOpenMode(node: VevaviNode): 'none' | 'preview' {
  if (node.kind === 'group') return 'none';
  const draft = nodeDraft(node);
  const isText = node.data.contentKind === 'text' || draft?.requestedKind === 'text';
  return node.kind === 'operation' || !draft || isText ? 'preview' : 'none';
}

export function pickArtifactItem(items: ArtifactItem[] | undefined, itemId?: string): ArtifactItem | undefined {
  return items?.find(({ id }) => id === itemId) ?? items?.[0];
}

/** The picture that image tools, camera and mask work on. */
export function transformableImageItem(node: VevaviNode): ArtifactItem | undefined {
  return node.data.items?.find(({ kind, assetRef }) => kind === 'image' && assetRef?.shape === 'file');
}

export function imageItemOfVersion(node: VevaviNode, versionId: string): ArtifactItem | undefined {
  return node.data.items?.find(({ kind, assetRef }) => kind === 'image' && assetRef?.versionId === versionId);
}

export function currentRevision({ file }: VevaviNode): NodeRevision | undefined {
  return file?.revisions.find(({ id }) => id === file.currentRevisionId);
}

export function nodeContentKind(node: VevaviNode): string | undefined {
  return node.data.contentKind ?? currentRevision(node)?.contentKind;
}
