/*
 * Shows the references of a card as chips and lets the user add, remove and reorder them. The
 * lists belong to the caller: each change goes out through a callback, and the chips follow when
 * new props arrive. A further reference is chosen either in the popover or by pressing its card on
 * the canvas while the popover is open; both ways end in the same function. Only whether the list
 * is open, and which chip is dragged over which, is kept here.
 */
import { type DragEvent, type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { ReferencePicture } from '../../agent/references/reference-picture.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { hear } from '../../app/ui/hear.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { useContainerOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import type { ReferenceInput } from '../context/node-bar-inputs.js';
import { referenceDisplayTitle } from '../rules/reference-nodes.js';
import { BarPopover } from './bar-popover.js';

/**
 * The drag carries the id under this type, but the drop handler takes it from the ref and does not
 * read it back.
 */
const dragType = 'application/x-ambrel-reference';

type ReferencesProps = Pick<
  ReferenceInput,
  'referenceNodes' | 'referenceCandidates' | 'onAddReference' | 'onRemoveReference'
> & {
  /**
   * Without it a press on a chip does nothing, and its label is the bare title.
   */
  onInsert?(nodeId: string): void;
  /**
   * Gets all ids in their new order, not just the one that moved. Without it the chips cannot be
   * dragged.
   */
  onReorder?(nodeIds: string[]): void;
  /** References that the chosen model does not use. */
  unused?: { ids: ReadonlySet<string>; model: string };
  /** Only one list of a bar is open at a time. */
  onOpen?(): void;
  /** Stands before them. */
  children?: ReactNode;
};

/** The cards from which something is made, and the way to further ones. */
export function References(props: ReferencesProps): ReactNode {
  const { referenceNodes, referenceCandidates, onAddReference, children } = props;
  const { t } = useLocale();
  const area = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  const choose = (nodeId: string) => {
    onAddReference(nodeId);
    close();
  };
  // As an effect event it reads the candidates of the latest render, though the listeners are set
  // only when the list opens or closes. Presses on anything but a candidate's card pass through
  // untouched.
  const press = useEffectEvent((event: MouseEvent) => {
    const card = (event.target as Element).closest<HTMLElement>('.react-flow__node')?.dataset.id;
    if (event.button !== 0 || !referenceCandidates.some(({ id }) => id === card)) return;
    // The canvas would select the card, and the prompt would go away.
    event.preventDefault();
    event.stopImmediatePropagation();
    // Both events are held back, but only the click chooses. Choosing at pointerdown would close
    // the list and take the listeners away, and the click that follows would reach the canvas.
    if (event.type === 'click') choose(card!);
  });
  // Listening on the window in the capture phase comes before the handlers of the canvas below it.
  useEffect(() => (open ? hear(window, { pointerdown: press, click: press }, { capture: true }) : undefined), [open]);
  useContainerOutsideDismiss({ enabled: open, containerRef: area, onOutsideDismiss: close, pointerCapture: true });
  return (
    <div ref={area} className="note row generation-bar__references">
      {children}
      {(referenceNodes.length > 0 || referenceCandidates.length > 0) && t('directGeneration.referenceLabel')}
      <ReferenceChips {...props} />
      {referenceCandidates.length > 0 && (
        <IconButton
          icon="plus"
          label={t('directGeneration.addReference')}
          small
          aria-expanded={open}
          onClick={() => {
            // The callback runs at each press of the button, also at the one that closes the list.
            setOpen(!open);
            props.onOpen?.();
          }}
        />
      )}
      <BarPopover
        open={open}
        label="directGeneration.referencePicker"
        heading="directGeneration.referencePickerTitle"
        onClose={close}
      >
        {() =>
          referenceCandidates.map((node) => (
            <button key={node.id} type="button" className="menu__item" onClick={() => choose(node.id)}>
              <ReferencePicture reference={pictureOf(node)} />
              <span className="cut">{referenceDisplayTitle(node, t)}</span>
            </button>
          ))
        }
      </BarPopover>
    </div>
  );
}

function ReferenceChips({
  referenceNodes,
  unused,
  onInsert,
  onReorder,
  onRemoveReference,
}: ReferencesProps): ReactNode {
  const { t } = useLocale();
  // The browser shows the data of a drag only once it has been dropped.
  const dragged = useRef<string>(undefined);
  const [targetId, setTargetId] = useState<string>();
  const ids = referenceNodes.map(({ id }) => id);
  const canReorder = onReorder !== undefined && ids.length > 1;
  // Puts the chip at the index that the target had before the move, in either direction: with a,
  // b, c, moving a to 2 gives b, c, a, and moving c to 0 gives c, a, b.
  const move = (id: string | undefined, to: number) => {
    // Alt and the left arrow at the first chip ask for -1, and a chip dropped on itself finds its
    // own id. Neither reports a new order.
    if (!canReorder || id === undefined || to < 0 || to >= ids.length || ids[to] === id) return;
    const order = ids.filter((other) => other !== id);
    order.splice(to, 0, id);
    onReorder(order);
  };
  // Runs at the drop and again at the end of the drag, which also comes when the drag is broken
  // off. A second run changes nothing.
  const end = () => {
    dragged.current = undefined;
    setTargetId(undefined);
  };
  const chipEvents = (id: string, index: number) => ({
    draggable: canReorder,
    onDragStart({ dataTransfer }: DragEvent) {
      dragged.current = id;
      dataTransfer.effectAllowed = 'move';
      dataTransfer.setData(dragType, id);
    },
    onDragOver(event: DragEvent) {
      // A drag that did not start at these chips, such as a file, is not accepted as a drop. For
      // one of their own, the default must be prevented, or the browser would send no drop event.
      if (dragged.current === undefined) return;
      event.preventDefault();
      setTargetId(id);
    },
    onDrop(event: DragEvent) {
      event.preventDefault();
      move(dragged.current, index);
      end();
    },
    onDragEnd: end,
    // Sits on the list item, so the keys work from both buttons of a chip. Without Alt, or with
    // another key, the step is undefined and the key keeps its usual effect.
    onKeyDown(event: KeyboardEvent) {
      const step = event.altKey ? { ArrowLeft: -1, ArrowRight: 1 }[event.key] : undefined;
      if (!step) return;
      event.preventDefault();
      move(id, index + step);
    },
  });
  if (!ids.length) return null;
  return (
    <ul className="reference-chips" aria-label={t('directGeneration.references')}>
      {referenceNodes.map((node, index) => {
        const title = referenceDisplayTitle(node, t);
        const use = onInsert ? t('directGeneration.reorderReference', { title }) : title;
        const notBy = unused?.ids.has(node.id) ? unused : undefined;
        // The note on the model wraps the usual words, so an unused reference still says what a
        // press on it does.
        const description = notBy ? t('directGeneration.unusedReference', { model: notBy.model, use }) : use;
        const classes = [targetId === node.id && 'is-target', notBy && 'is-unused'].filter(Boolean).join(' ');
        return (
          <li key={node.id} className={classes} {...chipEvents(node.id, index)}>
            <button
              type="button"
              className="chip"
              title={description}
              aria-label={description}
              onClick={() => onInsert?.(node.id)}
            >
              <ReferencePicture reference={pictureOf(node)} />
              <span className="cut">{title}</span>
            </button>
            <IconButton
              icon="close"
              label={t('directGeneration.removeReference', { title })}
              small
              onClick={() => onRemoveReference(node.id)}
            />
          </li>
        );
      })}
    </ul>
  );
}

/** What a reference looks like, in a chip and in the text. */
export function pictureOf({ id, data }: VevaviNode) {
  // Takes the first item that has a preview, even if others stand before it. If none has one, the
  // first item still gives its kind and id; a card without items gives only the token.
  const items = data.items ?? [];
  const item = items.find(({ previewUrl }) => previewUrl) ?? items[0];
  return { token: id, previewUrl: item?.previewUrl, previewKind: item?.kind, previewItemId: item?.id };
}
