import {
  type ComponentProps,
  type ReactNode,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { hear } from './hear.js';
import { stepOfKey } from './pressed-key.js';
import { TextSteps, type Typing } from './text-steps.js';

interface TextAreaProps extends ComponentProps<'textarea'> {
  value: string;
  /** What stood there before somebody began to write elsewhere. Undo leads back to it. */
  begunFrom?: string;
}

/**
 * A text area in which undo takes back one phrase after the other, as in a message. The browser's own takes back all that was
 * written since the last line began.
 */
export function TextArea({ value, begunFrom = value, ref, ...attributes }: TextAreaProps): ReactNode {
  const field = useRef<HTMLTextAreaElement>(null);
  const [steps] = useState(() => new TextSteps());
  useLayoutEffect(() => {
    if (!field.current || field.current.value === value) return;
    field.current.value = value;
    steps.beginWith(begunFrom);
    steps.write(value, value.length, 'letters');
  }, [value, begunFrom, steps]);
  useImperativeHandle(ref, () => field.current!, []);
  useEffect(() => (field.current ? hearSteps(field.current, steps) : undefined), [steps]);
  return <textarea {...attributes} ref={field} />;
}

function hearSteps(field: HTMLTextAreaElement, steps: TextSteps): () => void {
  const take = (direction: 'undo' | 'redo') => {
    const step = steps.take(direction);
    if (!step) return false;
    // React takes no note of a text that was set as the value.
    field.setRangeText(step.text, 0, field.value.length);
    field.setSelectionRange(step.caret, step.caret);
    if (field.scrollHeight > field.clientHeight) {
      // Browsers scroll to the caret only with the focus.
      field.blur();
      field.focus();
    }
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    return true;
  };
  return hear(field, {
    keydown(event) {
      const direction = event.isComposing ? undefined : stepOfKey(event);
      // With no step left in the text, the keys may mean what is around it.
      if (direction && take(direction)) event.preventDefault();
    },
    beforeinput(event) {
      if (!event.inputType.startsWith('history')) return;
      event.preventDefault();
      // Browsers ask the field that was written in last, wherever the focus is.
      if (document.activeElement === field) take(event.inputType === 'historyUndo' ? 'undo' : 'redo');
    },
    input: (event) => steps.write(field.value, field.selectionEnd, typingOf(event as InputEvent)),
    compositionend: () => steps.write(field.value, field.selectionEnd, 'letters'),
  });
}

function typingOf({ inputType, isComposing }: InputEvent): Typing | undefined {
  // What is dragged elsewhere in the text is on its way, like an unfinished word.
  if (isComposing || inputType === 'deleteByDrag') return 'composing';
  return /^insert(?:LineBreak|From|Replacement)|^deleteByCut/.test(inputType) ? undefined : 'letters';
}
