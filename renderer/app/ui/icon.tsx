import type { ReactNode, SVGProps } from 'react';
import { iconPaths } from './icon-paths.js';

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

/** The pencil line that is drawn again and again while something works. Say in words what it is. */
export function WorkingMark({ className }: { className?: string }): ReactNode {
  return (
    <svg className={className ? `working ${className}` : 'working'} viewBox="0 0 24 24" aria-hidden="true">
      <path d={iconPaths.agent} />
    </svg>
  );
}
