/** The components drawn since `drawn` was last emptied. */
export interface DrawnComponent {
  name: string;
  /** The part belongs to an entry of the conversation, and so shows its text. */
  showsText: boolean;
}

declare global {
  var drawn: DrawnComponent[];
}

interface Fiber {
  type?: unknown;
  flags: number;
  child: Fiber | null;
  sibling: Fiber | null;
  alternate: Fiber | null;
}

/**
 * React tells this hook of every commit, as it would tell its developer tools. What was drawn in one carries a mark; what
 * was passed over has the same children as before. Runs before React does, in a test or in a browser's page, and so holds
 * all it needs.
 */
export function countDraws(): void {
  const performedWork = 1;
  const list = (first: Fiber | null, isInEntry: boolean): void => {
    for (let fiber = first; fiber; fiber = fiber.sibling) {
      const { type } = fiber;
      const isMemo = typeof type === 'object' && type !== null && 'type' in type;
      const component = isMemo ? type.type : type;
      const showsText = isInEntry || type === 'li';
      if (fiber.flags & performedWork && typeof component === 'function') {
        globalThis.drawn.push({ name: component.name, showsText });
      }
      if (fiber.child !== fiber.alternate?.child) list(fiber.child, showsText);
    }
  };
  const nothing = () => {};
  globalThis.drawn = [];
  Object.assign(globalThis, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      renderers: new Map(),
      inject: () => 1,
      onScheduleFiberRoot: nothing,
      onCommitFiberRoot: (_renderer: number, root: { current: Fiber }) => list(root.current, false),
      onPostCommitFiberRoot: nothing,
      onCommitFiberUnmount: nothing,
    },
  });
}
