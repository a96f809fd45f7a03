import type { ReactNode } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { type ContextMenuProps, VevaviNodeContextMenu } from '../../app/ui/vevavi-node-context-menu.js';
import { type NodeTypeKind, VevaviNodeTypeMenu } from './vevavi-node-type-menu.js';

/** The node-type menu with its heading is no larger than this. */
const createMenuSize = { width: 190, height: 210 };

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
      <PresenceLayer value={menu}>{(shown, phase) => <VevaviNodeContextMenu {...shown} phase={phase} />}</PresenceLayer>
      <PresenceLayer value={createNodeClientPoint}>
        {({ x, y }) => (
          <VevaviNodeTypeMenu
            className="vevavi-node-type-menu--context"
            x={Math.min(x, window.innerWidth - createMenuSize.width)}
            y={Math.min(y, window.innerHeight - createMenuSize.height)}
            heading={createNodeHeading}
            kinds={['text', 'image', 'video', 'audio']}
            onSelect={onCreateNode}
          />
        )}
      </PresenceLayer>
    </>
  );
}
