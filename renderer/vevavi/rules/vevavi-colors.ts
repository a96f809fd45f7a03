/** Colours for places that take them as a value. The tokens say what they are in both appearances. */
export const vevaviColors = {
  edgeDefault: 'var(--vevavi-edge-default)',
  minimapInstruction: 'var(--vevavi-minimap-instruction)',
  minimapNode: 'var(--vevavi-minimap-node)',
  minimapSelectedStroke: 'var(--vevavi-minimap-selected-stroke)',
  minimapMask: 'var(--vevavi-minimap-mask)',
  minimapMaskStroke: 'var(--vevavi-minimap-mask-stroke)',
} as const;
