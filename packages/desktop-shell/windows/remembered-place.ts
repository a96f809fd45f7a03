import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WindowBounds } from '../browser/protocol.js';

export type Place = Pick<WindowBounds, 'left' | 'top' | 'width' | 'height'>;

/** Where the user has left a window, by the name that the application gives it. */
export function readPlace(profile: string, name: string): Place | undefined {
  try {
    const { left, top, width, height } = JSON.parse(readFileSync(placeFile(profile, name), 'utf8')) as Place;
    const isPlace = [left, top, width, height].every(Number.isInteger) && width > 0 && height > 0;
    return isPlace ? { left, top, width, height } : undefined;
  } catch {
    // There is none yet, or the file is damaged. The window opens where a new one does.
    return undefined;
  }
}

/** In one step: a crash leaves the old place or the new one. */
export function rememberPlace(profile: string, name: string, { left, top, width, height }: Place): void {
  const file = placeFile(profile, name);
  writeFileSync(`${file}.new`, JSON.stringify({ left, top, width, height }));
  renameSync(`${file}.new`, file);
}

const placeFile = (profile: string, name: string) => join(profile, `window-place-${name}.json`);
