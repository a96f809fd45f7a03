/*
 * Describes the application menu as plain entries, with labels in the given locale and roles for
 * the standard commands. The platform decides only the first menu; edit, view and window follow it
 * everywhere.
 */
import type { MenuEntry } from '../../packages/desktop-shell/index.js';
import type { AppLocale } from '../../shared/copy/locale.js';
import { desktopHostCopy } from './desktop-host-copy.js';

const separator: MenuEntry = { separator: true };
const standardMenus: readonly MenuEntry[] = [{ role: 'edit-menu' }, { role: 'view-menu' }, { role: 'window-menu' }];

export function applicationMenu(options: {
  platform: NodeJS.Platform;
  locale: AppLocale;
  productName: string;
  openSettings(): void;
}): MenuEntry[] {
  const { platform, locale, productName, openSettings } = options;
  const settings: MenuEntry = {
    label: desktopHostCopy(locale, 'menu.settings'),
    accelerator: 'CommandOrControl+,',
    click: openSettings,
  };
  // Only macOS has a menu named after the application. Elsewhere settings and quit go under File,
  // and the entries for services and hiding are left out.
  if (platform !== 'darwin') {
    const entries: MenuEntry[] = [settings, separator, { role: 'quit' }];
    return [{ label: desktopHostCopy(locale, 'menu.file'), entries }, ...standardMenus];
  }
  const entries: MenuEntry[] = [
    { role: 'about' },
    separator,
    settings,
    separator,
    { role: 'services' },
    separator,
    { role: 'hide' },
    { role: 'hide-others' },
    { role: 'show-all' },
    separator,
    { role: 'quit' },
  ];
  return [{ label: productName, entries }, ...standardMenus];
}
