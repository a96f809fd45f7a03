/**
 * The name of a pressed key in small letters, as shortcuts know it. A keyboard that writes no Latin letters is asked for
 * the key's place: Russian "я" and Greek "ζ" stand where others have the Z. What writes Latin says by itself which is meant,
 * wherever it has that letter.
 */
export function pressedKey({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  const isForeignLetter = /^[\p{L}\p{M}]/u.test(key) && !/^\p{Script=Latin}/u.test(key);
  return (isForeignLetter && code.startsWith('Key') ? code.slice('Key'.length) : key).toLowerCase();
}
