/*
 * Shows a text as an ordered list when each non-empty line is numbered, and as one paragraph
 * otherwise, with bold and code marked in both.
 */
import type { ReactNode } from 'react';

const step = /^\d+\.\s+(.+)$/;

/** Steps where every line is one, else a paragraph. */
export function SkillHowToUse({ text }: { text: string }): ReactNode {
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  // A line without a number adds nothing, so fewer steps than lines means mixed text.
  const steps = lines.flatMap((line) => step.exec(line)?.[1] ?? []);
  if (steps.length === 0 || steps.length < lines.length) return <p className="skill-how">{emphasised(text)}</p>;
  return (
    <ol className="skill-how">
      {steps.map((each, index) => (
        <li key={index}>{emphasised(each)}</li>
      ))}
    </ol>
  );
}

/** Every second piece is marked. */
function emphasised(text: string): ReactNode[] {
  // The capture group keeps the marked pieces in the result, at odd indexes even when the text
  // starts with one.
  return text.split(/(\*\*.+?\*\*|`[^`]+`)/).map((piece, index) => {
    if (index % 2 === 0) return piece;
    return piece.startsWith('`') ? (
      <code key={index}>{piece.slice(1, -1)}</code>
    ) : (
      <strong key={index}>{piece.slice(2, -2)}</strong>
    );
  });
}
