// First of all imports: every other style sheet builds on these.
import '../styles/tokens.css';
import '../styles/base.css';
import '../styles/high-contrast.css';
import type { ComponentType } from 'react';
import { appearanceStore } from '../bridge/appearance-store.js';
import { earlyAuthSnapshot } from '../bridge/early-auth-snapshot.js';
import { keptTexts } from '../bridge/kept-texts.js';
import { installRendererErrorLogging } from '../errors/report-client-error.js';
import { keepWriting } from '../ui/keep-writing.js';
import { type RendererWindowKind, rendererWindow } from './renderer-window.js';

/** Each window loads its own screens only. */
const contents: Readonly<Record<RendererWindowKind, () => Promise<ComponentType>>> = {
  main: async () => (await import('../../vevavi/window/workspace-window.js')).WorkspaceWindow,
  settings: async () => (await import('../../screens/settings/settings-window.js')).SettingsWindow,
  upgrade: async () => (await import('../../screens/upgrade/desktop-upgrade-window-root.js')).DesktopUpgradeWindowRoot,
};

/**
 * Turns the page into one of the three windows. The first paint waits for this file alone, so it imports little: an empty
 * window in the user's appearance stands there while the rest is loaded.
 */
export async function bootRenderer(): Promise<void> {
  appearanceStore.follow();
  const shown = rendererWindow(window.location.search);
  if (shown.platform) document.documentElement.dataset.platform = shown.platform;
  installRendererErrorLogging(shown.name);
  keepKeysInLists();
  keepWriting();
  if (shown.kind !== 'upgrade') void earlyAuthSnapshot.ask();
  const [{ mountWindow }, Content] = await Promise.all([
    import('./mount-window.js'),
    contents[shown.kind](),
    shown.kind !== 'upgrade' && keptTexts.open(),
  ]);
  mountWindow(shown, Content);
}

/**
 * The list of a `select` is part of the page, so its keys reach the page too. Escape is to close the list alone, not also the
 * bar or dialog below it, and the canvas has no use for the arrows.
 */
function keepKeysInLists(): void {
  if (!CSS.supports('selector(select:open)')) return;
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target instanceof Element && event.target.closest('select:open')) event.stopPropagation();
  };
  window.addEventListener('keydown', onKeyDown, { capture: true });
}
