/** What a file with a canvas may hold for the canvas to be read back. Any canvas can be written. */
export const vevaviTransferLimits = { nodes: 2_000, edges: 5_000, bytes: 10 * 1024 ** 2, levels: 40 } as const;
