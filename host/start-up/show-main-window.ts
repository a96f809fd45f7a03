import type { DesktopHost } from './desktop-host.js';

/**
 * Shows the window to a user who asks for the application that runs already. While it starts, its window comes by
 * itself.
 */
export function showMainWindow({ windows, upgrade }: Pick<DesktopHost, 'windows' | 'upgrade'>): void {
  if (windows.mainWindow) windows.focusMainWindow();
  else if (upgrade.snapshot.phase === 'completed') {
    windows.createMainWindow().catch((error) => console.error('[Windows] the main window did not open', error));
  }
}
