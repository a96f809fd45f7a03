import type { ReactNode } from 'react';
import type {
  ExpandImageBarInput,
  ImageTransformBarInput,
  RemoveBackgroundBarInput,
  TextGenerationBarInput,
} from '../../context/node-bar-inputs.js';

// These hold the places of the bars under a card until each is built in its own room.

/** `node-tools/vevavi-text-generation-bar.tsx` */
export function VevaviTextGenerationBar(_props: TextGenerationBarInput): ReactNode {
  return null;
}

/** `node-tools/vevavi-image-transform-bar.tsx` */
export function VevaviImageTransformBar(_props: ImageTransformBarInput): ReactNode {
  return null;
}

/** `node-tools/vevavi-remove-background-bar.tsx` */
export function VevaviRemoveBackgroundBar(_props: RemoveBackgroundBarInput): ReactNode {
  return null;
}

/** `node-tools/vevavi-expand-image-bar.tsx` */
export function VevaviExpandImageBar(_props: ExpandImageBarInput): ReactNode {
  return null;
}
