import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';

/** One runtime that sandboxed commands may use: Node.js, Python, a media program. */
export interface RuntimeBundleManifest {
  readonly id: string;
  readonly supportedPlatforms: readonly string[];
  readonly executable: string;
  /** Files and folders that it cannot run without. */
  readonly readOnlyRoots: readonly string[];
  readonly requiredPaths: readonly string[];
  /** Set for each command that uses the bundle, which may not give them another value. */
  readonly environment: Readonly<Record<string, string>>;
}

export function defineRuntimeBundleManifest(bundle: RuntimeBundleManifest): RuntimeBundleManifest {
  const paths = [bundle.executable, ...bundle.readOnlyRoots, ...bundle.requiredPaths];
  const relative = paths.find((path) => !isAbsolute(path));
  if (relative !== undefined) throw new Error(`Runtime bundle ${bundle.id} needs absolute paths: ${relative}`);
  return Object.freeze(bundle);
}

/** Fails when one of the runtimes could not work here. */
export function preflightRuntimeBundles({
  manifests,
  platform = process.platform,
}: {
  manifests: readonly RuntimeBundleManifest[];
  platform?: string;
}): readonly RuntimeBundleManifest[] {
  for (const { id, supportedPlatforms, requiredPaths } of manifests) {
    if (!supportedPlatforms.includes(platform)) throw new Error(`Runtime bundle ${id} does not support ${platform}`);
    const missing = requiredPaths.find((path) => !existsSync(path));
    if (missing !== undefined) throw new Error(`Runtime bundle ${id} is incomplete: ${missing} is missing`);
  }
  return manifests;
}
