import type { ComponentProps, ReactNode } from 'react';
import { Icon, type IconName } from './icon.js';

/**
 * A button that is nothing but a picture. Its label is read out, and stands under the pointer unless `title` says it in
 * other words there. Classes are added to those that every such button has.
 */
export function IconButton({
  icon,
  label,
  small = false,
  className,
  iconClassName = '',
  ...attributes
}: {
  icon: IconName;
  label: string;
  small?: boolean;
  iconClassName?: string;
} & Omit<ComponentProps<'button'>, 'aria-label' | 'children'>): ReactNode {
  const classes = ['icon-btn', small && 'icon-btn--small', className];
  return (
    <button
      type="button"
      className={classes.filter(Boolean).join(' ')}
      title={label}
      aria-label={label}
      {...attributes}
    >
      <Icon name={icon} className={small ? `icon--small ${iconClassName}` : iconClassName} />
    </button>
  );
}
