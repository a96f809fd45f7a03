/*
 * Starts the renderer in an ordinary browser page on top of a fake bridge, steered by the query
 * string. Theme and locale are written to local storage and the scene's bridge is installed before
 * anything is drawn, because either the whole renderer or a single specimen then starts on top of
 * them.
 */
import { type ComponentType, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { bootRenderer } from '../app/boot/boot-renderer.js';
import { appearanceStore } from '../app/bridge/appearance-store.js';
import { LocaleProvider } from '../app/locale/locale-provider.js';
import type { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';
import { previewScenes } from './preview-scenes.js';

declare global {
  interface Window {
    /** The bridge, to be used from the console: `preview.push({ type: 'snapshot.changed', … })`. */
    preview?: FakeAmbrelDesktop;
  }
}

/** Pieces of screens side by side: `specimens/<name>.tsx` with a component as its default export. */
const specimens = import.meta.glob<{ default: ComponentType }>('./specimens/*.tsx');

/**
 * A misspelt name in the address fails with the list of valid keys; for specimens these are whole
 * glob paths.
 */
function named<Value>(kind: string, all: Readonly<Record<string, Value>>, name: string): Value {
  const found = all[name];
  if (found) return found;
  throw new Error(`No ${kind} "${name}". There are: ${Object.keys(all).join(', ')}`);
}

const query = new URLSearchParams(window.location.search);
localStorage.setItem('ambrel-desktop-theme', query.get('theme') ?? 'light');
localStorage.setItem('ambrel-desktop-locale', query.get('locale') ?? 'en-US');
window.preview = named('scene', previewScenes, query.get('scene') ?? 'workspace')();
window.preview.install();

const specimen = query.get('specimen');
if (specimen) {
  appearanceStore.follow();
  // The glob is lazy, so the entry found is a function that loads the module.
  const { default: Specimen } = await named('specimen', specimens, `./specimens/${specimen}.tsx`)();
  createRoot(document.getElementById('root')!).render(<LocaleProvider>{createElement(Specimen)}</LocaleProvider>);
} else {
  bootRenderer();
}
