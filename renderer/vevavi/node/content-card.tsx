/*
 * Draws a card with its title, its content, the corners to resize it by and the handles for
 * connections. The kind and the items decide the presentation, which then decides the classes, the
 * size and whether an asset grid is handed to the body. A resize runs in a circle: the corners
 * report that they are held, the card stops setting its own size, and at the end a normalized size
 * goes out through onResize. The new size comes back later as width and height in the data.
 */
import { NodeResizer, type NodeResizerProps, type OnResizeEnd, useInternalNode } from '@xyflow/react';
import {
  type CSSProperties,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import {
  draftCardSize,
  normalizeVevaviNodeResize,
  vevaviNodeResizeBounds,
  vevaviSingleAssetResizeBounds,
} from '../../../shared/vevavi/vevavi-node-geometry.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { type DrawnNode, isUnderWayAt } from '../context/creative-node-data.js';
import { useWindowParts } from '../context/window-parts.js';
import { isCalledOff } from '../rules/drag-ends.js';
import { nodeTitle } from '../rules/node-title.js';
import { AssetGrid, useAssetGridGeometry } from './asset-grid.js';
import { CreativeNodeBody } from './creative-node-body.js';
import { NodeHandles } from './node-handles.js';
import { nodePresentation } from './node-presentation.js';
import { OverCards } from './over-cards.js';
import { useCaptionRoom } from './room-for-caption.js';

/**
 * One array shared by all cards without items. A default written as [] in the destructuring would
 * be a new array at each drawing, and the grid geometry would be given other items each time.
 */
const noItems: ArtifactItem[] = [];

/** Every card but groups. */
export function ContentCard({ id, data, selected }: DrawnNode): ReactNode {
  const { t } = useLocale();
  const { view } = useWindowParts();
  const { kind = 'artifact', items = noItems, mergedSelection = false, onResize, geometrySessionId } = data;
  const [resizing, setResizing] = useState(false);
  const captionRoom = useCaptionRoom(id);
  const { geometry, learnAspectRatio } = useAssetGridGeometry(items);
  const presentation = nodePresentation(kind, items);
  const draft = Boolean(data.draft);
  const assets = presentation === 'assets' && !draft;
  // Just a lone asset keeps its proportions, and not when its resize mode is 'free'. Two items, a
  // draft or an instruction can be pulled to any shape within the bounds.
  const keepsShape = assets && kind !== 'instruction' && items.length === 1 && data.resizeMode !== 'free';
  // Both numbers are needed: a stored width without a height still counts as unsized. While a
  // corner is held the card counts as sized before anything is stored, and a draft never does.
  const userSized = !draft && (resizing || (typeof data.width === 'number' && typeof data.height === 'number'));
  // The graph view starts a resize anew when its bounds or handlers are other ones than before.
  const anyBounds = vevaviNodeResizeBounds({ kind, data });
  // A single asset that keeps its shape gets bounds made from its geometry. Until that geometry is
  // known, the general bounds of its kind hold.
  const bounds = useMemo(
    () => (keepsShape && geometry ? vevaviSingleAssetResizeBounds(geometry) : anyBounds),
    [keepsShape, geometry, anyBounds],
  );

  // The cleanup also runs when the card goes away in the middle of a resize, so cardsDragged does
  // not stay true with nobody pulling.
  useEffect(() => {
    if (!resizing) return;
    // The bars of the card would jump from one side of it to the other.
    view.update({ cardsDragged: true });
    return () => view.update({ cardsDragged: false });
  }, [resizing, view]);
  // Whoever only presses a corner has not pulled at it.
  const isPulled = useRef(false);
  // It sits in a ref because it changes while the hand moves: nothing has to be drawn for it, and
  // this callback keeps its identity.
  const pull = useCallback(() => {
    isPulled.current = true;
  }, []);
  const finishResize = useCallback<OnResizeEnd>(
    ({ sourceEvent }, { x, y, width, height }) => {
      // Read and cleared before the early return. Were it cleared after, a resize that was called
      // off would leave the mark set, and the next mere press on a corner would count as a pull.
      const wasPulled = isPulled.current;
      isPulled.current = false;
      if (!wasPulled || isCalledOff(sourceEvent)) return;
      // Without a usable size nothing is sent. The position goes along because pulling at a left
      // or upper corner moves the origin of the card too.
      const size = normalizeVevaviNodeResize(width, height, bounds);
      if (size) onResize?.({ nodeId: id, ...size, geometrySessionId, position: { x, y } });
    },
    [id, bounds, onResize, geometrySessionId],
  );

  const classes = [
    'creative-node',
    // What is written says so by its presentation. Other files have the same kind.
    kind !== 'instruction' && `creative-node--${kind}`,
    `creative-node--${presentation}`,
    draft && 'creative-node--draft',
    assets && items.length === 1 && 'creative-node--single-asset',
    userSized && 'is-user-sized',
    data.fitsWords && 'fits-words',
    isUnderWayAt(data.work) && 'is-agent-running',
    captionRoom && 'is-below-card',
  ];
  // A draft with a shape takes the size worked out from it. Unsized assets take the size of their
  // grid, which may still be undefined while there is no geometry. In every other case the card
  // sets no size here.
  const ownSize: CSSProperties | undefined = data.draft?.shape
    ? draftCardSize(data.draft)
    : assets && !userSized
      ? { width: geometry?.cardWidth, height: geometry?.cardHeight }
      : undefined;
  const ownRoom = captionRoom && {
    '--caption-height': `${captionRoom.height}px`,
    '--caption-width': `${captionRoom.width}px`,
  };
  return (
    <>
      <article
        className={classes.filter(Boolean).join(' ')}
        style={{ ...ownSize, ...ownRoom }}
        data-drop={t('vevavi.group.moveOutside')}
      >
        <CreativeNodeBody
          nodeId={id}
          data={data}
          displayTitle={nodeTitle({ data }, t)}
          draft={draft}
          userSized={userSized}
          presentation={presentation}
          assetGrid={
            assets && (
              <AssetGrid
                items={items}
                geometry={userSized || items.length === 1 ? undefined : geometry}
                columnCount={geometry?.columnCount ?? 1}
                onAspectRatio={learnAspectRatio}
              />
            )
          }
        />
      </article>
      {selected && !draft && !mergedSelection && (
        <Corners
          nodeId={id}
          {...bounds}
          keepAspectRatio={keepsShape}
          onHeld={setResizing}
          onResize={pull}
          onResizeEnd={finishResize}
        />
      )}
      <NodeHandles
        nodeId={id}
        selected={selected}
        showInput={kind !== 'source'}
        inputActive={data.multiSelectionDragTarget}
        suppressed={mergedSelection}
        onOutputClick={(clientPoint) =>
          view.update({ createNodeRequest: { clientPoint, sourceNodeIds: [id] }, contextMenu: undefined })
        }
      />
    </>
  );
}

/** Tells when a card has begun to have the size that the hand gives it. */
function Corners({
  nodeId,
  onHeld,
  ...resizer
}: NodeResizerProps & { nodeId: string; onHeld(isHeld: boolean): void }): ReactNode {
  // The graph view keeps this mark on its own node. A node that it does not know counts as not
  // held.
  const isHeld = useInternalNode(nodeId)?.resizing ?? false;
  // A layout effect, so that the card is drawn as sized by hand before the browser paints the
  // first step. Its cleanup reports the release, also when the corners vanish because the card is
  // no longer selected.
  useLayoutEffect(() => {
    if (!isHeld) return;
    onHeld(true);
    return () => onHeld(false);
  }, [isHeld, onHeld]);
  return (
    <OverCards nodeId={nodeId}>
      <NodeResizer nodeId={nodeId} {...resizer} />
    </OverCards>
  );
}
