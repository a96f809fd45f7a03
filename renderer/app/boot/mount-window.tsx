/*
 * Draws the content it is handed into the page's root element, inside the locale provider and the
 * profile boundary. The kind of window decides what lies between: all but the upgrade window get
 * an `AuthGate`, and only settings lets that gate offer feedback.
 */
import type { ComponentType } from 'react';
import { createRoot } from 'react-dom/client';
import { AuthGate } from '../../screens/auth/auth-gate.js';
import { LocaleProvider } from '../locale/locale-provider.js';
import { installRendererProfile, RenderProfileBoundary } from '../ui/render-profile-boundary.js';
import type { RendererWindow } from './renderer-window.js';
import './boot.css';

export function mountWindow({ kind, profileId }: RendererWindow, Content: ComponentType): void {
  const root = document.getElementById('root');
  if (!root) throw new Error('The page has no element with the id "root"');
  installRendererProfile();
  // It stands there before anybody can sign in, and before there is a runtime to tell a language to.
  const isUpgrade = kind === 'upgrade';
  // `Content` must already be loaded: nothing here suspends or shows a substitute.
  createRoot(root).render(
    <LocaleProvider syncRuntimeLocale={!isUpgrade}>
      <RenderProfileBoundary id={profileId}>
        {isUpgrade ? (
          <Content />
        ) : (
          <AuthGate offersFeedback={kind === 'settings'}>
            <Content />
          </AuthGate>
        )}
      </RenderProfileBoundary>
    </LocaleProvider>,
  );
}
