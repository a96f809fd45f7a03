import {
  type HTMLAttributes,
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react';
import { hear } from '../../app/ui/hear.js';
import { stepOfKey } from '../../app/ui/pressed-key.js';
import type { ComposerReference } from '../references/composer-reference.js';
import { copySelection, pastedText } from './composer-clipboard.js';
import type { Typing } from './composer-drafts.js';
import {
  caretOffset,
  chipBesideCaret,
  composerFragment,
  leaveChips,
  placeCaret,
  type SkillChip,
  selectedText,
  serializeComposer,
  textOffset,
  tidyComposer,
} from './serialize-composer.js';

export interface ComposerEditorHandle {
  /** Puts the caret at the offset, or else at the end. */
  focus(offset?: number): void;
}

export interface ComposerEditorProps {
  text: string;
  /** Where the caret belongs when the text was changed from outside. */
  caret: number;
  skill?: SkillChip;
  references: ComposerReference[];
  editable: boolean;
  placeholder?: string;
  /** Name and, while a menu is open, its active row. */
  aria: HTMLAttributes<HTMLElement>;
  ref: Ref<ComposerEditorHandle>;
  onChange(text: string, caret: number, typing: Typing): void;
  /** Something pasted, dropped or a line break, in place of what is selected. */
  onInsert(inserted: string, place: { start: number; end: number }): void;
  /** Both answer whether the step is for this text: the key is left to others if not. */
  onUndo(): boolean;
  onRedo(): boolean;
  /** Keys that do not belong to an input method. */
  onKeyDown?(event: KeyboardEvent): void;
}

/** The text of a message, in which cards and skills stand as chips. React leaves its inside alone. */
export function ComposerEditor(props: ComposerEditorProps): ReactNode {
  const { text, caret, skill, references, editable } = props;
  const element = useRef<HTMLDivElement>(null);
  const composing = useRef(false);
  const leftAt = useRef(Number.POSITIVE_INFINITY);

  // A card can get another title, and skills have no names before they are read.
  const chips = [skill?.title, ...references.map(({ token, title }) => `${token}\0${title}`)].join('\n');
  const drawnChips = useRef('');
  useLayoutEffect(() => {
    const editor = element.current;
    if (!editor || composing.current) return;
    // What the user types is there already; drawing it again would disturb the caret.
    if (serializeComposer(editor) === text && drawnChips.current === chips) return;
    drawnChips.current = chips;
    const { scrollTop } = editor;
    editor.replaceChildren(composerFragment(text, references, skill));
    editor.scrollTop = scrollTop;
    if (document.activeElement === editor) placeCaret(editor, caret);
  });

  const report = () => {
    const editor = element.current;
    if (!editor) return;
    if (!composing.current) tidyComposer(editor);
    props.onChange(serializeComposer(editor), caretOffset(editor), composing.current ? 'composing' : 'letters');
  };
  const insert = (inserted: string) => {
    if (element.current && inserted) props.onInsert(inserted, selectedText(element.current));
  };
  const drop = (event: InputEvent, dropped: string) => {
    const [target] = event.getTargetRanges();
    if (!element.current || !target || !dropped) return;
    const start = textOffset(element.current, target.startContainer, target.startOffset);
    props.onInsert(dropped, { start, end: start });
  };

  useImperativeHandle(props.ref, () => ({
    focus(offset = Number.POSITIVE_INFINITY) {
      if (!element.current) return;
      element.current.focus();
      placeCaret(element.current, offset);
    },
  }));

  const beforeinput = useEffectEvent((event: InputEvent) => {
    if (/^insert(?:Paragraph|LineBreak)$/.test(event.inputType)) insert('\n');
    else if (event.inputType === 'insertFromDrop' && event.dataTransfer) drop(event, pastedText(event.dataTransfer));
    else if (event.inputType.startsWith('history')) {
      // Browsers ask the editor that was written in last, wherever the focus is.
      if (document.activeElement === element.current) props[event.inputType === 'historyUndo' ? 'onUndo' : 'onRedo']();
    } else if (!event.inputType.startsWith('format')) return;
    event.preventDefault();
  });
  // React has no event of its own for what is about to be written.
  useEffect(() => hear(element.current, { beforeinput }), []);

  const onKeyDown = (event: KeyboardEvent) => {
    // The Enter that takes over a word of an input method belongs to that word.
    if (event.isComposing || event.keyCode === 229) return;
    const direction = stepOfKey(event);
    if (direction) {
      if (props[direction === 'undo' ? 'onUndo' : 'onRedo']()) event.preventDefault();
      return;
    }
    if (event.key === 'Backspace' && element.current) tidyComposer(element.current);
    const chip = element.current && chipBesideCaret(element.current, event.key);
    if (chip) {
      event.preventDefault();
      props.onInsert('', chip);
      return;
    }
    props.onKeyDown?.(event);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: no text area holds chips.
    <div
      ref={element}
      className="composer__editor"
      dir="auto"
      contentEditable={editable}
      suppressContentEditableWarning
      role="textbox"
      aria-multiline="true"
      aria-disabled={!editable || undefined}
      aria-placeholder={props.placeholder}
      data-placeholder={props.placeholder}
      tabIndex={0}
      spellCheck={false}
      {...props.aria}
      onInput={report}
      onBlur={({ currentTarget }) => {
        leftAt.current = caretOffset(currentTarget);
      }}
      onFocus={({ currentTarget }) => {
        // Browsers begin at the front when the focus comes back from another field.
        const isAtFront = getSelection()?.isCollapsed && caretOffset(currentTarget) === 0;
        if (isAtFront) placeCaret(currentTarget, leftAt.current);
      }}
      onClick={({ currentTarget, target, clientX }) => leaveChips(currentTarget, target as Element, clientX)}
      onCompositionStart={() => {
        composing.current = true;
      }}
      onCompositionEnd={() => {
        composing.current = false;
        report();
      }}
      onCopy={(event) => void copySelection(event.nativeEvent)}
      onCut={(event) => {
        if (element.current && copySelection(event.nativeEvent)) props.onInsert('', selectedText(element.current));
      }}
      onPaste={(event) => {
        event.preventDefault();
        insert(pastedText(event.clipboardData));
      }}
      onKeyDown={(event) => onKeyDown(event.nativeEvent)}
    />
  );
}
