import { pageStorage } from '../../app/bridge/page-storage.js';

/** What somebody has written into a card, and what the card said when they began. */
export interface Writing {
  text: string;
  over: string;
}

const storageKey = 'ambrel-desktop-unsaved-texts';

function readAll(): Partial<Record<string, Writing>> {
  try {
    return JSON.parse(pageStorage.read(storageKey) ?? '{}');
  } catch {
    return {};
  }
}

/** Texts that are not in their cards yet, by card. They outlive the window, whatever closes it. */
export const unsavedTexts = {
  read(nodeId: string): Writing | undefined {
    return readAll()[nodeId];
  },

  keep(nodeId: string, writing: Writing): void {
    pageStorage.write(storageKey, JSON.stringify({ ...readAll(), [nodeId]: writing }));
  },

  forget(nodeId: string): void {
    const { [nodeId]: saved, ...others } = readAll();
    if (saved) pageStorage.write(storageKey, JSON.stringify(others));
  },
};
