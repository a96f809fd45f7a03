import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { onTestFinished } from 'vitest';
import type { AppLocale } from '../../shared/copy/locale.js';
import { LocaleProvider } from '../app/locale/locale-provider.js';
import { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';

/** The test page has no layout, so everything counts as being in view. */
class EverythingIsInView {
  private readonly tell: IntersectionObserverCallback;
  constructor(tell: IntersectionObserverCallback) {
    this.tell = tell;
  }
  observe(target: Element): void {
    this.tell([{ target, isIntersecting: true } as IntersectionObserverEntry], this as never);
  }
  unobserve(): void {}
  disconnect(): void {}
}

/**
 * Draws content as a window would, with a fake bridge and in English unless told otherwise. The window closes with the
 * test, or before when the test says so.
 */
export function renderPage(
  content: ReactNode,
  options: { locale?: AppLocale; bridge?: FakeAmbrelDesktop } = {},
): { container: HTMLElement; bridge: FakeAmbrelDesktop; rerender(content: ReactNode): void; unmount(): void } {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true, IntersectionObserver: EverythingIsInView });
  const bridge = options.bridge ?? new FakeAmbrelDesktop();
  const removeBridge = bridge.install();
  localStorage.setItem('ambrel-desktop-locale', options.locale ?? 'en-US');
  const container = document.body.appendChild(document.createElement('div'));
  const root = createRoot(container);
  const rerender = (shown: ReactNode) =>
    act(() => root.render(<LocaleProvider syncRuntimeLocale={false}>{shown}</LocaleProvider>));
  rerender(content);
  let isOpen = true;
  const unmount = () => {
    if (!isOpen) return;
    isOpen = false;
    act(() => root.unmount());
    container.remove();
    removeBridge();
  };
  onTestFinished(unmount);
  return { container, bridge, rerender, unmount };
}
