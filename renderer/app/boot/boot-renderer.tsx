// First of all imports: every other style sheet builds on these two.
import '../styles/tokens.css';
import '../styles/base.css';
import type { ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { AuthGate } from '../../screens/auth/auth-gate.js';
import { SettingsWindow } from '../../screens/settings/settings-window.js';
import { DesktopUpgradeWindowRoot } from '../../screens/upgrade/desktop-upgrade-window-root.js';
import { WorkspaceWindow } from '../../vevavi/window/workspace-window.js';
import { appearanceStore } from '../bridge/appearance-store.js';
import { installRendererErrorLogging } from '../errors/report-client-error.js';
import { LocaleProvider } from '../locale/locale-provider.js';
import { installRendererProfile, RenderProfileBoundary } from '../ui/render-profile-boundary.js';
import { type RendererWindow, rendererWindow } from './renderer-window.js';

/** Turns the page into one of the three windows. All of it happens before the first draw. */
export function bootRenderer(): void {
  installRendererProfile();
  // Sets theme and colour scheme on the root element synchronously, so the first render already
  // finds them.
  appearanceStore.follow();
  const shown = rendererWindow(window.location.search);
  // Left unset when the address names no platform or an empty one.
  if (shown.platform) document.documentElement.dataset.platform = shown.platform;
  // Comes before the search for the root element, so that its error is thrown with the logging
  // already in place.
  installRendererErrorLogging(shown.name);
  const root = document.getElementById('root');
  if (!root) throw new Error('The page has no element with the id "root"');
  // The profile gets its id from the address, the content from the kind: `?window=preview` renders
  // the workspace under the id `preview`. In the upgrade window the locale is not passed on to the
  // runtime.
  createRoot(root).render(
    <LocaleProvider syncRuntimeLocale={shown.kind !== 'upgrade'}>
      <RenderProfileBoundary id={shown.profileId}>{windowContent(shown)}</RenderProfileBoundary>
    </LocaleProvider>,
  );
}

/**
 * Settings and workspace stand behind the `AuthGate`; the upgrade window does without, so it
 * appears whether or not anybody is signed in.
 */
function windowContent({ kind }: RendererWindow): ReactNode {
  switch (kind) {
    case 'upgrade':
      return <DesktopUpgradeWindowRoot />;
    case 'settings':
      return (
        <AuthGate>
          <SettingsWindow />
        </AuthGate>
      );
    case 'main':
      return (
        <AuthGate>
          <WorkspaceWindow />
        </AuthGate>
      );
  }
}
