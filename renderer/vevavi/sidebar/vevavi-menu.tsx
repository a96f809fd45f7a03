/*
 * Shows the menu of one canvas, with the entries for renaming and deleting. The wanted place goes
 * through placeInWindow together with the size of the menu, so a menu asked for near an edge is
 * moved inside. Whether it is open is up to the caller, which gives the phase and the handlers.
 */
import type { ReactNode } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { OpenedMenu } from '../../app/ui/opened-menu.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { placeInWindow } from '../../app/ui/vevavi-node-context-menu.js';

/** The size of a tight menu with two entries, as the style sheet makes it. */
export const vevaviMenuSize = { width: 148, height: 80 };

export function VevaviMenu(props: {
  title: string;
  /**
   * The wanted upper left corner in window coordinates, before it is moved to fit.
   */
  place: Point;
  phase: PresencePhase;
  onRename(): void;
  onDelete(): void;
  onClose(): void;
}): ReactNode {
  const { title, place } = props;
  const { t } = useLocale();
  return (
    <OpenedMenu
      title={title}
      label={t('workspace.manageVevavi', { title })}
      className="menu--tight"
      {...placeInWindow(place, vevaviMenuSize)}
      phase={props.phase}
      actions={[
        { id: 'rename', icon: 'edit', label: t('common.rename'), onSelect: props.onRename },
        { id: 'delete', icon: 'trash', label: t('common.delete'), intent: 'danger', onSelect: props.onDelete },
      ]}
      onClose={props.onClose}
    />
  );
}
