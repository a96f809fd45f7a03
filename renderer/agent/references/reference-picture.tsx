/*
 * Draws the small sign of a card within a line of text: its picture or film if it has one,
 * otherwise an icon for its kind. The reference supplies kind, address and item id. usePreview
 * turns these into a source and a loading state, and the markup chooses from that state between
 * icon, img and video.
 */
import { type ReactNode, useRef } from 'react';
import { smallestPictureCopy } from '../../../shared/files/picture-copy.js';
import { usePreview } from '../../app/bridge/use-preview.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { filmHandlers } from '../../app/ui/show-scene.js';
import type { ComposerReference } from './composer-reference.js';

/**
 * Typed over every preview kind, so a new kind does not compile until it has an icon here.
 */
const kindIcons: Readonly<Record<NonNullable<ComposerReference['previewKind']>, IconName>> = {
  image: 'image',
  video: 'video',
  audio: 'audio',
  html: 'file',
  file: 'file',
};

/** What a card looks like, small enough for a line of text. The title beside it says the rest. */
export function ReferencePicture({
  reference: { token, previewUrl, previewKind = 'file', previewItemId = token },
}: {
  reference: Pick<ComposerReference, 'token' | 'previewUrl' | 'previewKind' | 'previewItemId'>;
}): ReactNode {
  // Handed to usePreview, so it sits on the span, which is rendered whether or not a picture is.
  const element = useRef<HTMLSpanElement>(null);
  const isPicture = previewKind === 'image' || previewKind === 'video';
  // Other kinds pass undefined and so ask for no preview.
  const preview = usePreview(isPicture ? { id: previewItemId, previewUrl } : undefined, element, {
    copy: smallestPictureCopy,
  });
  const { src, failed, triesAgain, onLoad, onError } = preview;
  return (
    <span ref={element} className="chip__kind">
      {(!isPicture || !previewUrl || failed || triesAgain) && (
        <Icon name={kindIcons[previewKind]} className="icon--small" />
      )}
      {src && previewKind === 'image' && <img src={src} alt="" draggable={false} onLoad={onLoad} onError={onError} />}
      {src && previewKind === 'video' && (
        <video src={src} muted playsInline preload="metadata" {...filmHandlers(preview)} />
      )}
    </span>
  );
}
