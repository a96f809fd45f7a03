import { type ReactNode, useState } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import {
  type ContextMenuProps,
  contextMenuPosition,
  VevaviNodeContextMenu,
} from '../../app/ui/vevavi-node-context-menu.js';
import { type NodeTypeKind, nodeTypeMenuEntries, VevaviNodeTypeMenu } from './vevavi-node-type-menu.js';

/** The menus that open where the hand is. */
export function VevaviMenuHost({
  menu,
  createNodeClientPoint,
  createNodeHeading,
  onCreateNode,
}: {
  menu?: ContextMenuProps;
  createNodeClientPoint?: Point;
  createNodeHeading?: string;
  onCreateNode(kind: NodeTypeKind): void;
}): ReactNode {
  return (
    <>
      <PresenceLayer value={menu}>
        {/* Opened at another card while the last one is leaving, it is a menu of its own. */}
        {(shown, phase) => <CardMenu key={`${shown.x} ${shown.y}`} {...shown} phase={phase} />}
      </PresenceLayer>
      <PresenceLayer value={createNodeClientPoint}>
        {(point) => (
          <VevaviNodeTypeMenu
            className="vevavi-node-type-menu--context"
            {...contextMenuPosition({
              ...point,
              // With the heading, which is no higher than an entry.
              itemCount: nodeTypeMenuEntries.length + 1,
            })}
            heading={createNodeHeading}
            onSelect={onCreateNode}
          />
        )}
      </PresenceLayer>
    </>
  );
}

/** Gives the focus back to the card before an entry acts, so that a dialog which comes next can do the same. */
function CardMenu({ actions, onDismiss, ...menu }: ContextMenuProps): ReactNode {
  const [opener] = useState(() => document.activeElement);
  const afterReturn = (act?: () => void) => () => {
    if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    act?.();
  };
  return (
    <VevaviNodeContextMenu
      {...menu}
      actions={actions.map((action) => ({ ...action, onSelect: afterReturn(action.onSelect) }))}
      onDismiss={afterReturn(onDismiss)}
    />
  );
}
