import type { MouseEvent, ReactNode } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import { contextMenuPosition, VevaviNodeContextMenu } from '../../app/ui/vevavi-node-context-menu.js';

export interface ResourceMenuPlace extends Point {
  /** Has the focus again when the menu closes; else the keys would go to the page behind the viewer. */
  opener: Element | null;
}

export function resourceMenuPlace({ clientX, clientY }: MouseEvent): ResourceMenuPlace {
  return { x: clientX, y: clientY, opener: document.activeElement };
}

/** What can be done with the file that the viewer shows. */
export function ResourceMenu({
  name,
  place,
  onSave,
  onCopy,
  onClose,
}: {
  name: string;
  place?: ResourceMenuPlace;
  onSave(): void;
  onCopy(): void;
  onClose(): void;
}): ReactNode {
  const { t } = useLocale();
  const close = () => {
    if (place?.opener instanceof HTMLElement) place.opener.focus({ preventScroll: true });
    onClose();
  };
  useOutsideDismiss(place !== undefined, {
    contains: (target) => target instanceof Element && target.closest('[role="menu"]') !== null,
    onOutsideDismiss: close,
  });
  const thenClose = (act: () => void) => () => {
    close();
    act();
  };
  return (
    <PresenceLayer value={place}>
      {({ x, y }, phase) => (
        <VevaviNodeContextMenu
          title={name}
          label={t('artifact.resourceMenu', { name })}
          {...contextMenuPosition({
            x,
            y,
            windowWidth: window.innerWidth,
            windowHeight: window.innerHeight,
            itemCount: 2,
          })}
          autoFocus
          phase={phase}
          onDismiss={close}
          actions={[
            { id: 'save-as', label: t('common.saveAs'), icon: 'download', onSelect: thenClose(onSave) },
            { id: 'copy-file', label: t('artifact.copyToClipboard'), icon: 'file', onSelect: thenClose(onCopy) },
          ]}
        />
      )}
    </PresenceLayer>
  );
}
