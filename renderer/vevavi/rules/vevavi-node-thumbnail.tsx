import { type ReactNode, type SyntheticEvent, useRef } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { smallestPictureCopy } from '../../../shared/files/picture-copy.js';
import { usePreview } from '../../app/bridge/use-preview.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { showScene } from '../../app/ui/show-scene.js';

export function vevaviNodeThumbnailSource(
  node: VevaviNode,
): { kind: 'image' | 'video'; name: string; item: { id: string; previewUrl?: string } } | undefined {
  const { items = [], previewUrl, contentKind, title } = node.data;
  for (const item of items) {
    const { kind, name } = item;
    if ((kind === 'image' || kind === 'video') && item.previewUrl) return { kind, name, item };
  }
  if (!previewUrl) return undefined;
  return { kind: contentKind === 'video' ? 'video' : 'image', name: title, item: { id: node.id, previewUrl } };
}

function vevaviNodeThumbnailIcon({ kind, data }: VevaviNode): IconName {
  for (const shown of [data.contentKind, data.items?.[0]?.kind]) {
    if (shown === 'image' || shown === 'video' || shown === 'audio') return shown;
  }
  return kind === 'group' || kind === 'collection' ? 'collection' : 'file';
}

/** A small picture of a card, or the icon of its kind while there is none to show. */
export function VevaviNodeThumbnail({ node, className = '' }: { node: VevaviNode; className?: string }): ReactNode {
  const element = useRef<HTMLSpanElement>(null);
  const source = vevaviNodeThumbnailSource(node);
  const { src, failed, onLoad, onError } = usePreview(source?.item, element, {
    copy: smallestPictureCopy,
  });
  const onMetadata = ({ currentTarget }: SyntheticEvent<HTMLVideoElement>) => {
    onLoad();
    showScene(currentTarget);
  };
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
          <video src={src} muted playsInline preload="metadata" onLoadedMetadata={onMetadata} onError={onError} />
          <span className="play-mark" />
        </>
      )}
    </span>
  );
}
