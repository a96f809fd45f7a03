/**
 * Whoever says yes must see what will happen. Marks that turn the direction of writing could show a path or a command as
 * another one, so they are written out.
 */
export function plainText(text: string): string {
  return text.replace(/\p{Bidi_Control}/gu, (mark) => `\\u${mark.charCodeAt(0).toString(16).padStart(4, '0')}`);
}
