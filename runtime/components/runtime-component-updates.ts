/*
 * Holds one snapshot of the skill package, the CLI and the music package, and replaces it while
 * the injected components do the work. Each change goes through show, which stores the new
 * snapshot before it calls notify, so a listener that reads snapshot() then sees the new state. A
 * check records failed updates in the snapshot, whereas updateCli and installMusicPackage pass a
 * failure on to their caller.
 */
import type { ComponentUpdateSnapshot, SkillPackageStatus } from '../../shared/contracts/skills.js';
import { messageOf } from '../../shared/values/message-of.js';
import type { MusicPackageInstallation, MusicPackageProgress } from './install-music-package.js';
import type { MusicPackageStatus } from './music-package-manager.js';

export interface RuntimeComponentUpdates {
  snapshot(): ComponentUpdateSnapshot;
  /** Installs what is newer, too. Never fails: the snapshot says what has. */
  check(): Promise<void>;
  updateCli(signal?: AbortSignal): Promise<void>;
  installMusicPackage(): Promise<MusicPackageInstallation>;
}

export interface RuntimeComponents {
  notify(): void;
  updateSkillPackage(): Promise<SkillPackageStatus>;
  /** Gives nothing where only another release of the application brings another one. */
  updateCli(signal?: AbortSignal): Promise<{ update: { version: string; updated: boolean } } | undefined>;
  musicPackageStatus(): MusicPackageStatus;
  installMusicPackage(onProgress: (progress: MusicPackageProgress) => void): Promise<MusicPackageInstallation>;
  onCheckError?(component: 'skill-package' | 'cli', reason: unknown): void;
}

/** What the settings show of the installed parts, and how they are brought up to date. */
export function createRuntimeComponentUpdates(components: RuntimeComponents): RuntimeComponentUpdates {
  // Both are called without their object, so an implementation must not rely on `this`.
  const { notify, musicPackageStatus } = components;
  let snapshot: ComponentUpdateSnapshot = { checking: false, musicPackage: musicPackageStatus() };
  // The merge is shallow: a new musicPackage entry replaces the old one whole, and an earlier
  // error or progress goes with it.
  const show = (changes: Partial<ComponentUpdateSnapshot>) => {
    snapshot = { ...snapshot, ...changes };
    notify();
  };
  const now = () => new Date().toISOString();

  return {
    snapshot: () => snapshot,
    async check() {
      show({ checking: true });
      // Waits for both, so that one failed update does not hide the result of the other.
      const [skillPackage, cli] = await Promise.allSettled([components.updateSkillPackage(), components.updateCli()]);
      if (skillPackage.status === 'rejected') components.onCheckError?.('skill-package', skillPackage.reason);
      if (cli.status === 'rejected') components.onCheckError?.('cli', cli.reason);
      // When the CLI update gives undefined, cli is set to undefined too, which clears the version
      // or error of an earlier check.
      show({
        checking: false,
        checkedAt: now(),
        skillPackage:
          skillPackage.status === 'fulfilled'
            ? { version: skillPackage.value.version, updated: skillPackage.value.updated }
            : { error: messageOf(skillPackage.reason, 'Check failed') },
        cli:
          cli.status === 'fulfilled'
            ? cli.value && { version: cli.value.update.version, updated: cli.value.update.updated }
            : { error: messageOf(cli.reason, 'Check failed') },
      });
    },
    async updateCli(signal) {
      await components.updateCli(signal);
    },
    async installMusicPackage() {
      // The status is read anew at each step, so a version that is already installed stays visible
      // during the download.
      const showProgress = (progress: MusicPackageProgress) =>
        show({ musicPackage: { ...musicPackageStatus(), installing: true, progress } });
      showProgress({ phase: 'preparing' });
      try {
        const installation = await components.installMusicPackage(showProgress);
        show({ musicPackage: { ...installation, checkedAt: now() } });
        return installation;
      } catch (error) {
        const message = messageOf(error, 'Music package download failed');
        // If an older package is still readable, it shows as installed beside the error.
        show({ musicPackage: { ...musicPackageStatus(), error: message } });
        throw error;
      }
    },
  };
}
