import type { ReactNode, SVGProps } from 'react';
import { iconPaths } from './icon-paths.js';
import { useClock } from './use-clock.js';

export type IconName = keyof typeof iconPaths;

/** 18 pixels, in the colour of the text around it. Every attribute can be overridden; a class is added to `icon`. */
export function Icon({
  name,
  className,
  ...attributes
}: { name: IconName } & Omit<SVGProps<SVGSVGElement>, 'name'>): ReactNode {
  return (
    <svg
      className={className ? `icon ${className}` : 'icon'}
      width={18}
      height={18}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.7}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      {...attributes}
    >
      <path d={iconPaths[name]} />
    </svg>
  );
}

/**
 * The pencil line that breathes while something works. Say in words what it is. It changes with the clocks beside it,
 * because the browser would draw sixty times a second for any animation, however few its steps.
 */
export function WorkingMark({ className = '' }: { className?: string }): ReactNode {
  const isFaint = Math.floor((useClock(true) ?? 0) / 1_000) % 2 === 1;
  return (
    <svg className={`working ${isFaint ? 'is-faint' : ''} ${className}`} viewBox="0 0 24 24" aria-hidden="true">
      <path d={iconPaths.agent} />
    </svg>
  );
}
