/*
 * Draws a group with one corner to resize it by and an output that offers its members as
 * references. The look of the group comes from GroupNode, while size and output are handled here.
 * A finished resize is normalized and handed to onResize, and a click on the output asks the view
 * for a new node.
 */
import { NodeResizeControl, type OnResizeEnd } from '@xyflow/react';
import { type ReactNode, useCallback } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { normalizeVevaviNodeResize, VEVAVI_GROUP_RESIZE_BOUNDS } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { DrawnNode } from '../context/creative-node-data.js';
import { useWindowParts } from '../context/window-parts.js';
import { isCalledOff } from '../rules/drag-ends.js';
import { withGroupMembers } from '../rules/reference-nodes.js';
import { GroupNode } from './group-node.js';
import { NodeHandles } from './node-handles.js';
import { OverCards } from './over-cards.js';

export function GroupCard({ id, data, selected }: DrawnNode): ReactNode {
  const { t } = useLocale();
  const { mergedSelection = false, groupReferenceNodeCount: count = 0, onResize, geometrySessionId } = data;
  const finishResize = useCallback<OnResizeEnd>(
    ({ sourceEvent }, { width, height }) => {
      // A resize that was called off must not be stored.
      if (isCalledOff(sourceEvent)) return;
      const size = normalizeVevaviNodeResize(width, height, VEVAVI_GROUP_RESIZE_BOUNDS);
      // No position is sent, because the only control is at the lower right and the origin stays
      // where it is.
      if (size) onResize?.({ nodeId: id, ...size, geometrySessionId });
    },
    [id, onResize, geometrySessionId],
  );
  const { replica, view } = useWindowParts();
  const offerAsReference = (clientPoint: Point) => {
    // The members are read at the click and not at the drawing, so the request has those that the
    // group has by then.
    const sourceNodeIds = withGroupMembers([id], replica.getState().snapshot?.activeVevavi?.nodes ?? []);
    view.update({ createNodeRequest: { clientPoint, sourceNodeIds }, contextMenu: undefined });
  };
  // A collapsed group cannot be resized. Without reference nodes the output has neither a label
  // nor a click handler from here; with one, the label uses the singular text.
  return (
    <>
      <GroupNode id={id} data={data} />
      {selected && !data.collapsed && !mergedSelection && (
        <OverCards nodeId={id}>
          <NodeResizeControl position="bottom-right" {...VEVAVI_GROUP_RESIZE_BOUNDS} onResizeEnd={finishResize} />
        </OverCards>
      )}
      <NodeHandles
        nodeId={id}
        selected={selected}
        showInput={false}
        suppressed={mergedSelection}
        outputLabel={
          count ? t(count === 1 ? 'vevavi.group.useAsInputOne' : 'vevavi.group.useAsInput', { count }) : undefined
        }
        onOutputClick={count ? offerAsReference : undefined}
      />
    </>
  );
}
