import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readVerifiedAssetBytes } from '../../platform/asset-file-broker.js';
import { rename } from '../../platform/rename.js';
import { screenColours } from '../../platform/screen-colours.js';
import { type ExactFile, openVerifiedSource } from '../../platform/verified-asset-source.js';
import { formatOfBytes } from '../../shared/files/media-formats.js';
import {
  hasPictureCopy,
  type PictureCopySide,
  pictureCopyScale,
  pictureCopySides,
} from '../../shared/files/picture-copy.js';

type Copies = ReadonlyMap<PictureCopySide, Uint8Array>;

/** Node.js has four threads for files: the others go on reading for everybody else. */
const mostAtOnce = 2;
/** Decoding in pieces takes no more memory for these than for others, but minutes beyond. */
const mostPixels = 1_000_000_000;

const day = 24 * 60 * 60_000;
const mostUnusedMs = 60 * day;
/** Copies that were made ahead and that nobody has seen since. */
const mostUnseenMs = day;
const mostKeptBytes = 1024 ** 3;

/**
 * Reduced copies of large pictures, made when one is first asked for. Each original has a folder, named by its hash, with
 * its copies and a file `original`: that says where the original lies, and is written anew when a copy is used.
 */
export class PictureCopies {
  readonly #folder: string;
  readonly #underWay = new Map<string, Promise<Copies>>();
  readonly #withoutCopy = new Set<string>();
  readonly #noted = new Set<string>();
  readonly #waiting: (() => void)[] = [];
  #working = 0;

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Nothing for a picture that is small, moves or cannot be reduced: then the original serves. */
  async find(original: ExactFile, side: PictureCopySide): Promise<Uint8Array | undefined> {
    const path = join(this.#folder, original.contentHash, String(side));
    if (this.#withoutCopy.has(path)) return undefined;
    // A copy must not hide that its original is gone.
    const { handle } = await openVerifiedSource(original);
    await handle.close();
    const copy = (await readCopy(path)) ?? (await this.#make(original)).get(side);
    if (copy) await this.#noteUse(original);
    else this.#withoutCopy.add(path);
    return copy;
  }

  /** Makes them for pictures that somebody will soon look at. One after the other, so that whoever asks waits for one at most. */
  async makeAhead(originals: readonly ExactFile[]): Promise<void> {
    for (const original of originals) {
      const isMade = await stat(join(this.#folder, original.contentHash)).catch(() => undefined);
      if (!isMade) await this.#make(original).catch(() => {}); // it is gone again, and so is whoever would ask
    }
  }

  /** Removes what lost its original or was not used for long, and the oldest where all together take too much room. */
  async tidy(): Promise<void> {
    try {
      await this.#tidy();
    } catch (error) {
      console.warn('Some copies of pictures that nobody needs stay until the next start', error);
    }
  }

  async #tidy(): Promise<void> {
    const kept: { name: string; usedAt: number; bytes: number }[] = [];
    for (const name of await readdir(this.#folder).catch(() => [])) {
      const path = join(this.#folder, name);
      const usedAt = await lastUse(path);
      if (usedAt === undefined) await this.#remove(name);
      else kept.push({ name, usedAt, bytes: await bytesIn(path) });
    }
    let total = 0;
    for (const { name, bytes } of kept.sort((one, other) => other.usedAt - one.usedAt)) {
      total += bytes;
      if (total > mostKeptBytes) await this.#remove(name);
    }
  }

  async #remove(contentHash: string): Promise<void> {
    await rm(join(this.#folder, contentHash), { recursive: true, force: true });
    this.#noted.delete(contentHash);
  }

  #make(original: ExactFile): Promise<Copies> {
    const { contentHash } = original;
    const making = this.#underWay.get(contentHash) ?? this.#makeInTurn(original);
    this.#underWay.set(contentHash, making);
    return making;
  }

  async #makeInTurn(original: ExactFile): Promise<Copies> {
    const { contentHash } = original;
    if (this.#working >= mostAtOnce) await new Promise<void>((resolve) => this.#waiting.push(resolve));
    else this.#working += 1;
    try {
      const picture = await readVerifiedAssetBytes(original);
      // The original says better than we could what is wrong with it.
      const copies = await reduce(picture).catch((): Copies => new Map());
      // A full disk takes no copies, and the page needs none there.
      if (copies.size) await keepCopies(join(this.#folder, contentHash), copies).catch(() => {});
      return copies;
    } finally {
      this.#underWay.delete(contentHash);
      const next = this.#waiting.shift();
      if (next) next();
      else this.#working -= 1;
    }
  }

  /** Once is enough for as long as the application runs. */
  async #noteUse({ contentHash, runtimeLocator }: ExactFile): Promise<void> {
    if (this.#noted.has(contentHash)) return;
    this.#noted.add(contentHash);
    await writeFile(join(this.#folder, contentHash, 'original'), runtimeLocator, { mode: 0o600 }).catch(() => {}); // as above
  }
}

async function readCopy(path: string): Promise<Uint8Array | undefined> {
  const copy = await readFile(path).catch(() => undefined);
  // A power cut may have left an empty file.
  return copy && formatOfBytes('image', copy) ? copy : undefined;
}

async function keepCopies(folder: string, copies: Copies): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const [side, copy] of copies) {
    const path = join(folder, String(side));
    await writeFile(`${path}.part`, copy, { mode: 0o600 });
    await rename(`${path}.part`, path);
  }
}

async function reduce(picture: Uint8Array): Promise<Copies> {
  const copies = new Map<PictureCopySide, Uint8Array>();
  if (!formatOfBytes('image', picture)) return copies;
  const { default: sharp } = await import('sharp');
  // Browsers read over the small faults that many cameras leave in their files.
  const reading = { failOn: 'error', sequentialRead: true, limitInputPixels: mostPixels } as const;
  const open = (from: Uint8Array) => sharp(from, reading);
  const { width, height, pages = 1, hasAlpha, space, format } = await open(picture).metadata();
  if (pages > 1) return copies;
  let source = picture;
  // Each is made from the next larger one.
  for (const side of pictureCopySides.toReversed()) {
    if (!hasPictureCopy({ width, height }, side)) continue;
    const upright = open(source);
    // The browser, too, turns pictures as they say themselves, but none of this format.
    if (format !== 'webp') upright.autoOrient();
    const longer = Math.round(Math.max(width, height) * pictureCopyScale({ width, height }, side));
    const copy = (await screenColours(upright)).resize({ width: longer, height: longer, fit: 'inside' });
    // Colours for print are converted, all others keep the profile that says what they mean.
    if (space !== 'cmyk') copy.keepIccProfile();
    source = await (hasAlpha ? copy.webp({ quality: 85 }) : copy.jpeg({ quality: 85 })).toBuffer();
    copies.set(side, source);
  }
  return copies;
}

/** Nothing for copies that nobody needs any more. */
async function lastUse(folder: string): Promise<number | undefined> {
  const note = join(folder, 'original');
  const original = await readFile(note, 'utf8').catch(() => undefined);
  const { mtimeMs } = await stat(original === undefined ? folder : note);
  if (Date.now() - mtimeMs > (original === undefined ? mostUnseenMs : mostUnusedMs)) return undefined;
  const isThere = original === undefined || (await stat(original).catch(() => undefined));
  return isThere ? mtimeMs : undefined;
}

async function bytesIn(folder: string): Promise<number> {
  let total = 0;
  for (const name of await readdir(folder)) total += (await stat(join(folder, name))).size;
  return total;
}
