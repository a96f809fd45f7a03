/*
 * Checks `SessionManager` against real files in a temporary folder that is made and removed for
 * each test. Most steps append through one manager and then call `open` again, so that the
 * assertions see what was read back from the disk and not what the first manager held in memory.
 * Several tests damage, move or stretch the file between two such steps. The last one goes round
 * the manager and gives hand-written lines to the parser.
 */
import {
  appendFileSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  type AgentMessage,
  activeTranscriptBranch,
  messageText,
  parseTranscriptEntries,
  SessionManager,
  type TranscriptEntry,
} from './index.js';
import { modelView } from './model-view.js';

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'transcript-'));
  // The folder `new` does not exist yet: opening has to make it.
  path = join(folder, 'new', 'transcript.jsonl');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const open = (file = path): SessionManager => SessionManager.open(file, join(folder, 'copies'));
const said = (content: string): AgentMessage => ({ role: 'user', content, timestamp: 1 });
/**
 * Entries without a message, such as the header or a compaction, are dropped, so the expected
 * lists hold conversation texts only.
 */
const texts = (entries: readonly TranscriptEntry[]): string[] =>
  entries.flatMap((entry) => (entry.type === 'message' ? [messageText(entry.message)] : []));

describe('a transcript', () => {
  it('begins with its format and goes on where it ended', () => {
    const first = open();
    expect(first.leafId()).toBeUndefined();
    first.appendMessage(said('one'));
    const two = first.appendMessage(said('two'));
    const again = open();
    expect(again.entries()[0]).toMatchObject({ type: 'session', format: 'pi-jsonl-v1' });
    // It may lie in a folder that the user passes on.
    expect(readFileSync(path, 'utf8')).not.toContain(folder);
    expect(again.leafId()).toBe(two);
    again.appendMessage(said('three'));
    expect(texts(open().activeBranch())).toEqual(['one', 'two', 'three']);
  });

  it('writes nothing at the old place when its folder was moved meanwhile', () => {
    const session = open();
    session.appendMessage(said('one'));
    renameSync(join(folder, 'new'), join(folder, 'moved'));
    // The manager still has the old path. Its append has to fail before it opens the file, and
    // must not make the folder again.
    expect(() => session.appendMessage(said('two'))).toThrow('Project working directory is unavailable');
    expect(existsSync(join(folder, 'new'))).toBe(false);
    expect(texts(open(join(folder, 'moved', 'transcript.jsonl')).activeBranch())).toEqual(['one']);
  });

  it('loses only the line that a crash tore', () => {
    open().appendMessage(said('one'));
    // The torn line has no line break at its end. The next append has to put one first, or `two`
    // would be glued to the fragment and lost with it.
    appendFileSync(path, '{"type":"message","id":"torn","parentId":null,"message":{"ro');
    const again = open();
    expect(texts(again.activeBranch())).toEqual(['one']);
    again.appendMessage(said('two'));
    expect(texts(open().activeBranch())).toEqual(['one', 'two']);
  });

  it('loses only a damaged line in its middle, also when a summary begins to keep there', () => {
    const session = open();
    const ids = ['one', 'two', 'three'].map((text) => session.appendMessage(said(text)));
    session.appendCompaction({ summary: 'one', firstKeptEntryId: ids[1]!, tokensBefore: 9 });
    const lines = readFileSync(path, 'utf8').split('\n');
    lines[2] = lines[2]!.replace('"role"', '\0\0\0');
    writeFileSync(path, lines.join('\n'));

    const again = open();
    again.appendMessage(said('four'));
    expect(texts(again.activeBranch())).toEqual(['one', 'three', 'four']);
    expect(texts(modelView(again.activeBranch()).messages)).toEqual(['one', 'three', 'four']);
    expect(texts(open(again.writeBranchedCopy(again.leafId()!)).activeBranch())).toEqual(['one', 'three', 'four']);
  });

  it('goes on when it has grown longer than any text can be', () => {
    open().appendMessage(said('one'));
    // Stretches the file with zero bytes to 629,145,600 bytes, more than the roughly 537 million
    // characters that a string can have in V8. Reading it as one text would throw. The filling has
    // no line break either, so the next entry must begin its own line.
    truncateSync(path, 600 * 1024 ** 2);
    open().appendMessage(said('two'));
    expect(texts(open().activeBranch())).toEqual(['one', 'two']);
  });

  it('branches at an earlier entry and keeps the old branch in the file', () => {
    const session = open();
    const one = session.appendMessage(said('one'));
    const old = session.appendMessage(said('old'));
    // `new` gets `one` as its parent and becomes a sibling of `old`. The active branch leaves
    // `old` out, while `entries` still has all three in the order of the file.
    session.branchAt(one);
    session.appendMessage(said('new'));
    const again = open();
    expect(texts(again.activeBranch())).toEqual(['one', 'new']);
    expect(texts(again.entries())).toEqual(['one', 'old', 'new']);
    expect(() => again.branchAt('nowhere')).toThrow('no entry nowhere');

    // The copy ends in `old` although the active branch ends in `new`: the given entry decides,
    // not the current leaf.
    const copy = again.writeBranchedCopy(old);
    const copied = open(copy);
    expect(texts(copied.entries())).toEqual(['one', 'old']);
    expect(copied.entries()[0]).toMatchObject({ type: 'session', format: 'pi-jsonl-v1' });
    copied.appendMessage(said('elsewhere'));
    // The three are `one`, `old` and `new`: what was appended to the copy has not reached the
    // source.
    expect(texts(open().entries())).toHaveLength(3);
    expect(again.writeBranchedCopy('nowhere')).toBeUndefined();
  });

  it('holds accepted steering until it is delivered, once', () => {
    const session = open();
    const one = session.appendMessage(said('one'));
    session.appendSteering({ role: 'user', content: 'steer', timestamp: 2 });
    const again = open();
    // Steering that waits is no part of the branch yet, so the leaf is still `one`.
    expect(again.leafId()).toBe(one);
    // The copy takes the waiting text along. Delivering it there settles it in the copy's file
    // only, so the original can still deliver it in the next step.
    expect(open(again.writeBranchedCopy(one)).deliverSteering()).toMatchObject([{ content: 'steer' }]);
    expect(again.deliverSteering()).toMatchObject([{ content: 'steer' }]);
    expect(open().deliverSteering()).toEqual([]);
    expect(texts(open().activeBranch())).toEqual(['one', 'steer']);
  });

  // In the cycle the walk goes from `c` to `b` and `a`, and stops where `c` would come again. With
  // the unknown parent it stops at `b`, so `a` is not reached although it is in the file.
  it.each([
    { fault: 'a cycle', parents: { a: 'c', b: 'a', c: 'b' }, branch: ['a', 'b', 'c'] },
    { fault: 'an unknown parent', parents: { a: null, b: 'gone', c: 'b' }, branch: ['b', 'c'] },
  ])('is read up to $fault', ({ parents, branch }) => {
    const lines = Object.entries(parents).map(([id, parentId]) =>
      JSON.stringify({ type: 'message', id, parentId, timestamp: '', message: said(id) }),
    );
    // The first line is no JSON and the second is a message entry without its message. Neither may
    // keep the lines after them from being read.
    writeFileSync(join(folder, 'odd.jsonl'), ['not json', '{"type":"message","id":"x"}', ...lines].join('\n'));
    const entries = parseTranscriptEntries(readFileSync(join(folder, 'odd.jsonl'), 'utf8'));
    expect(texts(activeTranscriptBranch(entries))).toEqual(branch);
  });
});
