/*
 * Compares the version of the skill package in use with the one the npm registry offers, and swaps
 * in the offered one as a whole folder. An update reads the manifest on disk, asks the registry,
 * downloads and verifies the archive, unpacks and validates it in a staging folder, and only then
 * renames it into place; a check stops after the comparison. Both share one status, which also
 * keeps two runs of one instance from overlapping. Constructing the class removes leftover staging
 * folders, so a second instance must not be made for the same root while an update is running.
 */
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { renameSync } from '../../platform/rename.js';
import type { SkillPackageStatus } from '../../shared/contracts/skills.js';
import { messageOf } from '../../shared/values/message-of.js';
import { endedBySilence } from '../infrastructure/network/ended-by-silence.js';
import type { FetchFunction } from '../infrastructure/network/network-functions.js';
import { askRegistry, npmRegistry } from '../infrastructure/network/package-registry.js';
import { recordOf } from './record-of.js';
import {
  activePackageRootDir,
  skillPackageName,
  validateSkillPackageRuntimeResources,
} from './skill-package-manager.js';

interface LatestPackage {
  version: string;
  tarball: string;
  integrity: string;
}

export interface SkillPackageUpdatesDependencies {
  artifactRoot: string;
  /** Called when another version has taken its place. */
  onUpdated(): void;
  fetch?: FetchFunction;
  limits?: typeof usualLimits;
}

const silenceLimit = { ms: 120_000, message: 'npm Skill Package download timed out' };
/** What a package may have at most, on its way here and on the disk. */
const usualLimits = { downloadedBytes: 100 * 1024 ** 2, unpackedBytes: 500 * 1024 ** 2 };
const firstUpdateMs = 5_000;
const updateIntervalMs = 6 * 60 * 60 * 1_000;
/**
 * Staging and backup names must begin differently, because the clean-up at the start only deletes
 * a staging folder but may put a backup back into place.
 */
const stagingPrefix = `.${skillPackageName}-update-`;
const backupPrefix = `${skillPackageName}.backup-`;
/**
 * With `force`, removing a path that does not exist succeeds; replacePackage needs this when there
 * was no earlier package to set aside. The retries give a file that is briefly locked time to be
 * released.
 */
const removal = { recursive: true, force: true, maxRetries: 10, retryDelay: 100 } as const;

/** Finds newer official skills and puts them in place as a whole, so that the version before works until then. */
export class SkillPackageUpdates {
  readonly #dependencies: SkillPackageUpdatesDependencies;
  readonly #limits: typeof usualLimits;
  #status: SkillPackageStatus = { updating: false };

  constructor(dependencies: SkillPackageUpdatesDependencies) {
    this.#dependencies = dependencies;
    this.#limits = dependencies.limits ?? usualLimits;
    clearInterruptedUpdate(dependencies.artifactRoot);
  }

  status(): SkillPackageStatus {
    return { ...this.#status };
  }

  /** Only looks. */
  check(): Promise<SkillPackageStatus> {
    return this.#whileIdle('Skill Package check failed', async () => {
      const version = this.#currentVersion();
      const { version: latestVersion } = await this.#findLatest();
      // Any difference counts, not only a higher number: with 1.2.0 on disk and 1.1.9 from the
      // registry, an update is available and would install 1.1.9.
      return { version, latestVersion, updateAvailable: version !== latestVersion };
    });
  }

  update(): Promise<SkillPackageStatus> {
    return this.#whileIdle('Skill Package update failed', async () => {
      const { artifactRoot, onUpdated } = this.#dependencies;
      const version = this.#currentVersion();
      const latest = await this.#findLatest();
      const updated = version !== latest.version;
      if (updated) {
        await this.#install(latest);
        onUpdated();
      }
      // Earlier versions of the application kept smaller covers there.
      await rm(join(artifactRoot, 'ambrel-skill-cover-thumbnails'), removal).catch(() => {});
      return { version: latest.version, latestVersion: latest.version, updateAvailable: false, updated };
    });
  }

  /** Looks for an update once the window has opened, and then every six hours. Gives what ends it. */
  startAutoUpdate(onError: (error: unknown) => void): () => void {
    const update = () => void this.update().catch(onError);
    const timers = [setTimeout(update, firstUpdateMs), setInterval(update, updateIntervalMs)];
    // Without unref, the waiting timers alone would keep the process from ending.
    for (const timer of timers) timer.unref();
    // clearInterval ends the timeout as well as the interval. An update that is already running
    // goes on to its end.
    return () => timers.forEach(clearInterval);
  }

  /** Whoever asks while another is at work gets the status as it is. */
  async #whileIdle(
    failure: string,
    work: () => Promise<Omit<SkillPackageStatus, 'updating'>>,
  ): Promise<SkillPackageStatus> {
    if (this.#status.updating) return this.status();
    const { error: _earlier, ...before } = this.#status;
    // Set before the first await, so no second call can get past the test above. The versions
    // known so far stay visible during the work, while the earlier error is dropped.
    this.#status = { ...before, updating: true };
    const ended = () => ({ lastCheckedAt: new Date().toISOString(), updating: false });
    try {
      this.#status = { ...(await work()), ...ended() };
      return this.status();
    } catch (error) {
      // A failed run keeps the versions known before it and still moves lastCheckedAt. The error
      // is both kept in the status and thrown, so that the caller hears of it too.
      this.#status = { ...before, ...ended(), error: messageOf(error, failure) };
      throw error;
    }
  }

  #currentVersion(): string {
    const manifest = join(activePackageRootDir(this.#dependencies.artifactRoot), 'package.json');
    return String(recordOf(JSON.parse(readFileSync(manifest, 'utf8'))).version);
  }

  #findLatest(): Promise<LatestPackage> {
    return askRegistry(skillPackageName, {
      fetch: this.#dependencies.fetch,
      // A 404 is not worth asking about again; it goes on to `read`, which turns it into an error.
      isWorthRetrying: (response) => !response || response.status >= 500,
      async read(response) {
        if (!response.ok) throw new Error(`npm Skill Package metadata request failed (HTTP ${response.status})`);
        return readLatestPackage(await response.json());
      },
    });
  }

  async #install(latest: LatestPackage): Promise<void> {
    // Staging lies in the artifact root because a rename cannot cross file systems, and the final
    // step is a rename.
    const staging = join(this.#dependencies.artifactRoot, `${stagingPrefix}${randomUUID()}`);
    const folder = join(staging, 'package');
    try {
      await mkdir(folder, { recursive: true });
      const archive = join(staging, 'package.tgz');
      await writeFile(archive, await this.#download(latest), { mode: 0o600 });
      const { extract } = await import('tar');
      // Counts down by the size each entry declares, before the entry is written. With 500 MiB
      // allowed, an entry of 300 leaves 200, and a following one of 250 brings it to -50 and ends
      // the unpacking.
      let bytesLeft = this.#limits.unpackedBytes;
      const filter = (_path: string, { size = 0 }: { size?: number }) => {
        bytesLeft -= size;
        if (bytesLeft < 0) throw tooLarge();
        return true;
      };
      // npm archives keep their content under one top folder, so `strip: 1` turns
      // `package/package.json` into `package.json` directly in `folder`.
      await extract({ file: archive, cwd: folder, strip: 1, strict: true, preserveOwner: false, filter });
      // Has to come before replacePackage: a package that fails here never displaces the one in
      // use.
      validateSkillPackageRuntimeResources(folder, latest.version);
      replacePackage(this.#dependencies.artifactRoot, folder);
    } finally {
      await rm(staging, removal).catch(() => {});
    }
  }

  async #download({ tarball, integrity }: LatestPackage): Promise<Uint8Array> {
    const { fetch = globalThis.fetch } = this.#dependencies;
    // An integrity of `sha512-abc` gives the algorithm `sha512` and the digest `abc`. Any other
    // algorithm leaves both undefined and ends the update before anything is downloaded.
    const [, algorithm, digest] = /^(sha512|sha384|sha256)-(.+)$/.exec(integrity) ?? [];
    if (!algorithm) throw new Error('npm Skill Package is missing supported integrity metadata');
    const response = await endedBySilence(fetch, silenceLimit)(tarball);
    if (!response.ok) throw new Error(`npm Skill Package download failed (HTTP ${response.status})`);
    const bytes = await readWithinLimit(response, this.#limits.downloadedBytes);
    if (createHash(algorithm).update(bytes).digest('base64') !== digest) {
      throw new Error('npm Skill Package integrity verification failed');
    }
    return bytes;
  }
}

const tooLarge = () => new Error('npm Skill Package is too large');

async function readWithinLimit({ body }: Response, limit: number): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // The size is counted as chunks arrive, so an oversized body is given up early instead of being
  // held in memory whole. Exactly the limit still passes; a response without a body gives an empty
  // buffer.
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > limit) throw tooLarge();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function readLatestPackage(value: unknown): LatestPackage {
  const { name, version, dist } = recordOf(value);
  const { tarball, integrity } = recordOf(dist);
  // The filter keeps the order, so three remaining texts mean that none was missing and the
  // indexes below stand for version, tarball and integrity.
  const texts = [version, tarball, integrity].filter((text): text is string => typeof text === 'string' && text !== '');
  if (name !== skillPackageName || texts.length < 3) throw new Error('npm Skill Package metadata is incomplete');
  const url = URL.canParse(texts[1]!) ? new URL(texts[1]!) : undefined;
  if (url?.protocol !== 'https:' || url.hostname !== new URL(npmRegistry()).hostname) {
    throw new Error('npm Skill Package tarball URL is not trusted');
  }
  return { version: texts[0]!, tarball: url.href, integrity: texts[2]! };
}

/** Once the new folder is in place the update has succeeded; what is left of the old one can go at any time. */
function replacePackage(artifactRoot: string, folder: string): void {
  const destination = join(artifactRoot, skillPackageName);
  const backup = join(artifactRoot, `${backupPrefix}${randomUUID()}`);
  const hasEarlier = existsSync(destination);
  // The old folder must move away first, since a folder cannot be renamed onto one that has
  // content. If the second rename fails, the old one is moved back before the error goes on.
  if (hasEarlier) renameSync(destination, backup);
  try {
    renameSync(folder, destination);
  } catch (error) {
    if (hasEarlier) renameSync(backup, destination);
    throw error;
  }
  try {
    rmSync(backup, removal);
  } catch {
    // The next start removes it.
  }
}

/** A process that ended between the two renames has left the earlier package under the name of its backup. */
function clearInterruptedUpdate(artifactRoot: string): void {
  if (!existsSync(artifactRoot)) return;
  const destination = join(artifactRoot, skillPackageName);
  for (const name of readdirSync(artifactRoot)) {
    const path = join(artifactRoot, name);
    try {
      // The test is made anew for each name: when the package is missing, the first backup found
      // is restored, and further backups are then deleted because the destination exists again.
      if (name.startsWith(backupPrefix) && !existsSync(destination)) renameSync(path, destination);
      else if (name.startsWith(backupPrefix) || name.startsWith(stagingPrefix)) rmSync(path, removal);
    } catch (error) {
      console.warn(`[Component Update] ${name} is left over and cannot be removed yet`, error);
    }
  }
}
