import { parse } from 'node:path';

/** "film.mp4", "film (2).mp4", "film (3).mp4" and so on; whoever finds none free among them gives up. */
export function* bracketedNames(fileName: string): Generator<string> {
  yield fileName;
  const { name, ext } = parse(fileName);
  for (let number = 2; number <= 10_000; number += 1) yield `${name} (${number})${ext}`;
}
