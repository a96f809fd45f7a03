import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { moveFocus } from '../../app/ui/move-focus.js';
import { useContainerOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import { presenceClassName, usePresenceTransition } from '../../app/ui/use-presence-transition.js';
import type { ProjectOrder } from './listed-projects.js';

const orders = [
  { value: 'updated', label: 'projects.sort.updated' },
  { value: 'name', label: 'projects.sort.name' },
] as const;

export function SortMenu({ order, onChange }: { order: ProjectOrder; onChange(order: ProjectOrder): void }): ReactNode {
  const { t } = useLocale();
  const [open, setOpen] = useState(false);
  const { value: shown, phase } = usePresenceTransition(open || undefined);
  const container = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const close = () => {
    setOpen(false);
    button.current?.focus({ preventScroll: true });
  };
  useContainerOutsideDismiss({
    enabled: open,
    containerRef: container,
    onOutsideDismiss: () => setOpen(false),
    onEscapeDismiss: close,
    pointerCapture: true,
  });
  useEffect(() => {
    if (open) container.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus({ preventScroll: true });
  }, [open]);

  const closing = phase === 'closing';
  return (
    <div ref={container} className="project-sort">
      <button
        ref={button}
        type="button"
        className="btn btn--small btn--flush"
        aria-haspopup="listbox"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        {t(order === 'name' ? 'projects.sort.name' : 'projects.sort.updated')}
        <Icon name="chevron" className="icon--small icon--down" />
      </button>
      {shown && (
        <div
          role="listbox"
          tabIndex={-1}
          aria-label={t('projects.sort.label')}
          className={`menu ${presenceClassName(phase)}`}
          aria-hidden={closing || undefined}
          inert={closing}
          onKeyDown={moveFocus}
        >
          {orders.map(({ value, label }) => (
            <button
              key={value}
              type="button"
              role="option"
              aria-selected={value === order}
              className="menu__item"
              onClick={() => {
                onChange(value);
                close();
              }}
            >
              {t(label)}
              {value === order && <Icon name="check" className="picked" />}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
