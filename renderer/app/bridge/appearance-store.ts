import { pageStorage } from './page-storage.js';

export type AppearanceChoice = 'system' | 'light' | 'dark';
export type Theme = 'light' | 'dark';

const storageKey = 'ambrel-desktop-theme';

/** Absent where the page has no media queries; `system` is light there. */
const systemIsDark = () => window.matchMedia?.('(prefers-color-scheme: dark)');

export const appearanceStore = {
  read(): AppearanceChoice {
    const stored = pageStorage.read(storageKey);
    return stored === 'light' || stored === 'dark' ? stored : 'system';
  },

  resolve(choice: AppearanceChoice): Theme {
    if (choice !== 'system') return choice;
    return systemIsDark()?.matches ? 'dark' : 'light';
  },

  apply(theme: Theme): void {
    const root = globalThis.document?.documentElement;
    if (!root) return;
    root.dataset.theme = theme;
    root.style.colorScheme = theme;
  },

  choose(choice: AppearanceChoice): void {
    this.apply(this.resolve(choice));
    pageStorage.write(storageKey, choice);
  },

  /** Applies the stored choice, now and whenever another window or the operating system changes what it means. */
  follow(): void {
    const applyStored = () => this.apply(this.resolve(this.read()));
    applyStored();
    pageStorage.follow(storageKey, applyStored);
    systemIsDark()?.addEventListener('change', () => {
      if (this.read() === 'system') applyStored();
    });
  },
};
