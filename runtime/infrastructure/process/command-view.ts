import { closeSync, existsSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, readlinkSync, rmSync } from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { canonicalPath } from '../../../platform/canonical-path.js';
import { freePlace } from '../../../platform/free-place.js';
import { isNativePathInside } from '../../../platform/native-path.js';
import { holdPlace, openFolder } from '../../../platform/open-in-place.js';
import { renameSync } from '../../../platform/rename.js';
import { attemptEach } from '../../../shared/values/attempt-each.js';
import {
  closedPlaces,
  ExchangedPlaceError,
  ReplaceableLinkError,
  realPathOfRoots,
  wayToClosedPlace,
} from './closed-places.js';
import type { HeldFolders } from './held-folders.js';
import { installedPrograms } from './installed-programs.js';
import type { MovedResult, SandboxRunnerRequest } from './sandbox-runner.js';

/** Shows a command something of this machine. */
interface Mount {
  kind: '--ro-bind' | '--bind';
  source: string;
  target: string;
}

type CommandPlaces = Pick<
  SandboxRunnerRequest,
  'readRoots' | 'writeRoots' | 'allowedRoots' | 'closedRoots' | 'fixedFiles' | 'runtimeBundles' | 'environment'
>;

/** What must stand at a path in the view, as it was when the user's word was compared with it. */
interface ProvenPlace {
  descriptor: number;
  path: string;
}

/** How many links may lead to links. */
const mostLinks = 10;

const readable = (path: string): Mount => ({ kind: '--ro-bind', source: path, target: path });
const writable = (path: string): Mount => ({ kind: '--bind', source: path, target: path });

/**
 * The files that one command sees, as arguments of bubblewrap. It must be closed after the command: some of them stand on
 * this machine only until then.
 */
export class CommandView {
  readonly arguments: readonly string[];
  /** Whoever starts the command has to compare them within the view: bubblewrap finds its places by their paths. */
  readonly provenPlaces: ProvenPlace[] = [];
  /** Known after the end. */
  readonly movedResults: MovedResult[] = [];
  /** What is left to do at the end, the last first. */
  readonly #endings: (() => void)[] = [];
  readonly #heldFolders: HeldFolders;

  constructor(places: CommandPlaces, heldFolders: HeldFolders) {
    const { readRoots, writeRoots, runtimeBundles, environment } = places;
    this.#heldFolders = heldFolders;
    try {
      const bundleRoots = runtimeBundles.flatMap(({ readOnlyRoots }) => readOnlyRoots);
      const realPath = realPathOfRoots(places);
      const writableRoots = writeRoots.map(realPath);
      const isWritable = (path: string) => writableRoots.some((root) => isNativePathInside(root, path));
      const readableRoots = [...readRoots, ...bundleRoots]
        .map(realPath)
        .filter((path) => existsSync(path) && !isWritable(path));
      for (const path of places.allowedRoots ?? []) if (existsSync(path)) this.#prove(path);
      const closed = closedPlaces(places).flatMap((path) => this.#closedFolder(path, writableRoots));
      const programs = installedPrograms(environment.PATH);
      const mounts = [
        ...[...programs.folders.filter((path) => !isWritable(path)), ...readableRoots].map(readable),
        ...writableRoots.filter((path) => existsSync(path)).map(writable),
        ...this.#placesToMake(writableRoots, readableRoots),
        // A folder that lies around two of them may be closed for one alone.
        ...closed.filter(({ kind }) => kind === '--bind'),
        ...closed.filter(({ kind }) => kind === '--ro-bind'),
        ...(places.fixedFiles ?? []).map(
          ({ path, copy }): Mount => ({ kind: '--ro-bind', source: copy, target: realPath(path) }),
        ),
      ];
      this.arguments = viewArguments(mounts, programs.links);
    } catch (error) {
      attemptEach([this], (view) => view.close());
      throw error;
    }
  }

  /** Does all that is left to do, and fails afterwards with what went wrong first. */
  close(): void {
    const [failure] = attemptEach(this.#endings.splice(0).toReversed(), (end) => end());
    if (failure) throw failure.error;
  }

  #prove(path: string): void {
    try {
      const descriptor = holdPlace(path);
      this.#endings.push(() => closeSync(descriptor));
      this.provenPlaces.push({ descriptor, path });
    } catch (cause) {
      throw new ExchangedPlaceError(path, { cause });
    }
  }

  /**
   * A folder that the command may neither change nor make anew. Those above it are mounted each for itself, as nothing can
   * be moved away then. A link on the way is closed together with the folder around it, and so is what it leads to.
   */
  #closedFolder(path: string, writableRoots: readonly string[], linksBefore = 0): Mount[] {
    const mounts: Mount[] = [];
    for (const folder of wayToClosedPlace(path, writableRoots)) {
      if (lstatSync(folder, { throwIfNoEntry: false })?.isSymbolicLink()) {
        const around = dirname(folder);
        if (writableRoots.includes(around) || linksBefore > mostLinks) throw new ReplaceableLinkError(folder);
        const target = resolve(canonicalPath(around), readlinkSync(folder), relative(folder, path));
        return [...mounts, readable(around), ...this.#closedFolder(target, writableRoots, linksBefore + 1)];
      }
      this.#endings.push(this.#heldFolders.hold(folder));
      mounts.push(folder === path ? readable(folder) : writable(folder));
    }
    return mounts;
  }

  /**
   * Mounts for files and folders that the command may write but that do not exist: it gets an empty folder in place of
   * the one around them, and what it makes there under the allowed name is moved over at the end.
   */
  #placesToMake(writableRoots: readonly string[], readableRoots: readonly string[]): Mount[] {
    const missing = writableRoots.filter((path) => !existsSync(path));
    return [...new Set(missing.map((path) => dirname(path)))].flatMap((folder) => {
      mkdirSync(folder, { recursive: true });
      const { at, close } = openFolder(folder);
      this.#endings.push(close);
      const standIn = join(folder, basename(mkdtempSync(at('.ambrel-'))));
      const made = (name = '') => join(at(basename(standIn)), name);
      this.#endings.push(() => rmSync(made(), { recursive: true, force: true }));
      this.#prove(standIn);
      this.provenPlaces.at(-1)!.path = folder;
      for (const name of missing.filter((path) => dirname(path) === folder).map((path) => basename(path))) {
        this.#endings.push(() => {
          if (!existsSync(made(name))) return;
          // Somebody else may have made something there meanwhile.
          const path = freePlace(at(''), name);
          renameSync(made(name), path);
          if (basename(path) === name) return;
          this.movedResults.push({ wanted: join(folder, name), path: join(folder, basename(path)) });
        });
      }
      const isSeen = readableRoots.some((root) => isNativePathInside(root, folder));
      const others = isSeen ? readdirSync(folder).map((name) => join(folder, name)) : [];
      const visible = others.filter((path) => path !== standIn && existsSync(path) && !writableRoots.includes(path));
      return [{ kind: '--bind', source: standIn, target: folder }, ...visible.map(readable)];
    });
  }
}

function viewArguments(mounts: readonly Mount[], links: readonly [string, string][]): string[] {
  // Folders before what lies in them. At the same place the last one counts.
  const byTarget = new Map(mounts.map((mount) => [mount.target, mount]));
  const ordered = [...byTarget.values()].sort((left, right) => left.target.length - right.target.length);
  const isWhole = byTarget.has('/');
  const binds = (chosen: readonly Mount[]) => chosen.flatMap(({ kind, source, target }) => [kind, source, target]);
  return [
    ...binds(ordered.filter(({ target }) => target === '/')),
    ...(isWhole ? [] : links.flatMap(([target, path]) => ['--symlink', target, path])),
    // Whoever is root here could otherwise change settings of the kernel there, such as the program that gets its crashes.
    ...['--proc', '/proc', '--remount-ro', '/proc'],
    ...['--dev', '/dev', '--tmpfs', '/tmp'],
    ...binds(ordered.filter(({ target }) => target !== '/')),
    // Whatever is written elsewhere fails, and does not get lost.
    ...(isWhole ? [] : ['--remount-ro', '/']),
  ];
}
