/*
 * Draws a term with its value, or nothing when that is missing or empty.
 */
import type { ReactNode } from 'react';

/** Stands in a `<dl className="facts">`. */
export function DetailRow({ label, value }: { label: string; value?: string }): ReactNode {
  if (!value) return null;
  return (
    <>
      <dt>{label}</dt>
      <dd>{value}</dd>
    </>
  );
}
