import { act } from 'react';
import type { AgentRun } from '../../shared/contracts/agent-execution.js';
import type { Point } from '../../shared/contracts/foundation.js';
import type { PageCommand, RuntimeCommandOf, RuntimeCommandType } from '../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import type { VevaviEdge, VevaviNode } from '../../shared/contracts/vevavi.js';
import { loadWorkspaceView } from '../vevavi/window/use-workspace-view.js';
import { WorkspaceWindow } from '../vevavi/window/workspace-window.js';
import { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';
import { LivingVevavi } from './living-vevavi.js';
import { pageUser } from './page-user.js';
import { renderPage } from './render-page.js';
import { sampleSnapshot } from './sample-snapshot.js';

/** The graph view draws a card only once it knows how large it is, and the test page has no layout. */
class EverythingHasSize {
  private readonly tell: ResizeObserverCallback;
  constructor(tell: ResizeObserverCallback) {
    this.tell = tell;
  }
  /**
   * Reports once, with the size at the moment of observing; a later change of size is not
   * reported.
   */
  observe(target: Element): void {
    const entry = { target, contentRect: target.getBoundingClientRect() } as ResizeObserverEntry;
    // The callback waits for a microtask, so it never runs inside the `observe` call, while its
    // caller may still be setting up.
    queueMicrotask(() => this.tell([entry], this as never));
  }
  unobserve(): void {}
  disconnect(): void {}
}

/**
 * `m22` is the vertical scale of a DOM matrix. Constructor arguments are ignored, so the scale
 * reads 1 whatever the transform, in step with the zoom of 1 set in `openVevavi`.
 */
class PlainMatrix {
  readonly m22 = 1;
}

/**
 * Must run before the render. It changes globals and the prototype shared by all HTML elements,
 * and the changes outlast the page; `configurable` lets a second call define them again.
 */
function giveLayout(): void {
  const sizeOf = ({ classList }: Element) =>
    classList.contains('react-flow__node') ? { width: 200, height: 100 } : { width: 2_000, height: 2_000 };
  Object.assign(globalThis, { ResizeObserver: EverythingHasSize, DOMMatrixReadOnly: PlainMatrix });
  const length = (side: 'width' | 'height') => ({
    configurable: true,
    // A method and not an arrow, because `this` has to be the element whose size is asked for.
    get(this: HTMLElement) {
      return sizeOf(this)[side];
    },
  });
  Object.defineProperties(HTMLElement.prototype, {
    offsetWidth: length('width'),
    offsetHeight: length('height'),
    clientWidth: length('width'),
    clientHeight: length('height'),
    getBoundingClientRect: {
      configurable: true,
      value(this: HTMLElement) {
        // Every element claims the corner 0, 0, so a card's place can't be read from its
        // rectangle; `placeOf` reads the transform instead.
        return new DOMRect(0, 0, sizeOf(this).width, sizeOf(this).height);
      },
    },
  });
}

/** Frames and answers come within this time; what waits longer for the user to rest does not. */
const settleMs = 60;

/** The main window with an open canvas that carries out what it is told, at 100 % and without a scroll. */
export async function openVevavi(content: {
  nodes: VevaviNode[];
  edges?: VevaviEdge[];
  trash?: VevaviNode[];
  session?: { runs: AgentRun[] };
  activeAgentNodeIds?: string[];
  waitingNodeIds?: string[];
}) {
  giveLayout();
  const snapshot = sampleSnapshot(content);
  const { activeAgentNodeIds, waitingNodeIds } = content;
  // Fields left out of `content` are copied too, as undefined, and replace what the sample
  // snapshot held.
  Object.assign(snapshot, { activeAgentNodeIds, waitingNodeIds });
  Object.assign(snapshot.activeVevavi!, {
    directory: 'Vevavies/Three places',
    trash: content.trash ?? [],
    vevaviView: { background: 'dots', viewport: { x: 0, y: 0, zoom: 1 } },
  });
  const desktop = new FakeAmbrelDesktop({ snapshot });
  new LivingVevavi(desktop, snapshot);
  desktop.answerCommand('vevavi.setActive', ({ type }) =>
    runtimeCommandCompleted(type, { sessionId: snapshot.activeSessionId }),
  );
  await loadWorkspaceView();
  const page = renderPage(<WorkspaceWindow />, { bridge: desktop });
  const user = pageUser();
  // A real timer inside `act`, so updates that arrive during the wait are applied before it
  // returns.
  const settle = () => act(() => new Promise((resolve) => setTimeout(resolve, settleMs)));
  // The project button has to be on the page before the press, since `press` throws when it finds
  // no such name.
  await settle();
  await user.press('Spring tea');
  await settle();

  const card = (nodeId: string): HTMLElement => {
    const element = page.container.querySelector<HTMLElement>(`.react-flow__node[data-id="${nodeId}"]`);
    if (!element) throw new Error(`No card ${nodeId}`);
    return element;
  };
  const tell = async (on: EventTarget, event: Event) => {
    await act(async () => void on.dispatchEvent(event));
  };
  // `more` comes last and can override the coordinates. `view` matters because the drag library
  // under the graph attaches its move and release listeners to the event's window.
  const mouse = (type: string, on: EventTarget, { x, y }: Point, more: MouseEventInit = {}) =>
    tell(on, new MouseEvent(type, { bubbles: true, cancelable: true, view: window, clientX: x, clientY: y, ...more }));
  return {
    ...page,
    desktop,
    user,
    settle,
    card,
    tell,
    mouse,
    text: () => page.container.textContent,
    titleOf: (nodeId: string) => card(nodeId).querySelector('.creative-node__title')?.textContent,
    placeOf: (nodeId: string) => card(nodeId).style.transform,
    selected: () =>
      [...page.container.querySelectorAll<HTMLElement>('.react-flow__node.selected')].map(({ dataset }) => dataset.id),
    // Covers everything recorded so far, including commands sent while the window was opening.
    sent: <Type extends RuntimeCommandType>(type: Type) =>
      desktop.commands.filter((command): command is RuntimeCommandOf<Type> => command.type === type),
    /** Changes the canvas as the agent or another window would. */
    async changeElsewhere(command: PageCommand) {
      // Goes straight to the bridge, past the window's own handlers.
      await act(() => desktop.bridge.invoke(command));
      await settle();
    },
    /** Pressed and let go. Without an element, where the focus is. */
    async key(key: string, more: KeyboardEventInit = {}, on: EventTarget = document.activeElement ?? document.body) {
      const init = { key, bubbles: true, cancelable: true, ...more };
      await tell(on, new KeyboardEvent('keydown', init));
      await tell(on, new KeyboardEvent('keyup', init));
      await settle();
    },
    async click(nodeId: string, more: Pick<MouseEventInit, 'shiftKey'> = {}) {
      // The key itself goes down and up around the click, for code that follows key events and not
      // the `shiftKey` of the mouse event.
      const shift = (type: string) => {
        const init = { key: 'Shift', code: 'ShiftLeft', shiftKey: type === 'keydown' };
        return tell(window, new KeyboardEvent(type, init));
      };
      if (more.shiftKey) await shift('keydown');
      // The card is looked up again for each event, as the one before may have rendered it anew.
      // Nothing settles afterwards, unlike in `key` and `drag`.
      for (const type of ['mousedown', 'mouseup', 'click']) await mouse(type, card(nodeId), { x: 0, y: 0 }, more);
      if (more.shiftKey) await shift('keyup');
    },
    async drag(nodeId: string, by: Point) {
      // The card follows from where the pointer has passed the threshold.
      const from = { x: 500, y: 500 };
      // With `by` at 40, 0 the pointer goes down at 497, passes 500 and ends at 540: the card
      // moves 40, not 43.
      const to = { x: from.x + by.x, y: from.y + by.y };
      await mouse('mousedown', card(nodeId), { x: from.x - 3, y: from.y });
      await mouse('mousemove', window, from);
      await mouse('mousemove', window, to);
      // Waits with the button still held, so that pending frames move the card before the release.
      await settle();
      await mouse('mouseup', window, to);
      await settle();
    },
  };
}
