import {
  type ReactNode,
  type Ref,
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';

/** The focus stays in the text, so the text hands its keys to the menu first. */
export interface ComposerMenuHandle {
  /** Answers whether the menu made use of the key. */
  handleKey(event: KeyboardEvent): boolean;
}

export interface ComposerMenuControls {
  ref: Ref<ComposerMenuHandle>;
  onClose(): void;
  /** The id of the row that Enter chooses, for screen readers that follow the text. */
  onActiveChange?(rowId: string | undefined): void;
}

interface ComposerMenuProps<Item> extends ComposerMenuControls {
  label: string;
  emptyText: string;
  /** The first row becomes active again when it changes. */
  query: string;
  items: Item[];
  keyOf(item: Item): string;
  /** Stands above the first item of each group. */
  groupOf(item: Item): string;
  onChoose(item: Item): void;
  /** Whether the user has written all that the item would write. Enter then sends the text. */
  isWritten?(item: Item): boolean;
  children(item: Item): ReactNode;
}

/** Canvases have thousands of cards, and nobody reads that far down. */
const rowsAtOnce = 50;

/** A list over the composer that is worked from within the text. */
export function ComposerMenu<Item>(props: ComposerMenuProps<Item>): ReactNode {
  const { items, query, onChoose, onClose, onActiveChange } = props;
  const id = useId();
  const activeRow = useRef<HTMLButtonElement>(null);
  const [choice, setChoice] = useState({ query, index: 0 });
  const index = choice.query === query ? Math.min(choice.index, items.length - 1) : 0;
  const activate = (next: number) => setChoice({ query, index: Math.max(0, Math.min(next, items.length - 1)) });
  const active = items[index];

  const rowId = (row: number) => `${id}-${row}`;
  const activeRowId = active ? rowId(index) : undefined;
  useEffect(() => {
    onActiveChange?.(activeRowId);
    return () => onActiveChange?.(undefined);
  }, [activeRowId, onActiveChange]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each newly active row is brought into view.
  useLayoutEffect(() => {
    activeRow.current?.scrollIntoView?.({ block: 'nearest' });
  }, [activeRowId]);

  const actions: Readonly<Record<string, () => void>> = {
    ArrowDown: () => activate(index + 1),
    ArrowUp: () => activate(index - 1),
    Enter: () => (active ? onChoose(active) : onClose()),
    Tab: () => (active ? onChoose(active) : onClose()),
    Escape: onClose,
  };
  useImperativeHandle(props.ref, () => ({
    handleKey(event) {
      const action = Object.hasOwn(actions, event.key) ? actions[event.key] : undefined;
      if (!action || event.ctrlKey || event.metaKey || event.altKey) return false;
      if (event.key === 'Enter' && active && props.isWritten?.(active)) return false;
      event.preventDefault();
      // Escape would also close whatever else listens for it.
      event.stopPropagation();
      action();
      return true;
    },
  }));

  const shown = items.slice(0, Math.max(rowsAtOnce, index + rowsAtOnce));
  return (
    <div className="menu composer-menu" role="listbox" aria-label={props.label}>
      {shown.map((item, row) => {
        const group = props.groupOf(item);
        const before = items[row - 1];
        return (
          <div key={props.keyOf(item)} role="presentation">
            {(!before || props.groupOf(before) !== group) && <p className="menu__head">{group}</p>}
            <button
              ref={row === index ? activeRow : undefined}
              id={rowId(row)}
              type="button"
              role="option"
              tabIndex={-1}
              aria-selected={row === index}
              className={row === index ? 'menu__item is-active' : 'menu__item'}
              onPointerMove={() => row === index || activate(row)}
              // The text keeps its focus and its caret.
              onPointerDown={(event) => event.preventDefault()}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => onChoose(item)}
            >
              {props.children(item)}
            </button>
          </div>
        );
      })}
      {!items.length && <p className="menu__head">{props.emptyText}</p>}
    </div>
  );
}
