export type VevaviPart =
  | 'text-generation'
  | 'picture-generation'
  | 'music'
  | 'image-tools'
  | 'camera-angle'
  | 'mask'
  | 'file-import'
  | 'file-export'
  | 'file-places'
  | 'clipboard';

/**
 * What the canvas cannot do yet. No button, menu or text leads to it. Whoever builds a part takes its name out here, and
 * everything that offers it comes back.
 */
export const unbuilt: ReadonlySet<VevaviPart> = new Set<VevaviPart>();

export function isBuilt(part: VevaviPart | undefined): boolean {
  return part === undefined || !unbuilt.has(part);
}
