import { useState } from 'react';
import type { VevaviMaskRequest } from '../context/dialog-requests.js';
import type { MaskStroke } from './mask-stroke.js';

interface MaskPainting {
  strokes: readonly MaskStroke[];
  /** The strokes that were taken back. */
  undone: readonly MaskStroke[];
  /** What is to happen there. */
  requirement: string;
}

const blank: MaskPainting = { strokes: [], undone: [], requirement: '' };

/** The unfinished mask of each picture stays while the page lives: a press beside the dialog must not cost it. */
const unfinished = new Map<string, MaskPainting>();

/** Drops the masks of a picture when the agent has been asked for the change. */
export function forgetMasks(sourceNodeId: string): void {
  for (const key of unfinished.keys()) if (key.startsWith(`${sourceNodeId} `)) unfinished.delete(key);
}

export function useMaskPainting({ sourceNodeId, versionId }: VevaviMaskRequest) {
  const key = `${sourceNodeId} ${versionId}`;
  const [painting, setPainting] = useState(() => unfinished.get(key) ?? blank);
  const change = (changes: Partial<MaskPainting>) => {
    const changed = { ...painting, ...changes };
    unfinished.set(key, changed);
    setPainting(changed);
  };
  const { strokes, undone, requirement } = painting;
  return {
    strokes,
    requirement,
    canUndo: strokes.length > 0,
    canRedo: undone.length > 0,
    write: (text: string) => change({ requirement: text }),
    add: (stroke: MaskStroke) => change({ strokes: [...strokes, stroke], undone: [] }),
    undo: () => change({ strokes: strokes.slice(0, -1), undone: [...undone, ...strokes.slice(-1)] }),
    redo: () => change({ strokes: [...strokes, ...undone.slice(-1)], undone: undone.slice(0, -1) }),
    clear: () => change({ strokes: [], undone: [] }),
  };
}
