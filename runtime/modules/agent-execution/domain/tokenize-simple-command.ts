/**
 * The words of a shell command that does one thing with fixed words. Nothing for any other: one with substitutions,
 * patterns, redirections, several commands or several lines, or with a quote that does not end.
 */
export function tokenizeSimpleCommand(command: string): string[] | undefined {
  // Refused in quotes too, where some of them would be harmless.
  if (/[$`\n\r]/.test(command)) return undefined;
  const words: string[] = [];
  let word: string | undefined;
  let quote: string | undefined;
  for (let index = 0; index < command.length; index += 1) {
    const character = command[index]!;
    if (character === quote) {
      quote = undefined;
    } else if (character === '\\' && quote !== "'") {
      index += 1;
      if (index === command.length) return undefined;
      word = (word ?? '') + command[index];
    } else if (quote) {
      word += character;
    } else if (character === "'" || character === '"') {
      quote = character;
      word ??= ''; // Quotes with nothing in them are a word as well.
    } else if (/\s/.test(character)) {
      if (word !== undefined) words.push(word);
      word = undefined;
    } else if (/[;&|<>()*?[\]{}]/.test(character)) {
      return undefined;
    } else {
      word = (word ?? '') + character;
    }
  }
  if (quote) return undefined;
  return word === undefined ? words : [...words, word];
}
