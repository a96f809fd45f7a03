import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { gt } from 'semver';
import type { UpdateMechanism } from '../../packages/desktop-shell/index.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { downloadInstaller } from './download-installer.js';
import { parseWindowsUpdateMetadata, type WindowsUpdateMetadata } from './windows-update-metadata.js';

export interface WindowsInstallerUpdaterOptions {
  currentVersion: string;
  downloadDirectory: string;
  /** Where the user has put the application, and where it stays. */
  installDirectory: string;
  quit(): void;
  fetchImpl: typeof fetch;
  /** Gives the process, which tells by its events whether it has started. */
  startInstaller?: typeof spawn;
}

const metadataLimitMs = 30_000;

/** Updates through the published installer, as Windows has no update framework. */
export class WindowsInstallerUpdater extends EventEmitter implements UpdateMechanism {
  readonly #options: WindowsInstallerUpdaterOptions;
  #feedFolderUrl: string | undefined;
  #busy = false;
  #ready: { path: string; release: WindowsUpdateMetadata } | undefined;

  constructor(options: WindowsInstallerUpdaterOptions) {
    super();
    this.#options = options;
  }

  setFeedURL({ url }: { url: string }): void {
    this.#feedFolderUrl = url;
  }

  checkForUpdates(): void {
    if (this.#busy) return;
    this.#busy = true;
    this.#check()
      .catch((error) => this.#tellFailure(error))
      .finally(() => {
        this.#busy = false;
      });
  }

  quitAndInstall(): void {
    if (!this.#ready) throw new Error('No verified Windows installer is ready');
    this.#install(this.#ready).catch((error) => this.#tellFailure(error));
  }

  async #check(): Promise<void> {
    const { currentVersion, downloadDirectory, fetchImpl } = this.#options;
    if (!this.#feedFolderUrl) throw new Error('Windows update feed was not configured');
    this.emit('checking-for-update');
    const release = await this.#readLatest(this.#feedFolderUrl);
    if (!gt(release.version, currentVersion)) {
      this.emit('update-not-available');
      return;
    }
    this.emit('update-available', { releaseName: release.version });
    const path = join(downloadDirectory, `ambrel-update-${release.version}.exe`);
    await downloadInstaller(release, path, fetchImpl);
    this.#ready = { path, release };
    this.emit('update-downloaded', { releaseName: release.version });
  }

  async #readLatest(feedFolderUrl: string): Promise<WindowsUpdateMetadata> {
    const response = await this.#options.fetchImpl(`${feedFolderUrl}/latest.json`, {
      cache: 'no-store',
      headers: { Accept: 'application/json' },
      redirect: 'error', // the digest must come from the feed itself
      signal: AbortSignal.timeout(metadataLimitMs),
    });
    if (!response.ok) throw new Error(`Windows update metadata HTTP ${response.status}`);
    return parseWindowsUpdateMetadata(await response.json(), feedFolderUrl);
  }

  async #install({ path, release }: { path: string; release: WindowsUpdateMetadata }): Promise<void> {
    // It may have waited for days in a folder that every program of the user can write to.
    if (sha256Hex(await readFile(path)) !== release.sha256) {
      this.#ready = undefined;
      throw new Error('Windows installer has changed since it was downloaded');
    }
    const { installDirectory, startInstaller = spawn, quit } = this.#options;
    // The installer takes the folder as it stands, to the end of the line.
    const installer = startInstaller(path, ['/UPDATE', `/D=${installDirectory}`], {
      detached: true,
      stdio: 'ignore',
      windowsVerbatimArguments: true,
    });
    await new Promise((resolve, reject) => installer.once('spawn', resolve).once('error', reject));
    console.log(`[Desktop Update] installing ${release.version}`);
    installer.unref();
    quit();
  }

  #tellFailure(error: unknown): void {
    // Without a listener the emitter would throw it; the application is ending then.
    if (this.listenerCount('error') > 0) this.emit('error', error);
  }
}
