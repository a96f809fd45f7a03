/** Marks that turn the direction of writing, or that only a program reads. */
const unseen = /[\p{Bidi_Control}\u00ad\u200b\u2060-\u206f\ufeff\u{e0000}-\u{e0fff}]|(?![\n\t])\p{Cc}/gu;

/**
 * Whoever says yes must see what will happen. Marks that nobody sees could show a path or a command as another one, or tell
 * the agent something else than the user, so they are written out.
 */
export function plainText(text: string): string {
  return text.replace(unseen, (mark) => `\\u${mark.codePointAt(0)?.toString(16).padStart(4, '0')}`);
}
