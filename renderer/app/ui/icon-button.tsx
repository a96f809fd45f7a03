import type { ComponentProps, ReactNode } from 'react';
import { Icon, type IconName } from './icon.js';

/**
 * A button that is nothing but a picture. Its label is read out, and stands under the pointer unless `title` says it in
 * other words there. Classes are added to those that every such button has.
 */
export function IconButton({
  icon,
  label,
  className,
  iconClassName,
  ...attributes
}: {
  icon: IconName;
  label: string;
  iconClassName?: string;
} & Omit<ComponentProps<'button'>, 'aria-label' | 'children'>): ReactNode {
  return (
    <button
      type="button"
      className={className ? `icon-btn ${className}` : 'icon-btn'}
      title={label}
      aria-label={label}
      {...attributes}
    >
      <Icon name={icon} className={iconClassName} />
    </button>
  );
}
