/**
 * The name of a pressed key in small letters, as shortcuts know it. A keyboard that writes no Latin letters is asked for
 * the key's place: Russian "я" and Greek "ζ" stand where others have the Z. What writes Latin says by itself which is meant,
 * wherever it has that letter.
 */
export function pressedKey({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  const isForeignLetter = /^[\p{L}\p{M}]/u.test(key) && !/^\p{Script=Latin}/u.test(key);
  return (isForeignLetter && code.startsWith('Key') ? code.slice('Key'.length) : key).toLowerCase();
}

type KeyPress = Pick<
  KeyboardEvent,
  'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'defaultPrevented'
>;

/** Which step the keys mean, unless somebody else has used them. */
export function stepOfKey(event: KeyPress): 'undo' | 'redo' | undefined {
  if (!(event.ctrlKey || event.metaKey) || event.altKey || event.defaultPrevented) return undefined;
  const key = pressedKey(event);
  if (key === 'z') return event.shiftKey ? 'redo' : 'undo';
  return key === 'y' ? 'redo' : undefined;
}
