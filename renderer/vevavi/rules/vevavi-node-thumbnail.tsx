/*
 * Draws a card's first picture or film that has a preview address, and falls back to an icon when
 * there is none or loading it fails. The span is handed to the preview hook by its ref, and the
 * hook's result decides what is drawn inside. While a source has neither an address to show nor a
 * failure, the span stays empty.
 */
import { type ReactNode, useRef } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { smallestPictureCopy } from '../../../shared/files/picture-copy.js';
import { usePreview } from '../../app/bridge/use-preview.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { filmHandlers } from '../../app/ui/show-scene.js';

function vevaviNodeThumbnailIcon({ kind, data }: VevaviNode): IconName {
  // The card's own content kind goes before that of its first item.
  for (const shown of [data.contentKind, data.items?.[0]?.kind]) {
    if (shown === 'image' || shown === 'video' || shown === 'audio') return shown;
  }
  return kind === 'group' || kind === 'collection' ? 'collection' : 'file';
}

/** A small picture of a card, or the icon of its kind while there is none to show. */
export function VevaviNodeThumbnail({ node, className = '' }: { node: VevaviNode; className?: string }): ReactNode {
  const element = useRef<HTMLSpanElement>(null);
  const source = node.data.items?.find(({ kind, previewUrl }) => (kind === 'image' || kind === 'video') && previewUrl);
  // Called even without a source, since React needs hooks to run in the same order on each render.
  const preview = usePreview(source, element, { copy: smallestPictureCopy });
  const { src, failed, onLoad, onError } = preview;
  return (
    <span
      ref={element}
      className={`vevavi-thumbnail ${className}`}
      data-kind={source?.kind ?? node.data.contentKind ?? node.kind}
    >
      {(!source || failed) && <Icon name={vevaviNodeThumbnailIcon(node)} />}
      {src && source?.kind === 'image' && (
        <img src={src} alt={source.name} draggable={false} onLoad={onLoad} onError={onError} />
      )}
      {src && source?.kind === 'video' && (
        <>
          <video src={src} muted playsInline preload="metadata" {...filmHandlers(preview)} />
          <span className="play-mark" />
        </>
      )}
    </span>
  );
}
