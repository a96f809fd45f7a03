import { resolve } from 'node:path';
import type { DesktopShell, PageSender, ShellPage, ShellWindow } from '../../packages/desktop-shell/index.js';
import type { SettingsTarget } from '../../shared/contracts/desktop.js';
import { resourceOrigins } from '../../shared/contracts/resource-origins.js';
import { type AppLocale, resolveLocale } from '../../shared/copy/locale.js';
import { applicationMenu } from './application-menu.js';
import { desktopHostCopy } from './desktop-host-copy.js';
import { type DesktopWindowKind, desktopWindowLook } from './desktop-window-options.js';
import { OutsideLinks } from './outside-links.js';
import { pushToWindows } from './push-to-windows.js';
import { isTrustedPageUrl, type TrustedPage } from './trusted-page.js';

export interface DesktopWindowManagerDependencies {
  shell: Pick<DesktopShell, 'application' | 'windows' | 'system'>;
  /** The bridge script lies in it, and the page program is found from it. */
  compiledHostDirectory: string;
  productName: string;
  windowIconPath?: string;
  defaultLocale: AppLocale;
  /**
   * Where pages come from during development. Neither this nor the next has an effect in a packaged build, where
   * whoever sets them could take a window over.
   */
  developmentServerUrl?: string;
  openDeveloperTools?: boolean;
  resetAssetAccess(): void;
  revokeAssetWindow(pageId: number): void;
  onMainWindowDestroyed(pageId: number): void;
  onRendererDiagnostic(level: 'warn' | 'error', event: string, details: Record<string, unknown>): void;
}

const awayAfterMs = 5 * 60_000;

/** What others need to know of the windows. */
export type WindowAccess = Pick<DesktopWindowManager, 'mainWindow' | 'locale' | 'isTrustedRendererUrl'>;

/** One window of each kind, all showing the same page program, and the authority on which page may speak to the host. */
export class DesktopWindowManager {
  readonly #dependencies: DesktopWindowManagerDependencies;
  readonly #page: TrustedPage;
  readonly #links: OutsideLinks;
  readonly #windows = new Map<DesktopWindowKind, ShellWindow>();
  #selectedLocale: AppLocale | undefined;

  constructor(dependencies: DesktopWindowManagerDependencies) {
    const { shell, compiledHostDirectory, developmentServerUrl } = dependencies;
    const file = resolve(compiledHostDirectory, '..', '..', 'dist', 'index.html');
    this.#dependencies = dependencies;
    this.#page = {
      file,
      address: shell.windows.fileAddress(file),
      ...(developmentServerUrl && !shell.application.packaged ? { developmentServerUrl } : {}),
    };
    this.#links = new OutsideLinks((url) => shell.system.openUrl(url), { development: !shell.application.packaged });
  }

  get mainWindow(): ShellWindow | undefined {
    return this.#current('main');
  }

  get settingsWindow(): ShellWindow | undefined {
    return this.#current('settings');
  }

  get upgradeWindow(): ShellWindow | undefined {
    return this.#current('upgrade');
  }

  get locale(): AppLocale {
    const { shell, defaultLocale } = this.#dependencies;
    return (
      this.#selectedLocale ??
      resolveLocale({ systemLanguages: shell.application.systemLanguages(), fallbackLocale: defaultLocale })
    );
  }

  setLocale(locale: AppLocale): void {
    if (locale === this.#selectedLocale) return;
    this.#selectedLocale = locale;
    this.settingsWindow?.setTitle(this.#title('settings'));
    this.installApplicationMenu();
  }

  /** The windows that show the workspace's state. */
  rendererWindows(): readonly [main: ShellWindow | undefined, settings: ShellWindow | undefined] {
    return [this.mainWindow, this.settingsWindow];
  }

  /** Whether somebody is looking at the application, as far as one can tell. */
  isUserThere(now = Date.now()): boolean {
    return this.rendererWindows().some((window) => window && !window.minimized && now - window.inputAt < awayAfterMs);
  }

  focusMainWindow(): void {
    if (this.mainWindow) bringToFront(this.mainWindow);
  }

  isTrustedRendererUrl(url: string): boolean {
    return isTrustedPageUrl(url, this.#page);
  }

  /** Gives the sender's window. Anything but the main frame of one of our windows, showing our page, is refused. */
  assertTrustedRenderer({ page, frame }: PageSender): ShellWindow {
    const window = [this.mainWindow, this.settingsWindow, this.upgradeWindow].find((ours) => ours?.page === page);
    // Pages tell a missing permission from a missing sign-in by these words.
    if (!window || !frame?.main || !this.isTrustedRendererUrl(frame.url)) {
      throw new Error('Renderer IPC origin permission denied');
    }
    return window;
  }

  async createMainWindow(): Promise<void> {
    const { resetAssetAccess, revokeAssetWindow, onMainWindowDestroyed, openDeveloperTools } = this.#dependencies;
    resetAssetAccess();
    const window = this.#create('main');
    const { page } = window;
    page.on('destroyed', () => {
      revokeAssetWindow(page.id);
      onMainWindowDestroyed(page.id);
    });
    window.on('closed', () => revokeAssetWindow(page.id));
    this.#keepOnOurPage(page, () => revokeAssetWindow(page.id));
    await this.#loadRendererWindow(window);
    if (this.#page.developmentServerUrl && openDeveloperTools) page.openDeveloperTools();
  }

  async createSettingsWindow(target?: SettingsTarget): Promise<void> {
    const open = this.settingsWindow;
    if (open) {
      bringToFront(open);
      if (target) pushToWindows([open], 'desktop:settings.target', target);
      return;
    }
    const window = this.#create('settings');
    this.#keepOnOurPage(window.page);
    await this.#loadRendererWindow(window, { window: 'settings', ...(target ? { settingsTarget: target } : {}) });
  }

  async createUpgradeWindow(): Promise<void> {
    if (this.upgradeWindow) return;
    const window = this.#create('upgrade');
    this.#keepOnOurPage(window.page);
    try {
      await this.#loadRendererWindow(window, { window: 'upgrade' });
    } catch (error) {
      this.#windows.delete('upgrade'); // nobody would see what it is to tell
      throw error;
    }
  }

  installApplicationMenu(): void {
    const { shell, productName } = this.#dependencies;
    const openSettings = () => {
      this.createSettingsWindow().catch((error) => console.error('[Windows] settings did not open', error));
    };
    shell.windows.setMenu(
      applicationMenu({ platform: process.platform, locale: this.locale, productName, openSettings }),
    );
  }

  #current(kind: DesktopWindowKind): ShellWindow | undefined {
    const window = this.#windows.get(kind);
    return window?.destroyed ? undefined : window;
  }

  #title(kind: DesktopWindowKind): string {
    const { productName } = this.#dependencies;
    // The title is in the same words as that of the page, which names itself too.
    return kind === 'settings' ? `${desktopHostCopy(this.locale, 'window.settings')} · ${productName}` : productName;
  }

  /** Current before its page loads, so that a second request finds it and opens no second one. */
  #create(kind: DesktopWindowKind): ShellWindow {
    const { shell, compiledHostDirectory, windowIconPath } = this.#dependencies;
    const window = shell.windows.create({
      ...desktopWindowLook(kind, process.platform),
      title: this.#title(kind),
      bridgeScript: resolve(compiledHostDirectory, 'desktop-bridge.js'),
      show: kind === 'main' && this.#page.developmentServerUrl !== undefined,
      ...(windowIconPath ? { icon: windowIconPath } : {}),
    });
    this.#windows.set(kind, window);
    window.on('closed', () => {
      if (this.#windows.get(kind) === window) this.#windows.delete(kind);
    });
    window.hideMenuBar();
    showWhenReady(window);
    this.#reportTrouble(kind, window.page);
    return window;
  }

  #keepOnOurPage(page: ShellPage, onRefused?: () => void): void {
    page.on('window-wanted', (url) => void this.#links.open(url));
    page.allowNavigation((url) => {
      const isOurs = this.isTrustedRendererUrl(url);
      if (!isOurs) onRefused?.();
      return isOurs;
    });
  }

  async #loadRendererWindow(window: ShellWindow, kind: Record<string, string> = {}): Promise<void> {
    // The locale stands in the address, so that the first thing painted is in the right language.
    const query = { ...kind, locale: this.locale, platform: process.platform };
    const { file, developmentServerUrl } = this.#page;
    if (!developmentServerUrl) return window.loadFile(file, query);
    const url = new URL(developmentServerUrl);
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    return window.loadUrl(url.href);
  }

  #reportTrouble(windowKind: DesktopWindowKind, page: ShellPage): void {
    const report = this.#dependencies.onRendererDiagnostic;
    page.on('console', ({ level, message, line, source }) => {
      if ((level === 'warn' || level === 'error') && !isRefusedPreview(message, source)) {
        report(level, 'renderer.console', { windowKind, message, line, source });
      }
    });
    page.on('process-gone', (details) => report('error', 'renderer.process-gone', { windowKind, ...details }));
    page.on('load-failed', ({ mainFrame, errorCode, errorDescription, url }) => {
      if (mainFrame) report('error', 'renderer.load-failed', { windowKind, errorCode, errorDescription, url });
    });
  }
}

/**
 * Pictures may still load when the user leaves their canvas, and are refused from then on. A page that stays asks again,
 * and reports by itself what it cannot get.
 */
function isRefusedPreview(message: string, source: string): boolean {
  return source.startsWith(`${resourceOrigins['ambrel-asset']}/`) && message.includes('a status of 403');
}

/** Some graphics drivers never report a window as ready; it must not stay hidden once its page has loaded. */
function showWhenReady(window: ShellWindow): void {
  const endings = [window.on('ready-to-show', show), window.page.on('loaded', show)];
  function show(): void {
    for (const end of endings) end();
    if (!window.destroyed) window.show();
  }
}

function bringToFront(window: ShellWindow): void {
  if (window.minimized) window.restore();
  window.show();
  window.focus();
}
