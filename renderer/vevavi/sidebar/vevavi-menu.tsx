import { type ReactNode, useRef } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useContainerOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { VevaviNodeContextMenu } from '../../app/ui/vevavi-node-context-menu.js';

/** The size of a tight menu with two entries, as the style sheet makes it. */
export const vevaviMenuWidth = 148;
const menuHeight = 80;
const windowMargin = 8;

export function vevaviMenuPlace({ x, y }: Point, area: { width: number; height: number }): Point {
  const within = (wanted: number, size: number, menuSize: number) =>
    Math.max(windowMargin, Math.min(wanted, size - menuSize - windowMargin));
  return { x: within(x, area.width, vevaviMenuWidth), y: within(y, area.height, menuHeight) };
}

export function VevaviMenu({
  title,
  place,
  phase,
  onRename,
  onDelete,
  onClose,
}: {
  title: string;
  place: Point;
  phase: PresencePhase;
  onRename(): void;
  onDelete(): void;
  onClose(): void;
}): ReactNode {
  const { t } = useLocale();
  const container = useRef<HTMLDivElement>(null);
  useContainerOutsideDismiss({ enabled: phase !== 'closing', containerRef: container, onOutsideDismiss: onClose });
  return (
    <div ref={container} onPointerDown={(event) => event.stopPropagation()}>
      <VevaviNodeContextMenu
        title={title}
        label={t('workspace.manageVevavi', { title })}
        className="menu--tight"
        x={place.x}
        y={place.y}
        phase={phase}
        autoFocus
        onDismiss={onClose}
        actions={[
          { id: 'rename', icon: 'edit', label: t('common.rename'), onSelect: onRename },
          { id: 'delete', icon: 'trash', label: t('common.delete'), intent: 'danger', onSelect: onDelete },
        ]}
      />
    </div>
  );
}
