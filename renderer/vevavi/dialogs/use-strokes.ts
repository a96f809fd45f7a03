/*
 * Keeps the strokes of a mask with undo and redo, as two lists in one state value. Undo moves the
 * last stroke to the end of the undone list, and redo moves it back.
 */
import { useState } from 'react';
import type { MaskStroke } from './mask-stroke.js';

const none = { strokes: [] as readonly MaskStroke[], undone: [] as readonly MaskStroke[] };

/** The strokes of a mask, and those that were taken back. */
export function useStrokes() {
  const [{ strokes, undone }, setState] = useState(none);
  return {
    strokes,
    canUndo: strokes.length > 0,
    canRedo: undone.length > 0,
    // A new stroke empties the undone list, so redo cannot bring back strokes from before it.
    add: (stroke: MaskStroke) => setState((state) => ({ strokes: [...state.strokes, stroke], undone: [] })),
    undo: () =>
      setState((state) => ({
        strokes: state.strokes.slice(0, -1),
        undone: [...state.undone, ...state.strokes.slice(-1)],
      })),
    redo: () =>
      setState((state) => ({
        strokes: [...state.strokes, ...state.undone.slice(-1)],
        undone: state.undone.slice(0, -1),
      })),
    clear: () => setState(none),
  };
}
