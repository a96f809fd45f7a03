import type { ArtifactItem } from '../../../../shared/contracts/assets.js';
import type { VevaviNodeData, VevaviNodeDraft } from '../../../../shared/contracts/vevavi.js';
import type { VevaviDocumentHost } from '../ports/vevavi-document-host.js';

/** A card that waits for work: what it is to become stands in its draft. */
export function draftNodeData({ title, prompt, ...intent }: VevaviNodeDraft & { title?: string }): VevaviNodeData {
  const wantedPrompt = prompt?.trim();
  return {
    eyebrow: 'DRAFT NODE',
    title: title?.trim() ?? '',
    // An empty draft is one too.
    draft: { ...intent, ...(wantedPrompt && { prompt: wantedPrompt }) },
    status: 'ready',
  };
}

/** Gives the data of many cards, which have these texts in common. */
export function importedNodeData(
  host: Pick<VevaviDocumentHost, 'copy' | 'localFileDescription'>,
): (title: string, item: ArtifactItem) => VevaviNodeData {
  const [description, badge] = [host.localFileDescription(), host.copy('asset.badge.indexed')];
  return (title, item) => ({ eyebrow: 'NODE FILE', title, description, badge, items: [item] });
}

export function restoredVersionData(
  item: ArtifactItem,
  version: number,
  host: Pick<VevaviDocumentHost, 'copy' | 'restoredVersionDescription'>,
): VevaviNodeData {
  return {
    eyebrow: 'NODE FILE',
    title: `${item.name} · v${version}`,
    description: host.restoredVersionDescription(),
    badge: host.copy('asset.badge.historical'),
    items: [item],
    referenceArtifactItemId: item.id,
  };
}

export function materialNodeData(item: ArtifactItem, host: Pick<VevaviDocumentHost, 'copy'>): VevaviNodeData {
  const isVerified = item.verificationStatus === 'verified';
  return {
    eyebrow: 'NODE FILE',
    title: item.name,
    badge: host.copy(isVerified ? 'artifact.badge.verified' : 'artifact.badge.unverified'),
    items: [item],
  };
}

/** What the file of a text card holds: its text alone where that has been all of a file before. */
export function textFileContent({ title, description, contentKind }: VevaviNodeData): string {
  const heading = title && contentKind !== 'text' ? `# ${title}\n\n` : '';
  return `${heading}${description?.trim() ?? ''}\n`;
}

/** What such a file holds where it begins with a title, which may have been another one then. */
export function titledText(content: string): { title: string; text: string } | undefined {
  const [, title, text] = /^# ([^\n]+)\n\n(.*)$/s.exec(content) ?? [];
  return title === undefined || text === undefined ? undefined : { title, text: text.trimEnd() };
}
