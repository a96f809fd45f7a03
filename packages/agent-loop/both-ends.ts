/** Cuts a long text in its middle: results often name their outcome last. */
export function bothEnds(text: string, longest: number, omission = '[…]'): string {
  if (text.length <= longest) return text;
  const half = Math.max(1, Math.ceil(longest / 2));
  return `${text.slice(0, half)}\n${omission}\n${text.slice(-half)}`;
}
