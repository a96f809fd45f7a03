import { useEffect, useEffectEvent } from 'react';
import type { SettingsTarget } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';

/** Hears for which button somebody opens the settings, also while the window is open already. */
export function useSettingsTarget(bringForward: (target: SettingsTarget) => void): void {
  const ask = useEffectEvent(bringForward);
  useEffect(() => {
    if (new URLSearchParams(window.location.search).get('settingsTarget') === 'music-package') ask('music-package');
    return ambrelDesktop()?.subscribeSettingsTarget((target) => ask(target));
  }, []);
}

/** The `id` of the button that the target names. */
export function settingsTargetId(target: SettingsTarget): string {
  return `settings-${target}`;
}

export function focusSettingsTarget(target: SettingsTarget): void {
  const button = document.getElementById(settingsTargetId(target));
  button?.scrollIntoView({ block: 'center', behavior: 'smooth' });
  button?.focus({ preventScroll: true });
}
