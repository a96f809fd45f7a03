/*
 * Shows the project order now in force on a button and offers the other orders in a list that
 * opens from it. The order belongs to the caller: a choice goes out through onChange and shows
 * here once it comes back as the order prop. The one state kept here is whether the list is open.
 */
import { type ReactNode, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { ChoiceList, ListedChoice } from '../../app/ui/choice-list.js';
import { Icon } from '../../app/ui/icon.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useMenuAtButton } from '../../app/ui/use-menu-at-button.js';
import type { ProjectOrder } from './listed-projects.js';

/**
 * The const assertion keeps each value a literal, which lets it pass as a ProjectOrder in onChange
 * without a cast.
 */
const orders = [
  { value: 'updated', label: 'projects.sort.updated' },
  { value: 'name', label: 'projects.sort.name' },
] as const;

export function SortMenu({ order, onChange }: { order: ProjectOrder; onChange(order: ProjectOrder): void }): ReactNode {
  const { t } = useLocale();
  const [open, setOpen] = useState(false);
  // The hook shares the open state: it can close the list through the callback, and its two refs
  // must stay on the wrapper and the button.
  const { container, button, leave } = useMenuAtButton(open, () => setOpen(false));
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
      <PresenceLayer value={open || undefined}>
        {() => (
          <ChoiceList label={t('projects.sort.label')}>
            {orders.map(({ value, label }) => (
              <ListedChoice
                key={value}
                isChosen={value === order}
                onClick={() => {
                  // Choosing the order already in force reports it again and closes the list too.
                  onChange(value);
                  leave();
                }}
              >
                {t(label)}
              </ListedChoice>
            ))}
          </ChoiceList>
        )}
      </PresenceLayer>
    </div>
  );
}
