import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { pickArtifactItem } from '../rules/node-content.js';

/** What the viewer shows: a card, or a material of the library. */
export interface ArtifactPreview {
  node?: VevaviNode;
  item?: ArtifactItem;
  details?: { label: string; value: string }[];
  /** True when the user has pressed the sign for playing: a film begins at once. */
  plays?: boolean;
  /** The versions of the card stand beside it. */
  historyOnly?: boolean;
  /** When versions were chosen in this viewer. Undo takes that back there, and nothing else that is behind it. */
  choices?: readonly string[];
  /** The card has got another version since the viewer was opened. */
  isOutdated?: boolean;
}

/**
 * The preview as its card is now. What the user looks at gives way to earlier versions, which the user or undo has chosen, and
 * never by itself to one that has come since. Nothing when the card has left the canvas: the viewer closes.
 */
export function artifactLightboxTarget(preview: ArtifactPreview, nodes: VevaviNode[]): ArtifactPreview | undefined {
  if (!preview.node) return preview;
  const node = nodes.find(({ id }) => id === preview.node?.id);
  if (!node) return undefined;
  const item = pickArtifactItem(node.data.items, preview.item?.id);
  const version = item?.id !== preview.item?.id && node.file?.currentRevisionId;
  const isOutdated = Boolean(version && preview.item && !preview.node.file?.revisions.some(({ id }) => id === version));
  return isOutdated ? { ...preview, isOutdated } : { ...preview, item, node };
}
