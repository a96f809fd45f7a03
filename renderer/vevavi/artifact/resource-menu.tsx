/*
 * Shows a menu with two actions, saving and copying, at the point it is given. PresenceLayer
 * receives that point and hands it on with a phase, from which the opened menu is placed and
 * drawn. The work itself is left to the callbacks of the parent.
 */
import type { ReactNode } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { OpenedMenu } from '../../app/ui/opened-menu.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { contextMenuPosition } from '../../app/ui/vevavi-node-context-menu.js';

/** What can be done with the file that the viewer shows. */
export function ResourceMenu({
  name,
  place,
  onSave,
  onCopy,
  onClose,
}: {
  name: string;
  place?: Point;
  onSave(): void;
  onCopy(): void;
  onClose(): void;
}): ReactNode {
  const { t } = useLocale();
  // The itemCount has to match the number of actions, because the position is worked out from it.
  return (
    <PresenceLayer value={place}>
      {(point, phase) => (
        <OpenedMenu
          title={name}
          label={t('artifact.resourceMenu', { name })}
          {...contextMenuPosition({ ...point, itemCount: 2 })}
          phase={phase}
          onClose={onClose}
          actions={[
            { id: 'save-as', label: t('common.saveAs'), icon: 'download', onSelect: onSave },
            { id: 'copy-file', label: t('artifact.copyToClipboard'), icon: 'file', onSelect: onCopy },
          ]}
        />
      )}
    </PresenceLayer>
  );
}
