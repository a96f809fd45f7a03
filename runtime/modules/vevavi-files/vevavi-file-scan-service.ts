import { lstatSync } from 'node:fs';
import { basename } from 'node:path';
import { replaceForbiddenCharacters } from '../../../platform/file-names.js';
import { freePlace } from '../../../platform/free-place.js';
import { renameSync } from '../../../platform/rename.js';
import { isPortableRelativePath } from '../../../shared/files/portable-path.js';
import { arrivalRowLength } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { DomainError } from '../../kernel/domain-error.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { withCopiesAhead } from '../../project-folder/copies-ahead.js';
import { isQuickToIdentify, readFileIdentity } from '../../project-folder/identify-file.js';
import type { JustSeenFiles } from '../../project-folder/just-seen-files.js';
import { isClosedPath, resolveProjectEntry } from '../../project-folder/project-paths.js';
import type { ArrivalInParts } from '../vevavi/layout/arrival-rows.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { findOutsideChanges, type OutsideChanges, type UnknownFile } from './outside-changes.js';
import {
  type EditedFile,
  type ExaminedChanges,
  type ExaminedFile,
  isAsMade,
  type RenamedFile,
  type TakeOverDeps,
  takeOverOutsideChanges,
} from './take-over-outside-changes.js';
import type { VevaviCardFile, VevaviWorkspacePersistenceRepository } from './vevavi-file-hosts.js';
import type { FoundFile, FoundFileOwner } from './vevavi-found-files.js';

export interface VevaviFileScanServiceDependencies extends TakeOverDeps {
  folders: Pick<VevaviWorkspacePersistenceRepository, 'listFileScanNodes'>;
  unitOfWork: UnitOfWork;
  justSeenFiles: Pick<JustSeenFiles, 'note'>;
  /** Hears once which cards have no file that can be read: links are not followed. */
  onNoFiles(projectId: string, paths: readonly string[]): void;
}

/** New files of one change. More would hold up everybody else. */
const mostAtOnce = 128;
/** Copies of a folder full of footage would fill the disk, and nobody would wait for them. */
const largestKeptBytes = 256 * 1024 * 1024;

/** Larger than most films. Some network drives say of no file what it occupies. */
const hugeBytes = 64 * 1024 ** 3;

/** A single command makes a file of terabytes that holds nothing, and to read it would take hours. */
function isMostlyEmpty(path: string): boolean {
  const { size, blocks } = lstatSync(path);
  return size > hugeBytes && blocks * 512 < size / 100;
}

/** Takes over what users and other programs did in the folder of a canvas. */
export class VevaviFileScanService {
  readonly #deps: VevaviFileScanServiceDependencies;
  /** Every read of a canvas scans, and once is enough to hear of a file. */
  readonly #reported = new Set<string>();
  /** Files that are being read, with the end of that. */
  readonly #underWay = new Map<string, Promise<void>>();
  /** How far the canvases are that got more files than one change takes. */
  readonly #arrivals = new Map<string, Required<ArrivalInParts>>();
  readonly #goingOn = new Set<string>();
  /** The canvases into whose folders agents are writing, once for each of them. */
  readonly #agentsAtWork: string[] = [];

  constructor(deps: VevaviFileScanServiceDependencies) {
    this.#deps = deps;
  }

  /** True when the canvas has changed. A file that cannot be used never stops the reading. */
  scan(vevaviId: string): boolean {
    const { folders, foundFiles, justSeenFiles } = this.#deps;
    const workspace = this.#openFolder(vevaviId);
    const owner = workspace && foundFiles.findOwner(vevaviId);
    if (!owner) return false;
    const cards = folders.listFileScanNodes(vevaviId);
    const { respelled, missing, noFiles, touched, added } = findOutsideChanges(workspace.vevaviRoot, cards, {
      see: (path, size) => justSeenFiles.note(path, size),
      reportUnusable: (filePath, reason) => this.#report(vevaviId, filePath, reason),
    });
    // The drive may have gone away meanwhile, and all files with it.
    if (missing.length > 0 && !this.#openFolder(vevaviId)) return false;
    if (respelled.length > 0) this.#followNames(vevaviId, respelled);
    const newFiles = this.#examine(
      workspace,
      owner,
      this.#withPortableNames(workspace, this.#nextPart(vevaviId, added)),
    );
    const renamed = renamedFiles(missing, newFiles);
    const isFound = new Set<VevaviCardFile | string>(renamed.flatMap(({ card, path }) => [card, path]));
    const passed = missing.filter((card) => !isFound.has(card) && isAsMade(this.#deps, vevaviId, card));
    for (const card of passed) isFound.add(card);
    const closed = noFiles;
    const changes = {
      renamed,
      passed,
      // A card that has lost its file for good must not change the canvas at every read.
      missing: missing.filter(
        (card) => !isFound.has(card) && (card.fileMtimeMs !== null || card.availability === 'workspace'),
      ),
      edited: this.#withNewContent(vevaviId, this.#examine(workspace, owner, touched, closed)),
      added: newFiles.filter(({ path }) => !isFound.has(path)),
    };
    this.#tellOfClosedFiles(workspace, closed);
    const arrival = this.#arrivals.get(vevaviId);
    const hasChanged = Object.values(changes).some((files) => files.length > 0);
    const addedNodeIds = hasChanged ? this.#takeOver(vevaviId, owner, { ...changes, arrival }) : [];
    if (arrival)
      this.#goOnLater(vevaviId, addedNodeIds.length > 0 ? { ...arrival, earlierNodeIds: addedNodeIds } : arrival);
    return hasChanged;
  }

  /** Carries out what writes into the folder for the agent: the user can undo what scans find meanwhile. */
  async asAgent<T>(vevaviId: string, work: () => Promise<T>): Promise<T> {
    this.#agentsAtWork.push(vevaviId);
    try {
      return await work();
    } finally {
      this.#agentsAtWork.splice(this.#agentsAtWork.indexOf(vevaviId), 1);
    }
  }

  #takeOver(vevaviId: string, owner: FoundFileOwner, changes: ExaminedChanges): string[] {
    if (!this.#agentsAtWork.includes(vevaviId)) return takeOverOutsideChanges(this.#deps, vevaviId, owner, changes);
    const { edited, added, arrival, ...others } = changes;
    // Undo could bring back no file that has gone.
    takeOverOutsideChanges(this.#deps, vevaviId, owner, others);
    return takeOverOutsideChanges(this.#deps, vevaviId, owner, { edited, added, arrival, isByAgent: true });
  }

  /** Whoever writes the file by the name that the card has must not make a second one. */
  #followNames(vevaviId: string, respelled: OutsideChanges['respelled']): void {
    const { documents, unitOfWork } = this.#deps;
    unitOfWork.run(() => {
      for (const { card, filePath } of respelled) {
        const { nodeId, fileMtimeMs } = card;
        documents.updateNodeFileBinding({ vevaviId, nodeId, filePath, fileMtimeMs: fileMtimeMs ?? 0 });
      }
    });
  }

  /** Whether a card still has this version, also in its file: what another program has just written there is another one. */
  isCurrent(vevaviId: string, nodeId: string, revisionId: string): boolean {
    this.scan(vevaviId);
    return this.#deps.documents.findDocumentNode(vevaviId, nodeId)?.currentRevisionId === revisionId;
  }

  /**
   * Copies what only the files of cards hold, before a program runs that may write in the folder of the canvas: the
   * card can go back to that. Gives the files that are too large to be copied, and so must stay as they are.
   */
  async keepContents(vevaviId: string): Promise<string[]> {
    const { folders, documents, keeper, unitOfWork } = this.#deps;
    this.scan(vevaviId);
    const workspace = this.#openFolder(vevaviId);
    if (!workspace) return [];
    // What has just come is no card yet.
    await Promise.all(this.#underWay.values());
    const onlyCopies = folders.listFileScanNodes(vevaviId).flatMap((card) => {
      const { nodeId, filePath, fileMtimeMs, availability, byteSize } = card;
      if (fileMtimeMs === null || availability !== 'workspace') return [];
      const path = resolveProjectEntry(workspace.vevaviRoot, filePath);
      const isLarge = (byteSize ?? 0) > largestKeptBytes;
      return lstatSync(path, { throwIfNoEntry: false })?.isFile() ? { nodeId, path, isLarge } : [];
    });
    const cards = onlyCopies.filter(({ isLarge }) => !isLarge);
    const copies = { files: cards.map(({ path }) => path), projectRoot: workspace.projectRoot, copiesOfEach: 1 };
    await withCopiesAhead(copies, () =>
      unitOfWork.run(() => {
        for (const { nodeId, path } of cards) {
          const node = documents.findDocumentNode(vevaviId, nodeId);
          if (node) keeper.keepWorkspaceRevision(workspace, node, path);
        }
      }),
    );
    return onlyCopies.filter(({ isLarge }) => isLarge).map(({ path }) => path);
  }

  /** Whole rows of very many files, so that their cards stand as if they had come at once. */
  #nextPart(vevaviId: string, files: readonly UnknownFile[]): readonly UnknownFile[] {
    const arrival = this.#arrivals.get(vevaviId);
    const isNew = ({ filePath, path }: UnknownFile) =>
      !this.#underWay.has(path) && !this.#reported.has(`${vevaviId}/${filePath}`);
    const newFiles = files.filter(isNew);
    if (newFiles.length === 0) this.#arrivals.delete(vevaviId);
    if (newFiles.length === 0 || (newFiles.length <= mostAtOnce && !arrival)) return files;
    const { count } = arrival ?? { count: newFiles.length };
    if (!arrival) this.#arrivals.set(vevaviId, { count, earlierNodeIds: [] });
    const rowLength = arrivalRowLength(count);
    return newFiles.slice(0, rowLength * Math.max(1, Math.floor(mostAtOnce / rowLength)));
  }

  /**
   * Takes over further files after those who wait have been heard. What fails is tried again by the next read of the
   * canvas.
   */
  #goOnLater(vevaviId: string, arrival: Required<ArrivalInParts>): void {
    this.#arrivals.set(vevaviId, arrival);
    if (this.#goingOn.has(vevaviId)) return;
    this.#goingOn.add(vevaviId);
    setImmediate(() => {
      this.#goingOn.delete(vevaviId);
      try {
        this.scan(vevaviId);
      } catch (error) {
        this.#report(vevaviId, '', error);
      }
    });
  }

  /** A folder that is away, as with its drive, has nothing to tell: the canvas is read as it is. */
  #openFolder(vevaviId: string): VevaviWorkspace | undefined {
    try {
      return this.#deps.host.vevaviWorkspace(vevaviId);
    } catch (error) {
      // A folder that is away is nothing amiss, and the window says so.
      const isAway = error instanceof DomainError && error.code === 'project_folder_unavailable';
      if (!isAway) this.#report(vevaviId, '', error);
      return undefined;
    }
  }

  /** Renames files whose names lead elsewhere on other systems, as `a\b.md` does, which Linux allows. */
  #withPortableNames({ vevaviId, vevaviRoot }: VevaviWorkspace, files: readonly UnknownFile[]): UnknownFile[] {
    return files.map((file) => {
      if (isPortableRelativePath(file.filePath)) return file;
      try {
        const path = freePlace(vevaviRoot, replaceForbiddenCharacters(file.filePath));
        renameSync(file.path, path);
        return { ...file, filePath: basename(path), path };
      } catch (error) {
        this.#report(vevaviId, file.filePath, error);
        return file;
      }
    });
  }

  #examine<File extends UnknownFile>(
    { vevaviId, directory }: VevaviWorkspace,
    owner: FoundFileOwner,
    files: readonly File[],
    /** Gets the files of cards that only somebody else may read. */
    closed?: string[],
  ): (File & FoundFile)[] {
    return files.flatMap((file) => {
      try {
        if (isMostlyEmpty(file.path)) throw new Error('It claims far more than it holds');
        if (!isQuickToIdentify(file.path)) {
          this.#readAside(vevaviId, file);
          return [];
        }
        const projectRelativePath = `${directory}/${file.filePath}`;
        return { ...file, ...this.#deps.foundFiles.examine(owner, { path: file.path, projectRelativePath }) };
      } catch (error) {
        if (closed && isClosedPath(error)) closed.push(file.filePath);
        else this.#report(vevaviId, file.filePath, error);
        return [];
      }
    });
  }

  /** A large file joins the canvas when it has been read, which keeps nobody from working until then. */
  #readAside(vevaviId: string, file: UnknownFile): void {
    if (!this.#underWay.has(file.path)) this.#underWay.set(file.path, this.#read(vevaviId, file));
  }

  async #read(vevaviId: string, { path, filePath }: UnknownFile): Promise<void> {
    try {
      await readFileIdentity(path, { notRegular: 'It is not a regular file', cutShort: 'It is being written' });
      this.#underWay.delete(path);
      this.scan(vevaviId);
    } catch (error) {
      // The next read of the canvas tries again.
      this.#underWay.delete(path);
      this.#report(vevaviId, filePath, error);
    }
  }

  /** The files whose content is new to their cards. Of others only the time is, as after the folder was copied. */
  #withNewContent(vevaviId: string, files: readonly EditedFile[]): EditedFile[] {
    const { documents, unitOfWork } = this.#deps;
    const isNew = (file: EditedFile) => file.card.contentHash !== file.contentHash || this.#awaitsFile(vevaviId, file);
    const changed = new Set(files.filter(isNew));
    const same = files.filter((file) => !changed.has(file));
    if (same.length > 0) {
      const write = () => {
        for (const { card, mtimeMs } of same) documents.updateNodeFileMtime(vevaviId, card.nodeId, mtimeMs);
      };
      unitOfWork.run(() => documents.withoutNews(vevaviId, write));
    }
    return [...changed];
  }

  /**
   * Does the card not show what its file holds? So it is when a project was opened before the file had come, as from a
   * folder that was still being synchronised.
   */
  #awaitsFile(vevaviId: string, { card: { nodeId, fileMtimeMs }, text }: EditedFile): boolean {
    if (fileMtimeMs) return false;
    const { description = '', items = [] } = this.#deps.documents.findDocumentNode(vevaviId, nodeId)!.data;
    if (text === undefined) return items.length === 1 && !items[0]!.assetRef;
    // The file may begin with the title, which the card shows elsewhere.
    const wasMissing = fileMtimeMs === null;
    return wasMissing && text.trim() !== '' && !(description.trim() && text.includes(description.trim()));
  }

  #tellOfClosedFiles({ vevaviId, projectId, directory }: VevaviWorkspace, filePaths: readonly string[]): void {
    const news = filePaths.filter((filePath) => !this.#reported.has(`${vevaviId}/${filePath}`));
    if (news.length === 0) return;
    for (const filePath of news) this.#report(vevaviId, filePath, 'It cannot be read');
    this.#deps.onNoFiles(
      projectId,
      news.map((filePath) => `${directory}/${filePath}`),
    );
  }

  #report(vevaviId: string, filePath: string, reason: unknown): void {
    const file = `${vevaviId}/${filePath}`;
    if (this.#reported.has(file)) return;
    this.#reported.add(file);
    console.warn(`Vevavi ${vevaviId} is read without what changed at "${filePath || 'its folder'}"`, reason);
  }
}

/** A new file with what one card alone misses, and no other new file has, is the card's own under another name. */
function renamedFiles(missing: readonly VevaviCardFile[], added: readonly ExaminedFile[]): RenamedFile[] {
  if (missing.length === 0) return [];
  const filesOf = new Map<string, ExaminedFile[]>();
  for (const file of added) filesOf.set(file.contentHash, [...(filesOf.get(file.contentHash) ?? []), file]);
  return missing.flatMap((card) => {
    const [file, another] = filesOf.get(card.contentHash ?? '') ?? [];
    if (!file || another || file.byteSize === 0) return [];
    const isWantedTwice = missing.some((other) => other !== card && other.contentHash === card.contentHash);
    return isWantedTwice ? [] : [{ ...file, card }];
  });
}
