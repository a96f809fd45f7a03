import { Fragment, type ReactNode, type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { isRecord } from '../../../shared/values/is-record.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { plainText } from './plain-text.js';

/** The very words that a yes lets through: a command, the call of a script, what is typed into a page or remembered. */
export function wordsToAllow(input: unknown): string | undefined {
  if (!isRecord(input)) return undefined;
  const { command, words, entry, arguments: operands, value, values } = input;
  if (typeof command === 'string') return command;
  if (typeof words === 'string') return words;
  if (typeof entry === 'string') return [entry, ...listOf(operands).map(quoted)].join(' ');
  if (typeof value === 'string') return value;
  return listOf(values).join('\n') || undefined;
}

const listOf = (values: unknown) => (Array.isArray(values) ? values.map(String) : []);
const quoted = (operand: string) => (/^[\w./:=@%+,-]+$/.test(operand) ? operand : JSON.stringify(operand));

const blank = String.raw`(?:(?!\n)[\p{White_Space}\u115f\u1160\u2800\u3164\uffa0])`;
/** What would push the words behind it out of sight. */
const gaps = new RegExp(String.raw`(\n(?:${blank}*\n){3,}|${blank}{40,})`, 'u');

/** Shows the words whole. Only long emptiness is told in place of being drawn. */
export function CommandToAllow({ text, block }: { text: string; block: RefObject<HTMLPreElement | null> }): ReactNode {
  const { t } = useLocale();
  return (
    <pre ref={block} className="code" tabIndex={-1}>
      <i />
      {text.split(gaps).map((part, index) => {
        if (index % 2 === 0) return <Fragment key={index}>{plainText(part)}</Fragment>;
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
      <i />
    </pre>
  );
}

/** Brings the view and the keys there: the button that was pressed is about to go. */
export function goToBeginning(block: HTMLElement | null): void {
  block?.closest('section')?.scrollIntoView();
  block?.focus({ preventScroll: true });
}

/**
 * Whether the user can have read the text: the question fits into the view, or its beginning and its end have been there.
 * Without a text there is nothing to read.
 */
export function useSeenWhole(block: RefObject<HTMLElement | null>, text: string | undefined): boolean {
  const [seen, setSeen] = useState<string>();
  // Before it is painted: most questions are short, and their answers shall not flicker.
  useLayoutEffect(() => {
    const question = block.current?.closest('section');
    if (question && fitsIntoView(question)) setSeen(text);
  }, [block, text]);
  const isSeen = seen === text;
  useEffect(() => {
    if (isSeen) return;
    const ends = new Set<Element>(block.current?.querySelectorAll(':scope > i'));
    const observer = new IntersectionObserver((entries) => {
      for (const { target, isIntersecting } of entries) if (isIntersecting) ends.delete(target);
      if (ends.size === 0) setSeen(text);
    });
    for (const end of ends) observer.observe(end);
    return () => observer.disconnect();
  }, [block, text, isSeen]);
  return isSeen;
}

function fitsIntoView(question: HTMLElement): boolean {
  let view = question.parentElement;
  while (view && !/auto|scroll/.test(getComputedStyle(view).overflowY)) view = view.parentElement;
  const { clientHeight } = view ?? document.documentElement;
  // What is not drawn yet has no height.
  return question.offsetHeight > 0 && question.offsetHeight <= clientHeight;
}
