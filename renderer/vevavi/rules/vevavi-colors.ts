/** Colours for places that take them as a value. The tokens say what they are in both appearances. */
export const vevaviColors = {
  backgroundDot: 'var(--vevavi-background-dot)',
  edgeDefault: 'var(--vevavi-edge-default)',
  edgeRelated: 'var(--vevavi-edge-related)',
  edgeSelected: 'var(--vevavi-edge-selected)',
  minimapInstruction: 'var(--vevavi-minimap-instruction)',
  minimapNode: 'var(--vevavi-minimap-node)',
  minimapSelectedStroke: 'var(--vevavi-minimap-selected-stroke)',
  minimapDefaultStroke: 'var(--vevavi-minimap-default-stroke)',
  minimapMask: 'var(--vevavi-minimap-mask)',
  minimapMaskStroke: 'var(--vevavi-minimap-mask-stroke)',
  nodeFallbackSurface: 'var(--vevavi-node-fallback-surface)',
} as const;
