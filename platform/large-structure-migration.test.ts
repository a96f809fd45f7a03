/*
 * Checks on real files how trees are digested, copied and merged, and how staged folders are
 * swapped in for the old ones. The promotion tests share a setup of two targets, one with old
 * content and one that does not exist, whose new content is staged before promote is called. A
 * later recover settles the matter: true keeps the new content, false brings the old back. Between
 * the two calls the state lies in a marker file, which several tests read, remove or forge to
 * stand for a crash or a damaged state.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import {
  copyVerifiedDirectory,
  copyVerifiedFile,
  LargeStructureMigrationPromotion,
  mergeVerifiedDirectory,
  type PromotionStep,
  verifiedDirectoryDigest,
} from './large-structure-migration.js';
import { sha256Hex } from './sha256-hex.js';
import { temporaryFolder } from './temporary-folder.js';

/**
 * Keys are paths below the root. Files already there stay unless they are named, so a second call
 * extends a tree.
 */
function writeTree(root: string, files: Record<string, string>): string {
  mkdirSync(root, { recursive: true });
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(join(root, name, '..'), { recursive: true });
    writeFileSync(join(root, name), text);
  }
  return root;
}

describe('the digest of a folder', () => {
  it('is one of names, nesting, sizes and contents', () => {
    const root = temporaryFolder();
    expect(verifiedDirectoryDigest(root)).toBe(sha256Hex(''));
    mkdirSync(join(root, 'a'));
    expect(verifiedDirectoryDigest(root)).toBe(sha256Hex('d\0a'));
    writeTree(root, { 'a/b.txt': 'abc', 'a.txt': '' });
    // A folder gives its kind and path, a file also its size and digest, with NUL between fields
    // and a newline between entries. What lies in "a" comes before "a.txt", although "." sorts
    // before "/": the order is that of a walk through folders, not of sorted full paths. NUL is
    // written \x00 here because a digit follows it.
    expect(verifiedDirectoryDigest(root)).toBe(
      sha256Hex(`d\0a\nf\0a/b.txt\x003\0${sha256Hex('abc')}\nf\0a.txt\x000\0${sha256Hex('')}`),
    );
  });
});

describe('copying a tree', () => {
  it('copies every file and only into a staging folder', () => {
    const folder = temporaryFolder();
    const source = writeTree(join(folder, 'source'), { 'a/b.txt': 'abc', 'c.txt': 'c' });
    expect(() => copyVerifiedDirectory(source, join(folder, 'target'))).toThrow('rejects a non-staging target');
    const target = join(folder, 'target.staging');
    // Counts the two files, not the folder "a".
    expect(copyVerifiedDirectory(source, target)).toBe(2);
    expect(verifiedDirectoryDigest(target)).toBe(verifiedDirectoryDigest(source));
    expect(() => copyVerifiedDirectory(source, target)).toThrow('staging already exists');
    // The refused "target" was not even created, and the failed second copy left the first one
    // standing.
    expect(readdirSync(folder).sort()).toEqual(['source', 'target.staging']);
  });

  it('leaves nothing behind when it meets a link', () => {
    const folder = temporaryFolder();
    const source = writeTree(join(folder, 'source'), { 'a.txt': 'a' });
    symlinkSync('a.txt', join(source, 'b.txt'));
    expect(() => copyVerifiedDirectory(source, join(folder, 'x.staging'))).toThrow('rejects symbolic links');
    // A link is refused as a source even though it points to a regular file beside it.
    expect(() => copyVerifiedFile(join(source, 'b.txt'), join(folder, 'b'))).toThrow('source file is invalid');
    expect(readdirSync(folder)).toEqual(['source']);
  });

  it('merges what is missing and stops at a difference', () => {
    const folder = temporaryFolder();
    const source = writeTree(join(folder, 'source'), { 'a/new.txt': 'new', 'a/same.txt': 'same' });
    const target = writeTree(join(folder, 'target'), { 'a/same.txt': 'same', 'own.txt': 'own' });
    // Only new.txt counts: same.txt is equal on both sides, and own.txt, which the source lacks,
    // is no conflict.
    expect(mergeVerifiedDirectory(source, target)).toBe(1);
    expect(readFileSync(join(target, 'a/new.txt'), 'utf8')).toBe('new');
    writeFileSync(join(target, 'a/same.txt'), 'edited');
    expect(() => mergeVerifiedDirectory(source, target)).toThrow(`source conflict: ${join(target, 'a/same.txt')}`);
    expect(readFileSync(join(target, 'a/same.txt'), 'utf8')).toBe('edited');
  });
});

describe('promoting staged folders', () => {
  /** `old` has content already, `fresh` does not exist yet. */
  function setUp(onPromotionStep?: (step: PromotionStep, target: string) => void) {
    const folder = temporaryFolder();
    const targets = [writeTree(join(folder, 'old'), { 'text.txt': 'before' }), join(folder, 'fresh')];
    const allowed = new Set(targets);
    // Another instance over the same id and state folder, as a later start of the application
    // would have.
    const open = (observer = onPromotionStep) =>
      new LargeStructureMigrationPromotion('layout-5', join(folder, 'state'), { onPromotionStep: observer });
    const promotion = open();
    for (const target of targets) writeTree(promotion.stagingPath(target), { 'text.txt': 'after' });
    const contents = () =>
      targets.map((target) => (existsSync(target) ? readFileSync(join(target, 'text.txt'), 'utf8') : undefined));
    return { folder, targets, allowed, promotion, open, contents, marker: join(folder, 'state', 'promotion.json') };
  }

  it('keeps the old content until the commit', () => {
    const { folder, targets, allowed, promotion, contents } = setUp();
    promotion.promote(targets, allowed);
    expect(contents()).toEqual(['after', 'after']);
    expect(readFileSync(join(promotion.rollbackPath(targets[0]!), 'text.txt'), 'utf8')).toBe('before');
    expect(() => promotion.promote(targets, allowed)).toThrow('has an unrecovered promotion');
    expect(promotion.recover(allowed, true)).toBe(true);
    // True said that a promotion was there to settle; now none is left.
    expect(promotion.recover(allowed, true)).toBe(false);
    expect(contents()).toEqual(['after', 'after']);
    // Neither staging nor rollback folders remain beside the targets.
    expect(readdirSync(folder).sort()).toEqual(['fresh', 'old', 'state']);
  });

  it('puts everything back when it is not completed', () => {
    const { folder, targets, allowed, promotion, contents } = setUp();
    promotion.promote(targets, allowed);
    promotion.recover(allowed, false);
    // The target that did not exist before is gone again, not left empty.
    expect(contents()).toEqual(['before', undefined]);
    expect(readdirSync(folder).sort()).toEqual(['old', 'state']);
  });

  it('puts everything back when a step fails', () => {
    const { targets, allowed, promotion, contents } = setUp((step, target) => {
      if (step === 'staging_promoted' && target.endsWith('fresh')) throw new Error('the disk is gone');
    });
    // Nobody calls recover here: promote itself undoes both targets before it passes the error on.
    expect(() => promotion.promote(targets, allowed)).toThrow('the disk is gone');
    expect(contents()).toEqual(['before', undefined]);
  });

  // The number says how many observer calls pass before the crash: with 2, the third one throws.
  // Promoting two targets must therefore report at least four steps, or the case for 3 would not
  // crash.
  it.each([0, 1, 2, 3])('is undone at the next start after a crash at step %s', (crashAt) => {
    const { targets, allowed, promotion, open, contents, marker } = setUp();
    let markerAtCrash = '';
    let steps = 0;
    const crashing = open(() => {
      steps += 1;
      if (steps <= crashAt) return;
      // Without its marker the promotion cannot tidy up after itself, as after a real crash.
      markerAtCrash = readFileSync(marker, 'utf8');
      rmSync(marker);
      throw new Error('crash');
    });
    expect(() => crashing.promote(targets, allowed)).toThrow('crash');
    writeFileSync(marker, markerAtCrash);
    // This instance took no part in the crashed run, so the marker and the folders on disk must be
    // enough to undo it.
    expect(promotion.recover(allowed, false)).toBe(true);
    expect(contents()).toEqual(['before', undefined]);
  });

  it('finishes a commit that a crash interrupted, since the old content is half deleted', () => {
    const { targets, allowed, promotion, contents, marker } = setUp();
    promotion.promote(targets, allowed);
    const state = JSON.parse(readFileSync(marker, 'utf8'));
    writeFileSync(marker, JSON.stringify({ ...state, committed: true }));
    rmSync(join(promotion.rollbackPath(targets[0]!), 'text.txt'));
    // False would normally undo the promotion, but the committed mark outweighs it, as the
    // rollback folder can no longer give back its file.
    promotion.recover(allowed, false);
    expect(contents()).toEqual(['after', 'after']);
    expect(existsSync(promotion.rollbackPath(targets[0]!))).toBe(false);
  });

  it('commits nothing when a target is missing', () => {
    const { targets, allowed, promotion, contents } = setUp();
    promotion.promote(targets, allowed);
    rmSync(targets[1]!, { recursive: true });
    expect(() => promotion.recover(allowed, true)).toThrow(`completed target is missing: ${targets[1]}`);
    // The refused commit kept the marker and the rollback folder, so undoing still works
    // afterwards.
    promotion.recover(allowed, false);
    expect(contents()).toEqual(['before', undefined]);
  });

  it('touches only what it was allowed to', () => {
    const { folder, targets, allowed, promotion, marker } = setUp();
    expect(() => promotion.promote([folder], allowed)).toThrow(`promotion target is out of bounds: ${folder}`);
    // Both spellings lead to the same folder, so targets are compared as resolved paths, not as
    // the text given.
    expect(() => promotion.promote([targets[0]!, `${targets[0]}/.`], allowed)).toThrow('duplicate targets');
    expect(() => promotion.promote(targets, new Set(targets.slice(0, 1)))).toThrow('out of bounds');
    // All three refusals came before anything was recorded, so no promotion waits for recovery and
    // the next call can start.
    expect(existsSync(marker)).toBe(false);

    promotion.promote(targets, allowed);
    const state = JSON.parse(readFileSync(marker, 'utf8'));
    const [first] = state.entries;
    // Each forgery changes one thing in a genuine marker, so the message shows which check caught
    // it. The paths in a marker are held to the same bounds as those given to promote.
    const forgeries: [unknown, string][] = [
      [{ ...state, migrationId: 'other' }, 'promotion marker is invalid'],
      [{ ...state, entries: [null] }, 'promotion marker entry is invalid'],
      [{ ...state, entries: [{ ...first, target: folder }] }, 'out of bounds'],
      [{ ...state, entries: [first, first] }, 'duplicate targets'],
      [{ ...state, entries: [{ ...first, rollback: folder }] }, 'promotion marker path is invalid'],
    ];
    for (const [forged, message] of forgeries) {
      writeFileSync(marker, JSON.stringify(forged));
      expect(() => promotion.recover(allowed, true)).toThrow(message);
    }
  });

  it('refuses an id that would lead elsewhere', () => {
    // The constructor already throws, before any path can be asked of the instance.
    expect(() => new LargeStructureMigrationPromotion('../x', temporaryFolder())).toThrow('ID is invalid');
  });
});
