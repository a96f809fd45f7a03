/*
 * Draws a picture or film for images and videos, and an icon for anything else. The address and
 * its load and error handlers come from `usePreview`, which must be told of the outcome through
 * them; its state then decides whether the icon is shown as well, as on a failure or before
 * another try.
 */
import type { ReactNode } from 'react';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import { largestPictureCopy } from '../../../shared/files/picture-copy.js';
import { usePreview } from '../../app/bridge/use-preview.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { filmHandlers } from '../../app/ui/show-scene.js';

const icons: Readonly<Partial<Record<MediaKind, IconName>>> = { image: 'image', video: 'video', audio: 'audio' };

/** The picture of a material, or the sign of its kind. */
export function MaterialLibraryPreview({ item }: { item: MaterialLibraryItem }): ReactNode {
  const { kind, name, versionId, previewUrl } = item;
  const { t } = useLocale();
  const isShown = kind === 'image' || kind === 'video';
  // The hook must run on each render, so other kinds pass undefined instead of skipping the call.
  const preview = usePreview(isShown ? { id: versionId, previewUrl } : undefined, undefined, {
    copy: largestPictureCopy,
  });
  // Everything but pictures and films is named a file: audio gets the label of a file, yet keeps
  // its own icon.
  const media = kind === 'image' || kind === 'video' ? kind : 'file';
  const { src, onLoad, onError } = preview;
  return (
    <span
      className="material__picture"
      role="img"
      aria-label={t('material.thumbnail', { media: t(`material.kind.${media}`), name })}
    >
      {src && kind === 'image' && (
        <img src={src} alt="" draggable={false} decoding="async" onLoad={onLoad} onError={onError} />
      )}
      {src && kind === 'video' && (
        <>
          <video src={src} draggable={false} muted playsInline preload="metadata" {...filmHandlers(preview)} />
          <span className="play-mark" />
        </>
      )}
      {(!isShown || !previewUrl || preview.failed || preview.triesAgain) && <Icon name={icons[kind] ?? 'file'} />}
    </span>
  );
}
