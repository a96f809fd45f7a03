import type { ImageGenerationBrief } from '../../../shared/contracts/vevavi.js';

// What opens each dialog of the canvas, and what it hands back.

export interface CameraAngleRequest {
  sourceNodeId: string;
  title: string;
  previewUrl: string;
}

export interface VevaviMaskRequest extends CameraAngleRequest {
  /** The version of the picture on which the mask is painted. */
  versionId: string;
  width: number;
  height: number;
}

export interface ReferenceGeneration {
  sourceNodeIds: string[];
  initialPrompt?: string;
}

export type ReferenceGenerationRequest = Required<Omit<ImageGenerationBrief, 'kind'>> & { prompt: string };

export interface MaskEdit {
  prompt: string;
  maskDataUrl: string;
}
