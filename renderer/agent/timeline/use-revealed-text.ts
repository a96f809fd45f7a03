import { useEffect, useState } from 'react';
import { usePrefersReducedMotion } from '../../app/ui/use-prefers-reduced-motion.js';

/**
 * How large a part of what is still hidden appears with each frame: one in so many is a fifth of a second behind at
 * most times.
 */
const pace = 10;
const letter = /[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}\p{N}]/u;
const longestWord = 24;

/**
 * Whole words where there are words: a half one may have to move to the next line. Never half of a character.
 */
export function nextRevealedLength(text: string, shown: number): number {
  const wanted = shown + Math.max(1, Math.ceil((text.length - shown) / pace));
  let end = wanted;
  while (end < text.length && end - wanted < longestWord && isInWord(text, end)) end += 1;
  return Math.min(end, text.length);
}

function isInWord(text: string, place: number): boolean {
  const code = text.charCodeAt(place);
  if (code >= 0xdc00 && code <= 0xdfff) return true;
  return letter.test(text.charAt(place - 1)) && letter.test(text.charAt(place));
}

/**
 * Models and networks deliver in bursts. Shown evenly, an answer can be read while it grows. What is there from the start
 * is shown at once, and so is the rest when the answer is complete.
 */
export function useRevealedText(text: string, growing: boolean): string {
  const reducedMotion = usePrefersReducedMotion();
  const [length, setLength] = useState(text.length);
  const isBehind = growing && !reducedMotion && length < text.length;
  useEffect(() => {
    if (!isBehind) {
      setLength(text.length);
      return;
    }
    const frame = requestAnimationFrame(() => setLength(nextRevealedLength(text, length)));
    return () => cancelAnimationFrame(frame);
  }, [isBehind, text, length]);
  return isBehind ? text.slice(0, length) : text;
}
