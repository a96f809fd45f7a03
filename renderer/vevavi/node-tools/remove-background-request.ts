/*
 * Turns the settings of background removal into a request, or into the first problem that prevents
 * one. Masks are picked in two steps: `fittingMasks` narrows the candidates to those of the
 * picture's size, and `removeBackgroundRequest` then takes the version from the chosen node.
 */
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { RemoveBackgroundRequest } from '../context/node-bar-inputs.js';
import { type Problem, pixels } from './image-transform-requests.js';

/**
 * Colour and preset are kept side by side, so switching `background` loses neither; `presetId`
 * stays text until the request is built.
 */
export interface RemoveBackgroundSettings {
  maskType: RemoveBackgroundRequest['maskType'];
  background: 'hex' | 'preset';
  color: string;
  presetId: string;
  batch: number;
}

export const initialRemoveBackgroundSettings: RemoveBackgroundSettings = {
  maskType: 'autoSubjectSegment',
  background: 'hex',
  color: '#ffffff',
  presetId: '3',
  batch: 1,
};

export const isColor = (text: string) => /^#[\da-f]{6}$/i.test(text);

/**
 * The first image with a version counts, since the request has to name that version.
 */
function maskItem(node: VevaviNode): ArtifactItem | undefined {
  return node.data.items?.find(({ kind, assetRef }) => kind === 'image' && assetRef?.versionId);
}

/** A mask covers its picture pixel by pixel. */
export function fittingMasks(candidates: VevaviNode[], { width, height }: ArtifactItem): VevaviNode[] {
  // Without the check for undefined, a picture and a mask that both lack a size would count as
  // equal.
  return candidates.filter((node) => {
    const mask = maskItem(node);
    return mask !== undefined && width !== undefined && mask.width === width && mask.height === height;
  });
}

export function removeBackgroundRequest(
  settings: RemoveBackgroundSettings,
  maskNode: VevaviNode | undefined,
): { problem: Problem; request?: undefined } | { problem?: undefined; request: RemoveBackgroundRequest } {
  const { maskType, color, batch } = settings;
  const mask = maskNode && maskItem(maskNode);
  if (maskType === 'custom' && !mask) return { problem: { key: 'removeBackground.problem.mask' } };
  const presetId = pixels(settings.presetId);
  // Just the chosen kind of background is checked; a bad colour does not block a preset.
  if (settings.background === 'hex' ? !isColor(color) : !presetId) {
    const field = settings.background === 'hex' ? 'color' : 'preset';
    return { problem: { key: `removeBackground.problem.${field}` } };
  }
  // Spreading `false` adds nothing, so the mask fields exist for a custom mask alone.
  return {
    request: {
      maskType,
      background:
        settings.background === 'hex' ? { type: 'hex', value: color.toLowerCase() } : { type: 'preset', id: presetId! },
      ...(maskType === 'custom' && { customMaskNodeId: maskNode!.id, customMaskVersionId: mask!.assetRef!.versionId }),
      batch,
    },
  };
}
