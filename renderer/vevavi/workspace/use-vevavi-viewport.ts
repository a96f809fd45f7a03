import { useEffect, useMemo, useRef, useState } from 'react';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { boundsOf } from '../../../shared/vevavi/bounds-of.js';
import { newCardSize } from '../../../shared/vevavi/new-card-gaps.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { invokeRuntimeCommand } from '../../app/replica/invoke-runtime-command.js';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import type { VevaviFlowViewProps } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import type { VevaviViewState } from '../context/vevavi-view.js';
import { useVevaviView } from '../context/window-parts.js';
import { boundsInSight, stageInSight } from '../flow/fit-cards.js';
import { forgetSeenResults } from '../flow/way-to-results.js';
import { placeOf } from '../rules/rectangles.js';

/** Stores where the user looks, and shows what another window has stored. */
export function useVevaviViewport(context: VevaviContext) {
  const vevaviId = useActiveVevavi(({ id }) => id);
  const viewport = useActiveVevavi(({ vevaviView }) => vevaviView.viewport);
  const left = useVevaviView(({ viewports }) => viewports.get(vevaviId));
  const [stored] = useState(() => new StoredViewports());
  const suppressed = useRef(false);
  const persistedViewport = stored.toRestore(vevaviId, viewport, left);

  const handlers = useMemo(() => {
    const { view } = context;
    return {
      onViewportApplied: (zoomPercent) => view.update({ zoomPercent }),
      onFlowControl(control) {
        context.flow = control;
        reportSight(context);
      },
      onViewportPersistenceSuppressed() {
        suppressed.current = true;
      },
      onMoveStart() {
        // Only the user's moves begin with this. One that interrupts a move of the view's own is to be stored.
        suppressed.current = false;
        stored.isMoving = true;
      },
      // Whoever turns the wheel for a certain zoom reads there when to stop.
      onMove: (_event, { zoom }) => view.update({ zoomPercent: Math.round(zoom * 100) }),
      onMoveEnd(_event, viewport) {
        reportSight(context);
        stored.isMoving = false;
        const isOwnMove = suppressed.current;
        suppressed.current = false;
        if (!isOwnMove) void persist(context, stored, viewport);
      },
      onViewportSeen: (viewport) => void persist(context, stored, viewport),
      onViewportLeft(viewport) {
        view.update(({ viewports }) => ({ viewports: new Map(viewports).set(vevaviId, viewport) }));
      },
    } satisfies Partial<VevaviFlowViewProps>;
  }, [context, stored, vevaviId]);

  useEffect(() => {
    const observer = new ResizeObserver(() => reportSight(context));
    if (context.stage.current) observer.observe(context.stage.current);
    return () => observer.disconnect();
  }, [context]);

  // An agent lays its cards beside what the user is about to put down.
  const isPointing = useVevaviView((state) => pointedAt(state) !== undefined);
  const isDragging = useVevaviView(({ cardsDragged }) => cardsDragged);
  useEffect(() => {
    if (!isPointing && !isDragging) return undefined;
    reportSight(context);
    const timer = isDragging ? setInterval(() => reportSight(context), dragReportMs) : undefined;
    return () => {
      clearInterval(timer);
      reportSight(context);
    };
  }, [context, isPointing, isDragging]);
  return { ...handlers, persistedViewport };
}

const dragReportMs = 200;

/** Where the open menu makes a card. */
const pointedAt = ({ createNodeRequest, contextMenu }: VevaviViewState) => (createNodeRequest ?? contextMenu)?.position;

/** What dragged cards cover, or will be covered by the card that the open menu makes. */
function handOf({ flow, view }: VevaviContext): Rectangle | undefined {
  const state = view.getState();
  const point = pointedAt(state);
  if (point) return { ...point, ...newCardSize };
  const cards = state.cardsDragged ? state.raisedNodeIds.flatMap((id) => flow?.getInternalNode(id) ?? []) : [];
  return cards.length > 0 ? boundsOf(cards.map(placeOf)) : undefined;
}

/** Tells where the user looks: new cards come where there is room in sight. */
function reportSight(context: VevaviContext): void {
  const { conversation, flow } = context;
  const visibleBounds = boundsInSight(context);
  if (!conversation || !flow || !visibleBounds) return;
  forgetSeenResults(context);
  const command = {
    type: 'vevavi.sight.report',
    sessionId: conversation.id,
    visibleBounds,
    zoom: flow.getZoom(),
    stage: stageInSight(context),
    hand: handOf(context),
  } as const;
  // The canvas may be gone by now. Until the next report new cards come where they would have come before.
  invokeRuntimeCommand(command).catch((error) => reportClientError('renderer.sight-not-reported', error));
}

async function persist(
  { conversation, activeSessionId }: VevaviContext,
  stored: StoredViewports,
  { x, y, zoom }: VevaviViewport,
): Promise<void> {
  if (!conversation || conversation.id !== activeSessionId.current) return;
  const viewport = { x, y, zoom };
  stored.remember(viewport);
  try {
    await ambrelDesktop()?.persistVevaviViewport(conversation.id, viewport);
  } catch (error) {
    // The canvas may be gone by now. Nobody misses more than the place where they looked.
    reportClientError('renderer.viewport-not-saved', error);
  }
}

/**
 * Every whole snapshot carries the last stored viewport. Going back to one that this window has stored itself would undo
 * what the user has done since.
 */
export class StoredViewports {
  isMoving = false;
  #vevaviId?: string;
  #restored?: VevaviViewport;
  readonly #own = new Set<string>();

  remember(viewport: VevaviViewport): void {
    this.#own.add(keyOf(viewport));
  }

  /** The viewport to show: the same object until somebody else has stored another one. */
  toRestore(vevaviId: string, viewport?: VevaviViewport, left?: VevaviViewport): VevaviViewport | undefined {
    if (vevaviId !== this.#vevaviId) {
      this.#vevaviId = vevaviId;
      this.#own.clear();
      this.#restored = left ?? viewport;
      if (viewport) this.remember(viewport);
    } else if (viewport && !this.isMoving && !this.#own.has(keyOf(viewport)) && !isSame(viewport, this.#restored)) {
      this.#restored = viewport;
    }
    return this.#restored;
  }
}

const keyOf = ({ x, y, zoom }: VevaviViewport) => `${x} ${y} ${zoom}`;
const isSame = (one: VevaviViewport, other?: VevaviViewport) => other !== undefined && keyOf(one) === keyOf(other);
