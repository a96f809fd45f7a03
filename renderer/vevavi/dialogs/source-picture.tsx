import { type CSSProperties, type ReactNode, useRef } from 'react';
import { usePreview } from '../../app/bridge/use-preview.js';
import { Icon } from '../../app/ui/icon.js';
import type { CameraAngleRequest } from '../context/dialog-requests.js';

/** The picture that a dialog is about. What lies over it has exactly its place. */
export function SourcePicture({
  request: { sourceNodeId, title, previewUrl },
  style,
  children,
}: {
  request: CameraAngleRequest;
  style?: CSSProperties;
  children?: ReactNode;
}): ReactNode {
  const element = useRef<HTMLDivElement>(null);
  const { src, failed, onLoad, onError } = usePreview({ id: sourceNodeId, previewUrl }, element);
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
