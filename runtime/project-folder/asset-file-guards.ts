import { type BigIntStats, fstatSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { cutText } from '../../platform/file-names.js';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import { isSupportedLocalAssetSize } from '../../shared/files/asset-size-policy.js';
import { isRecord } from '../../shared/values/is-record.js';
import { parseJson } from '../../shared/values/parse-json.js';
import { redactRuntimeLocators } from '../kernel/tool-json.js';
import { hashOpenFile, withOpenFile } from './identify-file.js';
import { openRuntimeFileNoFollow } from './open-runtime-file.js';
import { isMediaKind, isText } from './outside-values.js';

/** Fails unless the file of the item is still the one that was verified. */
export function assertArtifactFileMatches({ id, localPath, size, contentHash }: ArtifactItem): void {
  if (!localPath || !isAbsolute(localPath)) throw new Error(`Artifact ${id} lacks a valid Runtime file locator`);
  const actual = inspectUnchangedFile(localPath, 'Artifact', {
    check: (status) => {
      if (!isReadable(status)) throw new Error(`Artifact ${id} is not a regular file or has an invalid size`);
      if (size !== undefined && Number(status.size) !== size) {
        throw new Error(`Artifact ${id} file size changed after verification`);
      }
    },
    cutShort: `Artifact ${id} ended unexpectedly while reading`,
    changed: `Artifact ${id} changed during delivery inspection`,
  });
  if (actual.contentHash !== contentHash) throw new Error(`Artifact ${id} changed after verification`);
}

export function inspectRuntimeAssetFile(localPath: string): { size: number; contentHash: string } {
  if (!isAbsolute(localPath)) throw new Error('Asset Runtime locator is invalid');
  return inspectUnchangedFile(localPath, 'Asset', {
    check: (status) => {
      if (!isReadable(status)) throw new Error('Asset is not a readable regular file or has an invalid size');
    },
    cutShort: 'Asset file ended unexpectedly while reading',
    changed: 'Asset file changed during authorization',
  });
}

function isReadable(status: BigIntStats): boolean {
  return status.isFile() && isSupportedLocalAssetSize(Number(status.size));
}

/** Refuses a file that is written meanwhile: its hash would be of no content that ever was. */
function inspectUnchangedFile(
  path: string,
  label: 'Artifact' | 'Asset',
  rules: { check: (status: BigIntStats) => void; cutShort: string; changed: string },
): { size: number; contentHash: string } {
  return withOpenFile(openRuntimeFileNoFollow(path, label), (descriptor) => {
    const before = fstatSync(descriptor, { bigint: true });
    rules.check(before);
    const size = Number(before.size);
    const contentHash = hashOpenFile(descriptor, size, rules.cutShort);
    const after = fstatSync(descriptor, { bigint: true });
    const isUnchanged = (['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const).every(
      (member) => before[member] === after[member],
    );
    if (!isUnchanged) throw new Error(rules.changed);
    return { size, contentHash };
  });
}

/** A name for people and models: without addresses, local paths and secrets. */
export function safeAssetVevaviLabel(value: string, fallback: string): string {
  return cutText(redactRuntimeLocators(value).trim(), 160) || fallback;
}

/** A label with the fallback in the current language. */
export type AssetLabel = (value: string) => string;

/** Nothing for a value that is no item; rows of older builds may hold anything. */
export function parseArtifactItemSnapshot(value: unknown): ArtifactItem | undefined {
  const item = isText(value) ? parseJson(value) : undefined;
  return isArtifactItem(item) ? item : undefined;
}

/** Tests what we use of an item. Its other members are the business of whoever wrote them. */
function isArtifactItem(value: unknown): value is ArtifactItem {
  return isRecord(value) && isText(value.id) && isText(value.name) && isMediaKind(value.kind);
}
