import { type CSSProperties, memo, type ReactNode } from 'react';
import { type WrittenLine, type WrittenWords, writtenLines } from '../../../shared/vevavi/written-lines.js';
import { textLanguage } from '../../app/locale/text-language.js';

/** More lines than a card shows that finds its own size, so that the style sheet says that some are left out. */
const mostLines = 10;
/** More lines than fit on the largest card. */
const mostLinesOfLargeCard = 60;

/** What is written on a card. It only shows: links and pictures are their words. */
export const WrittenText = memo(function WrittenText({
  text,
  userSized,
}: {
  text: string;
  userSized: boolean;
}): ReactNode {
  const lines = writtenLines(text, userSized ? mostLinesOfLargeCard : mostLines);
  return (
    <div className="creative-node__text" lang={textLanguage(text)}>
      {lines.map((line, index) => (
        <WrittenLineView key={index} line={line} />
      ))}
    </div>
  );
});

function WrittenLineView({ line }: { line: WrittenLine }): ReactNode {
  const { kind, words, marker, depth, apart } = line;
  const classes = [`written-${kind}`, apart && 'is-apart'].filter(Boolean).join(' ');
  return (
    <p
      className={classes}
      dir="auto"
      data-marker={marker}
      style={depth ? ({ '--depth': depth } as CSSProperties) : undefined}
    >
      {drawWords(words)}
    </p>
  );
}

function drawWords(words: WrittenWords): ReactNode[] {
  return words.map((word, index) => {
    if (typeof word === 'string') return word;
    const Mark = word.mark;
    return <Mark key={index}>{drawWords(word.words)}</Mark>;
  });
}
