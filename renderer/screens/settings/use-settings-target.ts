import { type RefObject, useEffect, useRef } from 'react';
import type { SettingsTarget } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';

/** For the button that somebody opens the settings for: it comes into view, also while the window is open already. */
export function useSettingsTarget(target: SettingsTarget): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    const bringForward = () =>
      requestAnimationFrame(() => {
        button.current?.scrollIntoView({ block: 'center', behavior: 'smooth' });
        button.current?.focus({ preventScroll: true });
      });
    if (new URLSearchParams(window.location.search).get('settingsTarget') === target) bringForward();
    return ambrelDesktop()?.subscribeSettingsTarget((asked) => {
      if (asked === target) bringForward();
    });
  }, [target]);
  return button;
}
