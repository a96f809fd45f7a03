import { useCallback, useEffect, useRef } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { nextPageStep } from '../../app/replica/page-steps.js';
import { hear } from '../../app/ui/hear.js';
import { isModalLayerOpen } from '../../app/ui/presence-layer.js';
import { pressedKey } from '../../app/ui/pressed-key.js';
import { isEscapeTaken } from '../../app/ui/use-outside-dismiss.js';
import { isUnnamed } from '../../app/ui/write-ahead.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { isWrittenPrompt, writeOnInPrompt, writeSpaceInPrompt } from '../direct-generation/write-on-in-prompt.js';
import { promptElement } from '../flow/stage-elements.js';
import { selectionKey } from '../rules/effective-selection.js';
import { copyNodes, deleteSelection, pasteNodes, redo, selectAll, undo } from './vevavi-edits.js';

type OpenNode = (node: VevaviNode) => void;

/** The keys of the canvas, wherever the focus is. Answers how the start of a view move tells a held space bar. */
export function useVevaviKeys(context: VevaviContext, openNode: OpenNode): () => void {
  /** The card that opens when the space bar is let go, unless that serves to move the view meanwhile. */
  const openingNodeId = useRef<string>(undefined);
  const hasMovedView = useRef(false);

  const forget = useCallback(() => {
    openingNodeId.current = undefined;
  }, []);
  const consumeSpace = useCallback(() => {
    forget();
    hasMovedView.current = true;
  }, [forget]);

  useEffect(() => {
    let selectedBefore: string[] = [];
    let pointer: Point | undefined;
    /** Where the user is beside the canvas: keys belong to what was pressed or reached last, and text takes no focus. */
    let aside: Element | null = null;
    /** When a letter was typed that nobody takes. */
    let typedAt = Number.NEGATIVE_INFINITY;
    /** Leads the key to the prompt that lies open at the selected card, if it writes there. Answers whether it does. */
    const writeAtCard = (event: KeyboardEvent): boolean => {
      const selected = !aside && isForVevavi(context, event) && selectedNode(context, selectedBefore);
      const prompt = selected && promptElement(selected.id);
      if (!prompt || !isForPrompt(event, prompt)) return false;
      // A quick hand presses the next key before it has let go of the space bar.
      if (openingNodeId.current === selected.id) writeSpaceInPrompt(prompt);
      else writeOnInPrompt(prompt);
      forget();
      if (!prompt.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
      return true;
    };
    // The graph view selects a focused card on Enter and Space; the same press must not open a card as well.
    const onKeyDownCapture = (event: KeyboardEvent) => {
      const { target, repeat } = event;
      selectedBefore = context.view.getState().selectedNodeIds;
      if (!repeat) hasMovedView.current = false;
      const isAtCard = target === document.body || (target as Element).matches?.('.react-flow__node');
      if (isAtCard && writeAtCard(event)) {
        // The graph view would move the card, or take it out of the selection.
        event.stopPropagation();
        return;
      }
      if (isAtCard && event.key === 'Escape' && isEscapeTaken()) {
        // The graph view would take the card out of the selection, too.
        event.stopPropagation();
        window.dispatchEvent(new KeyboardEvent(event.type, event));
        return;
      }
      if (!isBareSpace(event) || !(target instanceof HTMLElement) || !target.matches(fields)) return;
      const isChoice = target.matches(choices);
      if (!isChoice && (event.isComposing || !context.stage.current?.querySelector(pointedGround))) return;
      // The graph view takes no note of keys in fields.
      window.dispatchEvent(new KeyboardEvent('keydown', { code: 'Space', repeat }));
      const isWriting = !repeat && (target.textContent || (target as HTMLInputElement).value);
      if (isChoice ? target.matches('select, [inputmode]') : !isWriting) event.preventDefault();
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (!isForVevavi(context, event)) return;
      if (writeAtCard(event)) return;
      if (isWritingKey(event) && event.timeStamp - typedAt < writingPauseMs) {
        typedAt = event.timeStamp;
        forget();
        event.preventDefault();
        return;
      }
      if (aside && isForCards(event, aside)) {
        const marksAll = hasPrimary(event) && isKey(event, 'a');
        if (marksAll) event.preventDefault();
        if (marksAll && aside.matches(talk)) getSelection()?.selectAllChildren(aside);
        // As in a name that cannot be changed just now.
        if (marksAll || isLetter(event)) typedAt = event.timeStamp;
        return;
      }
      const selected = selectedNode(context, selectedBefore);
      const isSpace = selected !== undefined && isBareSpace(event) && !context.view.getState().preview;
      if (isSpace) openingNodeId.current = event.repeat ? undefined : selected.id;
      const act =
        shortcut(context, event, pointer) ?? (event.key === 'Enter' && selected ? () => openNode(selected) : undefined);
      if (act || isSpace) event.preventDefault();
      else if (isLetter(event)) typedAt = event.timeStamp;
      if (act) void onceOpen(context, act);
    };
    const onKeyUp = (event: KeyboardEvent) => {
      if (event.key !== ' ') return;
      // It would press the button that was used last.
      if (hasMovedView.current) event.preventDefault();
      else if (event.target instanceof HTMLSelectElement) event.target.showPicker();
      const { conversation, view } = context;
      const { selectedNodeIds, preview } = view.getState();
      const node = conversation?.nodes.find(({ id }) => id === openingNodeId.current);
      forget();
      if (!node || selectionKey(selectedNodeIds) !== node.id || preview || isModalLayerOpen()) return;
      event.preventDefault();
      const prompt = promptElement(node.id);
      if (prompt && isWrittenPrompt(prompt)) writeSpaceInPrompt(prompt);
      else openNode(node);
    };
    const notePlace = ({ target }: Event) => {
      // Whoever closes a dialog goes on where they were.
      if (target instanceof Element && !isModalLayerOpen()) aside = target.closest(beside);
    };
    const onPointerDown = (event: PointerEvent) => {
      const { target } = event;
      typedAt = Number.NEGATIVE_INFINITY;
      notePlace(event);
      if (!(target instanceof Element) || target.closest(fields)) return;
      if (context.stage.current?.contains(target)) unmarkText();
    };
    const onPointerMove = ({ clientX: x, clientY: y }: PointerEvent) => {
      pointer = { x, y };
    };
    const first = hear(
      window,
      {
        keydown: onKeyDownCapture,
        pointerdown: onPointerDown,
        pointermove: onPointerMove,
        focusin: notePlace,
        drop: notePlace,
      },
      { capture: true },
    );
    const others = hear(window, { keydown: onKeyDown, keyup: onKeyUp, blur: forget });
    return () => {
      first();
      others();
    };
  }, [context, openNode, forget]);

  return consumeSpace;
}

/**
 * What writes in an open prompt when it is pressed at the card. Where nothing is written yet, only letters do. The Delete key
 * means the card: there is nothing behind the end of the text.
 */
function isForPrompt(event: KeyboardEvent, prompt: HTMLElement): boolean {
  const { key } = event;
  if (isLetter(event) || (key === 'Enter' && hasPrimary(event))) return true;
  return isWrittenPrompt(prompt) && /^(Enter|Backspace|Home|End|Arrow.*)$/.test(key);
}

/** Who has just chosen another canvas means that one with the next key, however soon it comes. */
async function onceOpen(context: VevaviContext, act: () => void): Promise<void> {
  const { replica, snapshot, flow: left } = context;
  if (!replica.opening && left) return act();
  await replica.opening;
  if (!left || context.snapshot?.activeVevaviId !== snapshot?.activeVevaviId) {
    // Cards are pasted into what the user sees, and nothing is seen before the graph view has begun.
    for (let frames = 0; frames < 60 && (!context.flow || context.flow === left); frames++) {
      await new Promise((resolve) => requestAnimationFrame(resolve));
    }
  }
  act();
}

/** Keys belong to the canvas while it shows and nobody writes, uses a button or copies a marked text. */
function isForVevavi(context: VevaviContext, event: KeyboardEvent): boolean {
  const { conversation, library } = context;
  if (!conversation || library.getState().libraryOpen || isModalLayerOpen()) return false;
  // Somebody else has used the key, but for the space bar, of which the graph view takes note at every press.
  if (event.defaultPrevented && event.key !== ' ') return false;
  const target = event.target instanceof Element ? event.target : undefined;
  if (target?.closest(fields) && !stepsCanvas(context, target, event) && !pastesIntoNewCanvas(target, event))
    return false;
  if (target?.closest(buttons) && !hasPrimary(event) && !isLetter(event)) return false;
  const copiesText = isKey(event, 'c') && hasPrimary(event) && !event.shiftKey && !getSelection()?.isCollapsed;
  return !copiesText;
}

/**
 * Browsers leave a text marked when something is pressed that cannot be marked, such as a card. The next copy would take
 * that text and not the cards. The end of the mark stays, because in the message it is the place for references.
 */
function unmarkText(): void {
  const selection = getSelection();
  if (selection && !selection.isCollapsed) selection.collapseToEnd();
}

/**
 * Where nothing was written, undo and redo mean the canvas. A message has kept the steps by now that are for what was entered
 * there. Those at a card are among the steps of the canvas, but whoever holds the keys there means its words alone.
 */
function stepsCanvas({ snapshot }: VevaviContext, target: Element, event: KeyboardEvent): boolean {
  const key = pressedKey(event);
  if (!hasPrimary(event) || event.altKey || !/^[zy]$/.test(key) || !target.matches(unwritten)) return false;
  const direction = key === 'z' && !event.shiftKey ? 'undo' : 'redo';
  const nodeId = target.closest<HTMLElement>('.node-bar')?.dataset.id;
  return !event.repeat || (nodeId !== undefined && nextPageStep(snapshot, direction)?.nodeId === nodeId);
}
const unwritten = '.composer__editor, .is-unwritten, .generation-bar :is(select, textarea)';

/** Whoever pastes right after making a canvas means that, and not its name. */
const pastesIntoNewCanvas = (target: Element, event: KeyboardEvent) =>
  isKey(event, 'v') && hasPrimary(event) && isUnnamed(target);

/** The conversation, what else is beside the canvas, and the border between them. */
const talk = '.turn, .agent-panel__timeline';
const beside = `${talk}, .agent-column, .agent-grip, .sidebar`;
/** Whoever is beside the canvas must not mark, open or delete anything there. Steps, copies and the hand can do no harm. */
const isForCards = (event: KeyboardEvent, aside: Element) =>
  hasPrimary(event) ? !/^[zycv]$/.test(pressedKey(event)) : aside.matches(talk) || !isKey(event, 'v');

const fields = 'input, select, textarea, [contenteditable="true"], [role="slider"]';
/** The canvas while the hand is there, unless one writes on a card. */
const pointedGround = '.react-flow__pane:hover:not(:focus-within)';
/** Fields in which nobody writes. */
const choices = 'select, input:is([inputmode], [type]:not([type="search"]))';
/**
 * Elements that have a use for some bare keys, but none for letters and shortcuts: whoever has just pressed one and undoes a
 * step means the canvas.
 */
const buttons = 'button, [role="button"]';

/** Who types at a card that is not open writes nothing, and must not open, delete or switch anything in the middle of it. */
const writingPauseMs = 1_000;
const isWritingKey = ({ key, altKey, metaKey, ctrlKey }: KeyboardEvent) =>
  !altKey && !metaKey && !ctrlKey && (key.length === 1 || key === 'Enter' || key === 'Backspace');
const isLetter = (event: KeyboardEvent) => isWritingKey(event) && /^\S$/u.test(event.key);

const isKey = (event: KeyboardEvent, key: string) => pressedKey(event) === key;
const hasPrimary = ({ metaKey, ctrlKey }: KeyboardEvent) => metaKey || ctrlKey;
const isBareSpace = (event: KeyboardEvent) =>
  event.key === ' ' && !event.altKey && !event.shiftKey && !hasPrimary(event);

/** The card that was selected alone before the key was pressed, and still is. */
function selectedNode({ conversation, view }: VevaviContext, selectedBefore: string[]): VevaviNode | undefined {
  const { selectedNodeIds } = view.getState();
  const isSame = selectionKey(selectedNodeIds) === selectionKey(selectedBefore);
  const [nodeId] = isSame && selectedNodeIds.length === 1 ? selectedNodeIds : [];
  return conversation?.nodes.find(({ id }) => id === nodeId);
}

/** Where the pointer is on the canvas, also on the bar of a card, but not on the tools of the canvas or beside it. */
function pointedPlace({ flow, stage }: VevaviContext, pointer: Point | undefined): Point | undefined {
  const isOnCanvas = stage.current?.querySelector('.react-flow:hover');
  return isOnCanvas && pointer ? flow?.screenToFlowPosition(pointer) : undefined;
}

/** What the key does, if anything. */
function shortcut(context: VevaviContext, event: KeyboardEvent, pointer?: Point): (() => void) | undefined {
  const { view } = context;
  const { selectedNodeIds, selectedEdgeIds, preview, promptCalledAt, interactionMode } = view.getState();
  const { altKey, shiftKey } = event;
  const primary = hasPrimary(event);
  if (event.key === 'Escape') {
    if (isEscapeTaken()) return undefined;
    const isPromptOpen = promptCalledAt && selectedNodeIds.some(promptElement);
    // The next key may mean the card, so that stays selected.
    if (isPromptOpen) view.update({ promptCalledAt: undefined });
    else view.selectNodes([]);
    return undefined;
  }
  if (event.key === 'Backspace' || event.key === 'Delete') {
    return selectedNodeIds.length || selectedEdgeIds.length ? () => void deleteSelection(context) : undefined;
  }
  if (isKey(event, 'v') && !primary && !altKey && !preview) {
    return () => view.update({ interactionMode: interactionMode === 'select' ? 'pan' : 'select' });
  }
  if (!primary) return undefined;
  if (isKey(event, 'a')) {
    return () => {
      unmarkText();
      selectAll(context);
    };
  }
  if (altKey) return undefined;
  if (isKey(event, 'z')) return () => void (shiftKey ? redo(context) : undo(context));
  if (shiftKey) return undefined;
  if (isKey(event, 'y')) return () => void redo(context);
  if (preview) return undefined;
  if (isKey(event, 'c') && selectedNodeIds.length) return () => void copyNodes(context, selectedNodeIds);
  if (isKey(event, 'v')) return () => void pasteNodes(context, pointedPlace(context, pointer));
  return undefined;
}
