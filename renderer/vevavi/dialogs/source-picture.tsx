import { type CSSProperties, type ReactNode, useRef } from 'react';
import type { PictureCopySide } from '../../../shared/files/picture-copy.js';
import { usePreview } from '../../app/bridge/use-preview.js';
import { Icon } from '../../app/ui/icon.js';
import type { CameraAngleRequest } from '../context/dialog-requests.js';

/** The picture that a dialog is about. What lies over it has exactly its place. */
export function SourcePicture({
  request: { sourceNodeId, title, previewUrl },
  copy,
  style,
  children,
}: {
  request: CameraAngleRequest;
  /** The one that is large enough here. */
  copy?: PictureCopySide;
  style?: CSSProperties;
  children?: ReactNode;
}): ReactNode {
  const element = useRef<HTMLDivElement>(null);
  const { src, failed, onLoad, onError } = usePreview({ id: sourceNodeId, previewUrl }, element, { copy });
  return (
    <div ref={element} className="source-picture" style={style}>
      {failed ? (
        <Icon name="image" />
      ) : (
        <img src={src} alt={title} draggable={false} onLoad={onLoad} onError={onError} />
      )}
      {children}
    </div>
  );
}
