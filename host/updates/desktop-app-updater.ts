/*
 * Leads an update from the question to the release service up to the installation, and keeps one
 * snapshot that tells how far it has come. A check first asks the service; only a release that
 * passes acceptRelease makes it point the platform's mechanism at the feed. From there the
 * mechanism's events move the snapshot on to 'downloading', 'ready', 'idle' or 'error'. Snapshots
 * go out through #publish, which falls silent after disposal, and errors go through #fail. install
 * works from 'ready' alone.
 */
import type { UpdateMechanism, UpdateMechanismEvents, UpdateRelease } from '../../packages/desktop-shell/index.js';
import type { AppUpdateSnapshot } from '../../shared/contracts/desktop.js';
import type { ReleaseFeed } from './release-feed.js';
import {
  type AcceptedRelease,
  acceptRelease,
  type InstalledBuild,
  parseReleaseStatus,
  releaseStatusUrl,
} from './release-status.js';

/**
 * Extends InstalledBuild so that the options themselves can be handed on as the build that asks.
 */
export interface DesktopAppUpdaterOptions extends InstalledBuild {
  mechanism: UpdateMechanism;
  feed: ReleaseFeed;
  statusApiUrl: string;
  expectedFeedBaseUrl: string;
  packaged: boolean;
  /**
   * The signal aborts after ten seconds or on disposal. The result is checked by
   * parseReleaseStatus, so it may be anything.
   */
  fetchReleaseStatus(url: string, signal: AbortSignal): Promise<unknown>;
  onChange(snapshot: AppUpdateSnapshot): void;
  onError(reason: unknown): void;
  /** Lets the runtime finish its work. */
  beforeInstall(): Promise<void>;
  /** The application has given up its runtime for an installation that did not begin. */
  onInstallFailed(): void;
}

const minute = 60_000;
const releaseStatusLimitMs = 10_000;
/**
 * Counts from the moment the mechanism is asked until it reports an update, none, or an error. The
 * download itself has no limit here.
 */
const mechanismAnswerLimitMs = minute;
/**
 * Serves as the least delay and as the random spread on top: 30 to 60 seconds after the start.
 */
const firstCheckMs = 30_000;
/**
 * Holds until the service has named an interval of its own, for instance when the first request
 * fails.
 */
const usualIntervalMs = 4 * 60 * minute;

/** Looks for newer versions and has them made ready. Nothing is installed unless the user asks for it. */
export class DesktopAppUpdater {
  readonly #options: DesktopAppUpdaterOptions;
  readonly #enabled: boolean;
  /**
   * Both the mark that the updater has ended and the signal that cancels a running request.
   */
  readonly #disposal = new AbortController();
  /**
   * Kept because removeListener needs the very functions that were given to on.
   */
  readonly #listeners: { [Name in keyof UpdateMechanismEvents]: (...details: UpdateMechanismEvents[Name]) => void };
  #snapshot: AppUpdateSnapshot;
  /**
   * Survives a failure, so that downloadUrl still has an address to offer. #showNothingNew clears
   * it.
   */
  #release: AcceptedRelease | undefined;
  /**
   * Set while the service is being asked. Callers in that time share the promise instead of
   * sending a second request.
   */
  #check: Promise<AppUpdateSnapshot> | undefined;
  #intervalMs = usualIntervalMs;
  #scheduled: NodeJS.Timeout | undefined;
  #answerLimit: NodeJS.Timeout | undefined;
  /**
   * Goes back to false only in #fail. After a successful start it stays true, so install cannot
   * run twice.
   */
  #installing = false;

  constructor(options: DesktopAppUpdaterOptions) {
    const { packaged, statusApiUrl, expectedFeedBaseUrl, channel, currentVersion } = options;
    this.#options = options;
    this.#enabled = packaged && Boolean(statusApiUrl && expectedFeedBaseUrl && channel);
    this.#snapshot = { state: this.#enabled ? 'idle' : 'disabled', currentVersion };
    this.#listeners = {
      'checking-for-update': () => this.#showChecking(),
      'update-available': (release) => this.#showDownloading(release),
      'update-not-available': () => this.#showNothingNew(),
      'update-downloaded': (release) => this.#showReady(release),
      error: (error) => this.#fail(error),
    };
    if (this.#enabled) this.#eachListener((name, listener) => options.mechanism.on(name, listener));
  }

  snapshot(): AppUpdateSnapshot {
    return { ...this.#snapshot };
  }

  /** Never rejects: what goes wrong stands in the snapshot. */
  async checkNow(): Promise<AppUpdateSnapshot> {
    if (this.#disposal.signal.aborted) return this.snapshot();
    if (!this.#enabled) {
      // Turns 'disabled' into 'idle' with a time, without a request.
      this.#showNothingNew();
      return this.snapshot();
    }
    if (this.#check) return this.#check;
    // #check is already cleared while the mechanism works on, so the state has to hold off a
    // second round here. A finished download is kept for the same reason.
    if (['checking', 'downloading', 'ready'].includes(this.#snapshot.state)) return this.snapshot();
    // The order matters: #fail publishes the error first, then the snapshot is read, and only then
    // may a new check begin.
    this.#check = this.#lookForRelease()
      .catch((error) => this.#fail(error))
      .then(() => this.snapshot())
      .finally(() => {
        this.#check = undefined;
      });
    return this.#check;
  }

  startAutomaticChecks(): void {
    // #scheduled keeps its timer even after it has fired, so a second call finds it and starts no
    // second series.
    if (!this.#enabled || this.#disposal.signal.aborted || this.#scheduled) return;
    this.#schedule(firstCheckMs + Math.random() * firstCheckMs);
  }

  /** False when there is nothing to install, or an installation has begun. */
  async install(): Promise<boolean> {
    if (this.#snapshot.state !== 'ready' || this.#installing) return false;
    // Set before the wait below, or a second call in the meantime would install again.
    this.#installing = true;
    await this.#options.beforeInstall();
    try {
      this.#options.mechanism.quitAndInstall();
    } catch (error) {
      // Covers an installer that refuses at once. One that fails later emits 'error', which
      // reaches #fail through the listener.
      this.#fail(error);
      throw error;
    }
    return true;
  }

  downloadUrl(): string | undefined {
    return this.#release?.downloadUrl;
  }

  dispose(): void {
    if (this.#disposal.signal.aborted) return;
    // Aborts before anything else, so that what still arrives finds the signal aborted and neither
    // publishes nor reports.
    this.#disposal.abort(new Error('Desktop App updater disposed'));
    clearTimeout(this.#scheduled);
    clearTimeout(this.#answerLimit);
    if (this.#enabled) this.#eachListener((name, listener) => this.#options.mechanism.removeListener(name, listener));
  }

  async #lookForRelease(): Promise<void> {
    const { mechanism, feed, expectedFeedBaseUrl } = this.#options;
    this.#showChecking();
    const status = parseReleaseStatus(await this.#fetchStatus(), this.#options);
    // Taken over before the release is examined, so the service's interval counts even if the
    // release is then refused.
    this.#intervalMs = status.checkAfterSeconds * 1_000;
    if (status.status === 'disabled' || status.status === 'up_to_date') {
      this.#showNothingNew();
      return;
    }
    // Throws before #release or the mechanism is touched, so a refused release never reaches the
    // feed.
    const release = acceptRelease(status, this.#options, { expectedFeedBaseUrl, feed });
    this.#release = release;
    const { version: availableVersion, required, downloadUrl } = release;
    this.#publish({ ...this.#snapshot, state: 'checking', availableVersion, required, downloadUrl });
    mechanism.setFeedURL(feed.feedOptions(release.feedFolderUrl));
    // Set before the mechanism is asked: an answer that came at once would otherwise find no timer
    // to clear. unref lets the process end while it runs.
    this.#answerLimit = setTimeout(() => {
      if (this.#snapshot.state === 'checking') this.#fail(new Error('The update check was never answered'));
    }, mechanismAnswerLimitMs).unref();
    mechanism.checkForUpdates();
  }

  async #fetchStatus(): Promise<unknown> {
    const { statusApiUrl, fetchReleaseStatus } = this.#options;
    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(new Error('Desktop release API timeout')), releaseStatusLimitMs);
    const signal = AbortSignal.any([limit.signal, this.#disposal.signal]);
    // The request may not listen to the signal.
    const aborted = new Promise<never>((_, reject) => {
      // The reason is the timeout or the disposal error, and becomes the error of the check.
      signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    });
    try {
      // If the request wins, a later disposal still rejects the other promise, but race has
      // already taken charge of it, so the rejection does not go unhandled.
      return await Promise.race([fetchReleaseStatus(releaseStatusUrl(statusApiUrl, this.#options), signal), aborted]);
    } finally {
      clearTimeout(timer);
    }
  }

  #schedule(delayMs: number): void {
    // The next timer is set after the check has ended, so timed checks do not overlap.
    this.#scheduled = setTimeout(async () => {
      await this.checkNow();
      // Disposal during the check could not clear a timer that did not exist yet. The interval is
      // read afterwards to use the newest: 900 seconds give 15 to 45 minutes.
      if (!this.#disposal.signal.aborted) this.#schedule(this.#intervalMs + Math.random() * 30 * minute);
    }, delayMs).unref();
  }

  /**
   * Also runs on the mechanism's own 'checking-for-update', so it keeps the offer that is already
   * published. It leaves the answer limit running, because having begun is not an answer.
   */
  #showChecking(): void {
    const { userMessage: _message, failureCode: _code, ...before } = this.#snapshot;
    this.#publish({ ...before, state: 'checking' });
  }

  #showNothingNew(): void {
    clearTimeout(this.#answerLimit);
    this.#release = undefined;
    this.#publish({ state: 'idle', currentVersion: this.#options.currentVersion, checkedAt: now() });
  }

  #showDownloading({ releaseName, releaseNotes }: UpdateRelease = {}): void {
    clearTimeout(this.#answerLimit);
    const { userMessage: _message, failureCode: _code, ...before } = this.#snapshot;
    // The release's details come after the old ones and leave out what is unknown, so an event
    // without a name keeps the announced version.
    this.#publish({ ...before, ...this.#describe(releaseName, releaseNotes), state: 'downloading' });
  }

  #showReady({ releaseName, releaseNotes }: UpdateRelease = {}): void {
    clearTimeout(this.#answerLimit);
    const { currentVersion } = this.#options;
    const availableVersion = releaseName ?? this.#snapshot.availableVersion;
    // Built anew instead of from the old snapshot, so nothing from an earlier failure stays.
    this.#publish({
      state: 'ready',
      currentVersion,
      checkedAt: now(),
      ...this.#describe(availableVersion, releaseNotes),
    });
  }

  /**
   * Notes that an event lacks are taken from the accepted release. Without such a release,
   * required is false.
   */
  #describe(availableVersion?: string, notes = this.#release?.releaseNotes): Partial<AppUpdateSnapshot> {
    const { required = false, downloadUrl } = this.#release ?? {};
    return {
      required,
      ...(downloadUrl && { downloadUrl }),
      ...(availableVersion && { availableVersion }),
      ...(notes && { userMessage: notes }),
    };
  }

  #fail(reason: unknown): void {
    if (this.#disposal.signal.aborted) return;
    clearTimeout(this.#answerLimit);
    this.#options.onError(reason);
    const { userMessage: _message, ...before } = this.#snapshot;
    // Decided by the state before the error, which is why it is read before publishing.
    const failureCode = before.state === 'downloading' ? 'download_failed' : 'check_failed';
    this.#publish({ ...before, state: 'error', checkedAt: now(), failureCode });
    if (!this.#installing) return;
    // Reset before the callback, so the application is told once for each failed installation.
    this.#installing = false;
    this.#options.onInstallFailed();
  }

  #publish(snapshot: AppUpdateSnapshot): void {
    if (this.#disposal.signal.aborted) return;
    this.#snapshot = snapshot;
    this.#options.onChange(this.snapshot());
  }

  /**
   * Names each event by itself, because a loop over the keys would lose the tie between a name and
   * its listener's type. A new event needs a line here too; the compiler asks for it only in
   * #listeners.
   */
  #eachListener(
    act: <Name extends keyof UpdateMechanismEvents>(
      name: Name,
      listener: (...details: UpdateMechanismEvents[Name]) => void,
    ) => void,
  ): void {
    act('checking-for-update', this.#listeners['checking-for-update']);
    act('update-available', this.#listeners['update-available']);
    act('update-not-available', this.#listeners['update-not-available']);
    act('update-downloaded', this.#listeners['update-downloaded']);
    act('error', this.#listeners.error);
  }
}

const now = (): string => new Date().toISOString();
