import type { ReactNode } from 'react';
import { partsOfTitle } from './composer-reference.js';

/** A long title loses its middle: the end tells files apart. */
export function ChipTitle({ title }: { title: string }): ReactNode {
  const [start, end] = partsOfTitle(title);
  return (
    <>
      <span className="cut">{start}</span>
      <span className="chip__end">{end}</span>
    </>
  );
}
