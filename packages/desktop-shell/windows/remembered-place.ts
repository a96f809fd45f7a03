import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WindowBounds } from '../browser/protocol.js';

export type Place = Pick<WindowBounds, 'left' | 'top' | 'width' | 'height'>;

/** Where the user has left a window, by the name that the application gives it. */
export function readPlace(profile: string, name: string): Place | undefined {
  const { left, top, width, height } = readNote(profile, name) as Place;
  const isPlace = [left, top, width, height].every(Number.isInteger) && width > 0 && height > 0;
  return isPlace ? { left, top, width, height } : undefined;
}

/** Whether the window filled its screen. Its place is then the one to which it goes back. */
export function wasMaximized(profile: string, name: string): boolean {
  return readNote(profile, name).maximized === true;
}

export function rememberPlace(profile: string, name: string, { left, top, width, height }: Place): void {
  writeNote(profile, name, { left, top, width, height });
}

export function rememberMaximized(profile: string, name: string): void {
  writeNote(profile, name, { ...readPlace(profile, name), maximized: true });
}

type Note = Partial<Place> & { maximized?: boolean };

function readNote(profile: string, name: string): Note {
  try {
    return (JSON.parse(readFileSync(placeFile(profile, name), 'utf8')) as Note | null) ?? {};
  } catch {
    // There is none yet, or the file is damaged. The window opens where a new one does.
    return {};
  }
}

/** What a crash leaves half written counts as no note. */
function writeNote(profile: string, name: string, note: Note): void {
  writeFileSync(placeFile(profile, name), JSON.stringify(note));
}

const placeFile = (profile: string, name: string) => join(profile, `window-place-${name}.json`);
