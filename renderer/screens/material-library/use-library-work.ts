import { useEffect, useRef, useState } from 'react';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { MaterialLibrary } from '../../vevavi/context/material-library.js';
import { materialItemKey } from './material-library-page.js';
import type { MaterialSelection } from './use-material-selection.js';

const materialDeleteUndoMs = 8_000;
const placedToldMs = 4_000;

export interface LibraryWork {
  /** True while one of the changes below is on its way: the next has to wait. */
  busy: boolean;
  /** What is being put on the canvas: the key of a material, or all that are selected. */
  adding?: string;
  /** What has just come onto the canvas, which the library covers. */
  placed?: readonly MaterialLibraryItem[];
  /** What was removed last, as long as the user may take that back. */
  removed?: readonly MaterialLibraryItem[];
  run<Answer>(work: () => Promise<Answer>): Promise<Answer>;
  putOnVevavi(items: MaterialLibraryItem[]): Promise<void>;
  remove(items: MaterialLibraryItem[]): Promise<void>;
  undoRemoval(): Promise<void>;
}

export const addingSelection = 'batch';

export function useLibraryWork(library: MaterialLibrary, selection: MaterialSelection): LibraryWork {
  const [busy, setBusy] = useState(false);
  const [adding, setAdding] = useState<string>();
  const [placed, setPlaced] = useForAWhile(placedToldMs);
  const [removed, setRemoved] = useForAWhile(materialDeleteUndoMs);
  const newestAdding = useRef(0);

  const run: LibraryWork['run'] = async (work) => {
    setBusy(true);
    try {
      return await work();
    } finally {
      setBusy(false);
    }
  };
  return {
    busy,
    adding,
    placed,
    removed,
    run,
    async putOnVevavi(items) {
      const [first] = items;
      if (!first) return;
      newestAdding.current += 1;
      const turn = newestAdding.current;
      setAdding(items.length > 1 ? addingSelection : materialItemKey(first));
      if (await library.projectMany(items)) {
        selection.clear();
        setPlaced(items);
      }
      if (turn === newestAdding.current) setAdding(undefined);
    },
    async remove(items) {
      const gone = await run(() => library.deleteItems(items));
      if (gone.length > 0) setRemoved(gone);
    },
    async undoRemoval() {
      if (!removed) return;
      const back = new Set(await run(() => library.restoreItems(removed)));
      const missing = removed.filter((item) => !back.has(item));
      setRemoved(missing.length > 0 ? missing : undefined);
    },
  };
}

/** Materials that a notice tells of, until its time is over. */
function useForAWhile(milliseconds: number) {
  const state = useState<MaterialLibraryItem[]>();
  const [items, setItems] = state;
  useEffect(() => {
    if (!items) return;
    const timer = setTimeout(() => setItems(undefined), milliseconds);
    return () => clearTimeout(timer);
  }, [items, milliseconds]);
  return state;
}
