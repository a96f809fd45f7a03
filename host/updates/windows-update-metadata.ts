/*
 * Turns the parsed JSON of the update feed into a checked release, or throws at the first field
 * that does not hold. The updater compares the version, downloads the installer and later checks
 * it against the digest, all with the values returned from here.
 */
import { valid } from 'semver';
import { isRecord } from '../../shared/values/is-record.js';
import { isSha256 } from '../../shared/values/is-sha256.js';
import { isInstallerUrl } from './release-status.js';

export interface WindowsUpdateMetadata {
  version: string;
  installerUrl: string;
  sha256: string;
  bytes: number;
}

/** What `latest.json` says. A changed file must not be able to send the download elsewhere. */
export function parseWindowsUpdateMetadata(value: unknown, feedFolderUrl: string): WindowsUpdateMetadata {
  if (!isRecord(value) || Array.isArray(value)) throw new Error('Windows update metadata is not an object');
  const { schema, version, installerUrl, sha256, bytes } = value;
  if (schema !== 'ambrel.windows-update.v1') throw new Error('Windows update metadata schema is not supported');
  // semver cleans what it accepts, so "v1.2.0" becomes "1.2.0", and gives null for anything that
  // is no version.
  const checkedVersion = typeof version === 'string' ? valid(version) : null;
  if (!checkedVersion) throw new Error('Windows update metadata version is invalid');
  if (typeof installerUrl !== 'string' || !installerUrl) throw new Error('Windows update installer URL is missing');
  const url = URL.canParse(installerUrl) ? new URL(installerUrl) : undefined;
  // An origin is scheme, host and port together, so the feed's own host under another port is
  // refused as well.
  if (!url || !isInstallerUrl(url, '.exe') || url.origin !== new URL(feedFolderUrl).origin) {
    throw new Error('Windows update installer URL is not a trusted installer location');
  }
  if (!isSha256(sha256)) throw new Error('Windows update digest is invalid');
  if (!Number.isSafeInteger(bytes) || (bytes as number) <= 0) throw new Error('Windows update size is invalid');
  return { version: checkedVersion, installerUrl: url.href, sha256, bytes: bytes as number };
}
