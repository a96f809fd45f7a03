/*
 * Shows an item in the viewer for its kind, or says in words what there is when no viewer can show
 * it. `usePreview` watches the item and the pane and supplies the source, the load handlers and
 * the state of loading. From these the pane picks a viewer; a kind without one, a missing source,
 * a failure or a renewed try leads to the words instead. There the text of the file comes first,
 * then the description of a card without an item, then a name with the reason.
 */
import { type ReactNode, useRef } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { hasPictureCopy, largestPictureCopy, pictureCopyAddress } from '../../../shared/files/picture-copy.js';
import { resourceAddress } from '../../app/bridge/resource-address.js';
import { isTooLargeToShow, type Preview, usePreview } from '../../app/bridge/use-preview.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import type { ArtifactPreview } from '../context/artifact-preview.js';
import { isWithoutFile } from '../rules/node-content.js';
import { AudioViewer } from './audio-viewer.js';
import { ImageViewer } from './image-viewer.js';
import { VideoViewer } from './video-viewer.js';

/** What a card or a material holds, as large as there is room. */
export function ArtifactContentPane({
  item,
  node,
  plays,
}: Pick<ArtifactPreview, 'item' | 'plays'> & { node?: VevaviNode }): ReactNode {
  const { t } = useLocale();
  const pane = useRef<HTMLElement>(null);
  // The section behind `pane` is rendered in every state, so the hook keeps its element while the
  // content changes.
  const preview = usePreview(item, pane);
  // An item without an address gets no viewer and goes straight to the words.
  const canShow = item?.previewUrl !== undefined && !preview.failed;
  const viewer = canShow ? itemViewer(item, preview, plays) : undefined;
  // During further tries the note already says that the file is unreadable. The viewer comes back
  // once `triesAgain` is no longer set and nothing has failed.
  const isUnreadable = preview.failed || preview.triesAgain === true;
  return (
    <section
      ref={pane}
      className="viewer__content artifact-preview-stage"
      data-kind={viewer && item?.kind}
      aria-label={t('artifact.contentPane')}
    >
      {/* The tries take many seconds, in which the viewer would be black. */}
      {viewer && !preview.triesAgain ? viewer : <ItemInWords item={item} node={node} isUnreadable={isUnreadable} />}
    </section>
  );
}

/** The viewer for the kind of the item. Some kinds only have a file. */
function itemViewer(item: ArtifactItem, { src, onLoad, onError }: Preview, plays?: boolean): ReactNode | undefined {
  // Unknown measures become 0 and are passed on as such.
  const { id, name, width = 0, height = 0 } = item;
  const media = { source: src, name, onLoad, onError };
  switch (item.kind) {
    case 'image':
      // The key makes React build a new viewer for another item, so no state is carried over from
      // the one before.
      return <ImageViewer key={id} {...media} width={width} height={height} copy={copyOf(item)} />;
    case 'video':
      return <VideoViewer key={id} {...media} width={width} height={height} plays={plays} />;
    case 'audio':
      return <AudioViewer key={id} {...media} />;
    // Without a source this gives `null`, which the pane treats like a missing viewer: it shows
    // the words.
    case 'html':
      // The agent or a stranger wrote the page: it gets no scripts, forms, pop-ups, nor our own origin.
      return src ? <iframe key={id} sandbox="" src={src} title={name} onLoad={onLoad} /> : null;
    default:
      return undefined;
  }
}

/**
 * The address of the largest reduced copy, or undefined when `hasPictureCopy` denies one for these
 * measures.
 */
function copyOf(item: ArtifactItem): string | undefined {
  const { width = 0, height = 0 } = item;
  const address = hasPictureCopy({ width, height }, largestPictureCopy) && pictureCopyAddress(item, largestPictureCopy);
  return address ? resourceAddress(address) : undefined;
}

function ItemInWords({
  item,
  node,
  isUnreadable,
}: {
  item?: ArtifactItem;
  node?: VevaviNode;
  isUnreadable: boolean;
}): ReactNode {
  const { t } = useLocale();
  // Of files with text the host sends the beginning.
  if (item?.previewText) return <pre className="viewer__text is-code">{item.previewText}</pre>;
  // Only for a card without an item. With one, the description is left out and the name of the
  // file stands there.
  if (!item && node?.data.description) return <pre className="viewer__text">{node.data.description}</pre>;
  return (
    <div className="viewer__nothing">
      <Icon name="file" />
      <p>{node?.file?.vevaviRelativePath ?? item?.name ?? t('artifact.noContent')}</p>
      {item && isWithoutFile(item) && <p className="note">{t('node.withoutFile')}</p>}
      {item && isUnreadable && (
        <p className="note">{t(isTooLargeToShow(item) ? 'artifact.pictureTooLarge' : 'artifact.unreadable')}</p>
      )}
    </div>
  );
}
