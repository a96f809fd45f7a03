import { useState } from 'react';
import { keptTexts } from '../../app/bridge/kept-texts.js';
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

const keyOf = (sourceNodeId: string) => `mask:${sourceNodeId}` as const;
/** The unfinished masks of a card by the version of its picture: a press beside the dialog must not cost them. */
const masksOf = (sourceNodeId: string) =>
  keptTexts.read<Readonly<Record<string, MaskPainting>>>(keyOf(sourceNodeId)) ?? {};

/** Drops the masks of a picture when the agent has been asked for the change. */
export const forgetMasks = (sourceNodeId: string): void => keptTexts.forget(keyOf(sourceNodeId));

export function useMaskPainting({ sourceNodeId, versionId }: VevaviMaskRequest) {
  const [painting, setPainting] = useState(() => masksOf(sourceNodeId)[versionId] ?? blank);
  const change = (changes: Partial<MaskPainting>) => {
    const changed = { ...painting, ...changes };
    keptTexts.keep(keyOf(sourceNodeId), { ...masksOf(sourceNodeId), [versionId]: changed });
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
