/*
 * Forms the question to the release service and examines its answer in two steps.
 * parseReleaseStatus checks the envelope and the fields that each status needs, and leaves the
 * rest typed as unknown. acceptRelease then examines those remaining fields, and is meant for
 * answers that offer a release. Both throw at the first thing that does not fit, so a caller gets
 * a complete value or none.
 */
import { isRecord } from '../../shared/values/is-record.js';
import type { ReleaseFeed } from './release-feed.js';

export interface DesktopReleaseStatus {
  status: 'up_to_date' | 'available' | 'required' | 'disabled';
  currentVersion: string;
  channel: string;
  /**
   * A whole number from 900 to 86400, so from a quarter of an hour to a day.
   */
  checkAfterSeconds: number;
  releaseNotes?: string;
  /**
   * This and the other unknown fields have not been looked at until acceptRelease checks them.
   */
  feedUrl?: unknown;
  latestVersion?: unknown;
  minimumSupportedVersion?: unknown;
  downloadUrl?: unknown;
}

/** Who asks for a release. */
export interface InstalledBuild {
  currentVersion: string;
  channel: string;
  platform: NodeJS.Platform;
  arch: string;
}

export interface AcceptedRelease {
  version: string;
  required: boolean;
  /** The page for a download by hand. */
  downloadUrl: string;
  releaseNotes?: string;
  /**
   * Without a closing slash, since the feed appends its file name with one.
   */
  feedFolderUrl: string;
}

/**
 * Three numbers and an optional suffix: '1.1.0' and '1.1.0-beta.1' pass, '1.1' and 'newest' do
 * not.
 */
const versionForm = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?$/;
/**
 * Has to name the same values as the status type above, which does not exist at run time.
 */
const statuses = ['up_to_date', 'available', 'required', 'disabled'];

export function releaseStatusUrl(statusApiUrl: string, build: InstalledBuild): string {
  const url = new URL(statusApiUrl);
  const { currentVersion, channel, platform, arch } = build;
  for (const [name, value] of Object.entries({ currentVersion, channel, platform, arch })) {
    // set replaces a parameter of the same name and leaves others in the configured address alone.
    url.searchParams.set(name, value);
  }
  return url.href;
}

export function parseReleaseStatus(answer: unknown, build: InstalledBuild): DesktopReleaseStatus {
  if (!isRecord(answer) || Array.isArray(answer)) throw new Error('Desktop release API response invalid');
  const { success, data } = answer;
  // Exactly true is asked for; a truthy value such as 1 counts as a rejection.
  if (success !== true || !isRecord(data)) throw new Error('Desktop release API rejected request');
  const { status, currentVersion, channel, checkAfterSeconds, releaseNotes } = data;
  // The service has to repeat the version and channel it was asked about, so an answer meant for
  // another build is refused.
  const isForUs = currentVersion === build.currentVersion && channel === build.channel;
  // isInteger is false for text as well, so the range only ever sees a number: 899 and 3600.5
  // fail, 900 and 86400 pass.
  const isWait = Number.isInteger(checkAfterSeconds) && inRange(checkAfterSeconds as number, 900, 86_400);
  const hasNotes = releaseNotes === undefined || typeof releaseNotes === 'string';
  if (!statuses.includes(status as string) || !isForUs || !isWait || !hasNotes) {
    throw new Error('Desktop release status contract invalid');
  }
  return data as unknown as DesktopReleaseStatus;
}

/** A release counts only when it comes from the place that this build was made for. */
export function acceptRelease(
  release: DesktopReleaseStatus,
  { platform, arch }: InstalledBuild,
  { expectedFeedBaseUrl, feed }: { expectedFeedBaseUrl: string; feed: ReleaseFeed },
): AcceptedRelease {
  // One closing slash of the base is dropped, so it may be configured with or without it.
  const feedFolderUrl = `${expectedFeedBaseUrl.replace(/\/$/, '')}/${platform}/${arch}`;
  // Compared as plain text: the right address with a slash at its end is refused too.
  if (release.feedUrl !== feedFolderUrl) throw new Error('Desktop release feed does not match packaged channel');
  const { latestVersion, minimumSupportedVersion, releaseNotes } = release;
  // The least supported version is checked for its form but not compared. Whether the update is
  // required follows from the status.
  if (!isVersion(latestVersion) || !isVersion(minimumSupportedVersion)) {
    throw new Error('Desktop release version invalid');
  }
  return {
    version: latestVersion,
    required: release.status === 'required',
    downloadUrl: checkDownloadUrl(release.downloadUrl, feed.installerExtension),
    ...(releaseNotes !== undefined && { releaseNotes }),
    feedFolderUrl,
  };
}

/** Tells an address without login, query or fragment: nothing but a file of this kind. */
export function isInstallerUrl(url: URL, extension: string): boolean {
  const isPlain = !url.username && !url.password && !url.search && !url.hash;
  // The path is put in lower case, so '.DMG' passes for '.dmg'. The extension itself has to be
  // given in lower case.
  return url.protocol === 'https:' && isPlain && url.pathname.toLowerCase().endsWith(extension);
}

function checkDownloadUrl(value: unknown, extension: string): string {
  if (typeof value !== 'string' || !value) throw new Error('Desktop release download URL missing');
  // Throws by itself for a relative address, which ends the check like the errors here.
  const url = new URL(value);
  if (!isInstallerUrl(url, extension)) throw new Error('Desktop release download URL invalid');
  return url.href;
}

const isVersion = (value: unknown): value is string => typeof value === 'string' && versionForm.test(value);
/**
 * Both ends belong to the range.
 */
const inRange = (value: number, least: number, most: number): boolean => value >= least && value <= most;
