import { Fragment, type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { isRecord } from '../../../shared/values/is-record.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { plainText } from './plain-text.js';

/** The very words that a yes lets through: a command, the call of a script, what is typed into a page or remembered. */
export function wordsToAllow(input: unknown): string | undefined {
  if (!isRecord(input)) return undefined;
  const { command, words, entry, arguments: operands, value, values } = input;
  if (typeof command === 'string') return [command, ...programsOf(input)].join('\n\n');
  if (typeof words === 'string') return words;
  if (typeof entry === 'string') return [entry, ...listOf(operands).map(quoted)].join(' ');
  if (typeof value === 'string') return value;
  return listOf(values).join('\n') || undefined;
}

/** Programs of the project that the command runs. */
function programsOf({ elevation }: Record<string, unknown>): string[] {
  const programs = isRecord(elevation) && Array.isArray(elevation.programs) ? elevation.programs : [];
  return programs.filter(isRecord).map(({ path, text }) => `${path}:\n${text}`);
}

const listOf = (values: unknown) => (Array.isArray(values) ? values.map(String) : []);
const quoted = (operand: string) => (/^[\w./:=@%+,-]+$/.test(operand) ? operand : JSON.stringify(operand));

const blank = String.raw`(?:(?!\n)[\p{White_Space}\u115f\u1160\u2800\u3164\uffa0])`;
/** What would push the words behind it out of sight. */
const gaps = new RegExp(String.raw`(\n(?:${blank}*\n){3,}|${blank}{40,})`, 'u');

/** Parts that are seen as a whole when their end is in view. */
const parts = /[^\n]{1,160}\n*|\n+/gu;

/** Shows the words whole, with a mark behind every part. Only long emptiness is told in place of being drawn. */
export function CommandToAllow({ text, block }: { text: string; block: RefObject<HTMLPreElement | null> }): ReactNode {
  const { t } = useLocale();
  return (
    <pre ref={block} className="code" tabIndex={-1}>
      <i />
      {text.split(gaps).map((part, index) => {
        if (index % 2 === 0) {
          return (plainText(part).match(parts) ?? []).map((words, place) => (
            <Fragment key={`${index}.${place}`}>
              {words}
              <i />
            </Fragment>
          ));
        }
        const lines = part.split('\n').length - 2;
        const isLines = lines > 0;
        return (
          <Fragment key={index}>
            {isLines && '\n'}
            <span className="code__gap">
              {isLines
                ? t('agent.approval.emptyLines', { count: lines })
                : t('agent.approval.blanks', { count: [...part].length })}
            </span>
            {isLines && '\n'}
          </Fragment>
        );
      })}
    </pre>
  );
}

/** Milliseconds: what flies past in less, on the way to the end, nobody has seen. */
const glance = 200;

/**
 * Whether the user can have read the text: the question fits into the view, or every part of it has been there. Who jumps to its
 * end has not seen what may be hidden in the middle. Without a text there is nothing to read.
 */
export function useSeenWhole(
  block: RefObject<HTMLElement | null>,
  text: string | undefined,
): { isSeen: boolean; readOn(): void } {
  const [seen, setSeen] = useState<string>();
  const unseen = useRef(new Set<Element>());
  // Before it is painted: most questions are short, and their answers shall not flicker.
  useLayoutEffect(() => {
    const question = block.current?.closest('section');
    if (question && fitsIntoView(question)) setSeen(text);
  }, [block, text]);
  const isSeen = seen === text;
  useEffect(() => {
    if (isSeen) return;
    const marks = new Set<Element>(block.current?.querySelectorAll(':scope > i'));
    unseen.current = marks;
    /** Since when each is in view. */
    const inView = new Map<Element, number>();
    const look = (now: number) => {
      for (const [mark, since] of inView) if (now - since >= glance) marks.delete(mark);
      if (marks.size === 0) setSeen(text);
    };
    const begun = performance.now();
    const observer = new IntersectionObserver((entries) => {
      // Nobody scrolls before that.
      const isBeginning = performance.now() - begun < glance;
      if (!isBeginning) look(entries[0]!.time);
      for (const { target, isIntersecting, time } of entries) {
        if (isIntersecting) inView.set(target, isBeginning ? 0 : time);
        else inView.delete(target);
      }
      if (isBeginning) look(Infinity);
      else setTimeout(() => look(performance.now()), glance);
    });
    for (const mark of marks) observer.observe(mark);
    return () => observer.disconnect();
  }, [block, text, isSeen]);
  /** Brings the view and the keys to what comes next: the button that was pressed is about to go. */
  const readOn = () => {
    const [next] = unseen.current;
    if (next === block.current?.firstElementChild) next?.closest('section')?.scrollIntoView();
    else next?.scrollIntoView({ block: 'center' });
    block.current?.focus({ preventScroll: true });
  };
  return { isSeen, readOn };
}

function fitsIntoView(question: HTMLElement): boolean {
  let view = question.parentElement;
  while (view && !/auto|scroll/.test(getComputedStyle(view).overflowY)) view = view.parentElement;
  const { clientHeight } = view ?? document.documentElement;
  // What is not drawn yet has no height.
  return question.offsetHeight > 0 && question.offsetHeight <= clientHeight;
}
