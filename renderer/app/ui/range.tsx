/*
 * Draws a range input whose value its owner keeps, and hands the filled share to the styles as
 * --value.
 */
import type { ComponentProps, CSSProperties, ReactNode } from 'react';

/** A line with a knob on it, drawn stronger up to there. */
export function Range({
  value,
  min = 0,
  max,
  onChange,
  ...attributes
}: { value: number; min?: number; max: number; onChange(value: number): void } & Omit<
  ComponentProps<'input'>,
  'value' | 'min' | 'max' | 'onChange'
>): ReactNode {
  // From 1 to 5, a value of 3 gives 50%. Attributes come last, so a caller's style replaces this
  // one.
  return (
    <input
      type="range"
      className="range"
      min={min}
      max={max}
      value={value}
      style={{ '--value': `${((value - min) / (max - min)) * 100}%` } as CSSProperties}
      onChange={(event) => onChange(event.currentTarget.valueAsNumber)}
      {...attributes}
    />
  );
}
