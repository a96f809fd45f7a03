const unseen = new RegExp(
  [
    // Marks that turn the direction of writing, or that only a program reads.
    String.raw`[\p{Bidi_Control}\u00ad\u034f\u17b4\u17b5\u180b-\u180f\u200b\u2060-\u206f\ufeff\u{e0000}-\u{e0fff}]`,
    String.raw`(?![\n\t])\p{Cc}`,
    // Emoji and some scripts join signs with up to two of these. More of them are a message of their own.
    String.raw`(?<=[\u200c\u200d\ufe00-\ufe0f]{2})[\u200c\u200d\ufe00-\ufe0f]`,
    // Accents in a heap cover the lines around them.
    String.raw`(?<=\p{M}{4})\p{M}`,
  ].join('|'),
  'gu',
);

/**
 * Whoever says yes must see what will happen. Marks that nobody sees could show a path or a command as another one, or tell
 * the agent something else than the user, so they are written out.
 */
export function plainText(text: string): string {
  return text.replace(unseen, (mark) => `\\u${mark.codePointAt(0)?.toString(16).padStart(4, '0')}`);
}
