/*
 * Interrupts changes of a canvas at one disk step after another and checks that the next start
 * finds the state before the change or the state after it, and nothing between. watchDisk swaps
 * the writing functions of node:fs, so that a hook runs ahead of each step and can copy the folder
 * or throw. killedDuring turns such copies into restarts, while the failing cases build a fresh
 * canvas for each step. Both lead through restart, whose outcomes expectDoneOrNot compares. The
 * last three tests cover a folder that is away, edits made outside the canvas, and which notes
 * recovery accepts.
 */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { basename, dirname, join, relative } from 'node:path';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { AssetAccessDescriptor } from '../../../shared/contracts/assets.js';
import { openSQLiteConnection, type SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { withCopiesAhead } from '../../project-folder/copies-ahead.js';
import { isClosedToWriting } from '../../project-tools/protected-paths.js';
import { filesIn, openCanvasFolder } from '../../testing/canvas-folder-fixture.js';
import { startCanvasServices } from '../../testing/canvas-services.js';
import { recoverInterruptedFileMoves } from '../vevavi/application/vevavi-file-moves.js';
import type { VevaviFileJournal } from '../vevavi/ports/vevavi-file-binding.js';
import { takeVevaviFragment } from '../vevavi-transfer/vevavi-fragment.js';
import { VevaviFragmentImportService } from '../vevavi-transfer/vevavi-fragment-import-service.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { noteFileWrite } from './file-write-notes.js';
import { recoverVevaviFileBackups } from './recover-vevavi-file-backups.js';

afterEach(() => void vi.restoreAllMocks());

type Canvas = ReturnType<typeof openCanvasFolder>;

/** Each prepares a canvas, and answers the change of it. */
const changes: Record<string, (canvas: Canvas) => () => unknown> = {
  'a new text': (canvas) => () => canvas.addText('New', 'One'),
  'another text': (canvas) => {
    const nodeId = canvas.addText('Plan', 'One');
    return () => canvas.fillText(nodeId, 'Two');
  },
  'the same text again': (canvas) => {
    const nodeId = canvas.addText('Plan', '');
    canvas.fillText(nodeId, 'One');
    // expectDoneOrNot requires the first and the last outcome to differ, so even the same text
    // must show in what restart reads, for example in the list of revisions.
    return () => canvas.fillText(nodeId, 'One');
  },
  'another text where the first was in no file yet': (canvas) => {
    const { vevaviId, services } = canvas;
    const data = { title: 'Plan', description: 'One' };
    services.vevaviDocuments.insertNode({ id: 'card', vevaviId, kind: 'instruction', x: 0, y: 0, data });
    return () => canvas.fillText('card', 'Two');
  },
  'a text in place of a picture': (canvas) => {
    const nodeId = canvas.importFile('sky.png', 'picture');
    return () => canvas.fillText(nodeId, 'Two');
  },
  'a new picture': (canvas) => () => canvas.importFile('sky.png', 'blue'),
  'a new picture that was copied ahead': ({ folder, projectRoot, sessionId, services }) => {
    const localPath = join(folder, 'sky.png');
    fs.writeFileSync(localPath, 'blue');
    // Size and hash must fit the file written above: "blue" has four bytes.
    const asset = { id: 'sky', name: 'sky.png', kind: 'image' as const, localPath, size: 4 };
    const assets = [{ ...asset, contentHash: sha256Hex('blue') }];
    const add = () => services.vevaviNodeCreations.addImportedAssets({ sessionId, assets });
    return () => withCopiesAhead({ files: [localPath], projectRoot }, add);
  },
  'another picture': (canvas) => {
    const nodeId = canvas.importFile('sky.png', 'blue');
    return () => canvas.bind(nodeId, 'sky.jpg', 'black');
  },
  'a return to an earlier text': (canvas) => {
    const nodeId = canvas.addText('Plan', 'One');
    canvas.fillText(nodeId, 'Two');
    return () => canvas.setCurrent(nodeId, 1);
  },
  'a paste of a text and a picture': (canvas) => {
    const { services, vevaviId, sessionId } = canvas;
    const nodeIds = [canvas.addText('Plan', 'One'), canvas.importFile('sky.png', 'blue')];
    const nodes = services.vevaviDocuments.findDocumentNodes(vevaviId, nodeIds);
    // Index 1 is the picture only if the nodes come back in the order of nodeIds.
    const { id, localPath = '', size = 0, contentHash = '' } = nodes[1]!.data.items![0]!;
    const file = { sessionId, runtimeLocator: localPath, totalBytes: size, contentHash } as AssetAccessDescriptor;
    const imports = new VevaviFragmentImportService({
      documents: services.vevaviDocuments,
      mutateVevavi: services.mutateVevavi,
      files: services.vevaviFileBindings,
      projectFiles: {
        prepareProjectArtifactDeliveries: () => {},
        syncGeneratedArtifactsToProject: async () => [],
      },
      versionWrites: services.artifactVersionWrites,
      createId: randomUUID,
      host: {
        recordArtifactVersion: (recording) => services.artifactVersionRecording.record(recording),
        measuredVevaviNodeSizes: () => new Map(),
        vevaviWorkspace: (id) => services.vevaviWorkspacePersistence.get(id),
        copy: (key) => key,
      },
    });
    return () =>
      imports.importFragment({
        sessionId,
        vevaviId,
        reason: 'Paste',
        fragment: takeVevaviFragment({
          title: '',
          nodes,
          edges: [],
          revisions: new Map(),
          measuredSizes: new Map(),
          createdAt: '',
        }),
        chooseOrigin: () => ({ x: 900, y: 0 }),
        sourceVevaviId: vevaviId,
        sourceFiles: new Map([[id, file]]),
      });
  },
  'the undo of another text': (canvas) => {
    canvas.describe(canvas.addText('Plan', 'One'), 'Two');
    // Handed over as a bare function, so undo has to work without its receiver. The change that it
    // takes back was finished above, and only the undo is interrupted.
    return canvas.undo;
  },
  'the undo of a deletion of several cards': (canvas) => {
    // Cards with one title need numbered file names, and the undo has to bring back all three or
    // none.
    const nodeIds = ['One', 'Two', 'Three'].map((text) => canvas.addText('Plan', text));
    canvas.services.vevaviNodeTrash.remove(canvas.vevaviId, nodeIds);
    return canvas.undo;
  },
};

/**
 * Only calls of these functions count as moments. Opening a file with openSync, as the notes of a
 * change do, is none, so its effect is first seen at the next listed step. A change that writes by
 * another function needs that one here to be interrupted there.
 */
const diskSteps = ['appendFileSync', 'copyFileSync', 'mkdirSync', 'renameSync', 'rmSync', 'writeFileSync'] as const;

/** Runs the operation, and `before` ahead of every step of it that changes something on the disk. */
async function watchDisk(operation: () => unknown, before: () => void): Promise<void> {
  const originals = Object.fromEntries(diskSteps.map((step) => [step, fs[step]]));
  const setSteps = (functions: object) => {
    Object.assign(fs, functions);
    // Named imports of node:fs follow an assignment to its default export only after this call.
    // Without it, the modules under test would go on using the previous functions.
    syncBuiltinESMExports();
  };
  const watched = Object.fromEntries(
    diskSteps.map((step) => [
      step,
      (...given: unknown[]) => {
        // The hook may write to the disk itself, as remember does. With the watched functions
        // still in place, its own steps could count as moments and call the hook again.
        setSteps(originals);
        try {
          // If this throws, the step is not carried out, and the change gets the error as if the
          // disk function had thrown it.
          before();
          return Reflect.apply(originals[step]!, fs, given);
        } finally {
          setSteps(watched);
        }
      },
    ]),
  );
  setSteps(watched);
  try {
    // Awaited inside the try, so that the functions stay watched until an asynchronous change has
    // ended, not just until it has returned its promise.
    await operation();
  } finally {
    setSteps(originals);
  }
}

/** What the next process finds, after it has read the canvas. */
function restart(database: SQLiteConnection, { folder, projectRoot, vevaviId, vevaviRoot }: Canvas) {
  const { vevaviDocuments, vevaviStateReads } = startCanvasServices(database, folder).services;
  // Comes before the canvas is read, because a card whose file still lies elsewhere would count as
  // having lost it. The revision in the database tells whether a move is finished or taken back.
  recoverInterruptedFileMoves({
    projectRoots: [projectRoot],
    documentRevision: (id) => vevaviDocuments.getDocumentRevision(id),
  });
  const { nodes } = vevaviStateReads.getVevavi(vevaviId);
  // Holds no ids or positions: outcomes are compared as JSON, and in the failing cases each comes
  // from a canvas built anew.
  return {
    cards: nodes.map(({ data, file }) => [
      data.title,
      data.description,
      file?.revisions.map((revision) => revision.contentHash),
    ]),
    files: filesIn(vevaviRoot),
    copies: countCopies(projectRoot),
  };
}

/** How many files the revisions have for themselves, whole ones and others. */
function countCopies(projectRoot: string): number {
  const folder = join(projectRoot, '.ambrel', 'revisions');
  if (!fs.existsSync(folder)) return 0;
  return fs.readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile()).length;
}

/** The outcomes of one change that met with something at every moment, from the first to the last. */
function expectDoneOrNot(outcomes: object[]): { before: number; after: number } {
  const texts = outcomes.map((outcome) => JSON.stringify(outcome));
  const [before, after] = [texts[0]!, texts.at(-1)!];
  expect(after).not.toBe(before);
  expect(texts.filter((text) => text !== before && text !== after)).toEqual([]);
  // The outcomes B, B, A, A give 1 and 2. If the change came and went, as in B, A, B, A, they give
  // 2 and 1, so a caller can tell a single switch by after being before + 1.
  return { before: texts.lastIndexOf(before), after: texts.indexOf(after) };
}

/**
 * What a process leaves behind that is killed during the change, at each moment from its beginning to its end; and how the
 * next one finds it, after whatever happens `meanwhile`.
 */
async function killedDuring(
  canvas: Canvas,
  change: () => unknown,
): Promise<((meanwhile?: () => void) => ReturnType<typeof restart>)[]> {
  const { database, folder } = canvas;
  // Stands beside the folder, since a folder cannot be copied into itself.
  const moments = `${folder}-moments`;
  onTestFinished(() => fs.rmSync(moments, { recursive: true, force: true }));
  let count = 0;
  const remember = () => fs.cpSync(folder, join(moments, String(count++)), { recursive: true });
  await watchDisk(change, remember);
  // The finished change is a moment too: five steps give six restarts.
  remember();
  // The copies were made with the database open, as a killed process leaves it. It must be closed
  // before the first restart removes the folder.
  database.close();

  return Array.from({ length: count }, (_, moment) => (meanwhile = () => {}) => {
    // Each restart puts its moment back at the same path, so none sees what an earlier one has
    // repaired, and they must run one after another.
    fs.rmSync(folder, { recursive: true });
    fs.cpSync(join(moments, String(moment)), folder, { recursive: true });
    // Belongs to the processes that have the database open.
    fs.rmSync(join(folder, 'workspace.sqlite-shm'), { force: true });
    meanwhile();
    const next = openSQLiteConnection(join(folder, 'workspace.sqlite'));
    try {
      return restart(next, canvas);
    } finally {
      next.close();
    }
  });
}

describe.each(Object.entries(changes))('%s is either there or not', (_name, prepare) => {
  it('when the process is killed at any moment', async () => {
    const canvas = openCanvasFolder();
    const restarts = await killedDuring(canvas, prepare(canvas));
    const { before, after } = expectDoneOrNot(restarts.map((restart) => restart()));
    // A killed process has one point at which the change becomes final: from there on, every later
    // moment must find it done.
    expect(after).toBe(before + 1);
  });

  // `step` counts within one run, and `first` is where the trouble begins. With first 2, one way
  // fails step 2 alone, the other step 2 and all that follow.
  it.each<[string, (step: number, first: number) => boolean]>([
    ['when any step fails', (step, first) => step === first],
    ['when its drive goes away at any moment', (step, first) => step >= first],
  ])('%s', async (_way, fails) => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const outcomes: object[] = [];
    // The number of outcomes so far is the step to fail next. If a change takes three steps, the
    // runs for 0, 1 and 2 fail, and the one for 3 meets no failure, ends the loop and gives the
    // outcome of the whole change.
    for (let hasFailed = true; hasFailed; ) {
      const canvas = openCanvasFolder();
      const change = prepare(canvas);
      let step = 0;
      hasFailed = false;
      try {
        await watchDisk(change, () => {
          if (!fails(step++, outcomes.length)) return;
          hasFailed = true;
          throw new Error('The disk is gone');
        });
      } catch (error) {
        // The change may also cope with the failure and not throw. If it throws, it must be this
        // error and not one from its own cleaning up.
        expect(error).toEqual(new Error('The disk is gone'));
      }
      outcomes.push(restart(canvas.database, canvas));
    }
    // Asks only for one of the two outcomes, not for a single switch: whether the change survives
    // may depend on which step fails.
    expectDoneOrNot(outcomes);
  });
});

it('finds a card whole whose drive was away at the next start, while the canvas went on', async () => {
  const canvas = openCanvasFolder();
  const { projectRoot, vevaviId, folder } = canvas;
  const [other, ...nodeIds] = ['Cast', 'Plan', 'Shots'].map((title) => canvas.addText(title, 'One'));
  const trash = () => canvas.services.vevaviNodeTrash.remove(vevaviId, nodeIds);
  const away = `${projectRoot} away`;
  for (const restart of await killedDuring(canvas, trash)) {
    const { cards, files } = restart(() => {
      fs.renameSync(projectRoot, away);
      // Two starts without the folder, each raising the revision of the canvas by a move. What the
      // first start knew has to outlast the second, or a half-done move would be judged by a later
      // revision.
      for (let day = 0; day < 2; day += 1) {
        const database = openSQLiteConnection(join(folder, 'workspace.sqlite'));
        const { vevaviNodeGeometryMutations } = startCanvasServices(database, folder).services;
        vevaviNodeGeometryMutations.move({
          sessionOrVevaviId: vevaviId,
          positions: [{ nodeId: other!, x: 900, y: day }],
        });
        database.close();
      }
      fs.renameSync(away, projectRoot);
    });
    // Holds for both outcomes: three cards with three files if the removal was not committed,
    // otherwise Cast with its own.
    expect(Object.keys(files).sort()).toEqual(cards.map(([title]) => `${title}.md`).sort());
  }
});

it('keeps what the user writes between a crash and the next start, and what was there before', async () => {
  const canvas = openCanvasFolder();
  const { projectRoot, pathOf } = canvas;
  const nodeId = canvas.addText('Plan', 'One');
  fs.writeFileSync(pathOf('Plan.md'), 'Edited before');
  for (const restart of await killedDuring(canvas, () => canvas.fillText(nodeId, 'Two'))) {
    let replaced = '';
    const { cards, files } = restart(() => {
      // What the user overwrites here is lost by the user's own hand, so it counts as found below.
      // At some moments the file may be set aside and missing.
      if (fs.existsSync(pathOf('Plan.md'))) replaced = fs.readFileSync(pathOf('Plan.md'), 'utf8');
      fs.writeFileSync(pathOf('Plan.md'), 'Edited after');
    });
    expect(files).toEqual({ 'Plan.md': 'Edited after' });
    expect(cards).toEqual([['Plan', 'Edited after', expect.any(Array)]]);
    const kept = fs
      .readdirSync(join(projectRoot, '.ambrel'), { recursive: true, withFileTypes: true })
      .flatMap((entry) => (entry.isFile() ? fs.readFileSync(join(entry.parentPath, entry.name), 'utf8') : []));
    // Both earlier contents must be in the closed folder or in what was just overwritten; other
    // files may be there as well.
    expect([...kept, replaced]).toEqual(expect.arrayContaining(['# Plan\n\nOne\n', 'Edited before']));
  }
});

it('takes nothing for notes of a change that an agent can write, and no link', () => {
  const { projectRoot, vevaviId, pathOf } = openCanvasFolder();
  fs.writeFileSync(pathOf('Mine.md'), 'Mine');
  const workspace = { projectRoot, vevaviId, vevaviRoot: dirname(pathOf('Mine.md')) } as VevaviWorkspace;
  const journal: VevaviFileJournal = { entries: [] };
  const contentHash = sha256Hex('Mine');
  noteFileWrite(workspace, journal, {
    nodeId: 'card',
    revisionId: 'new',
    isNewRevision: true,
    path: 'Mine.md',
    contentHash,
  });
  const notes = journal.notes!.path;
  expect(isClosedToWriting(relative(projectRoot, notes).split('/'))).toBe(true);
  const elsewhere = pathOf(basename(notes));
  fs.renameSync(notes, elsewhere);
  fs.symlinkSync(elsewhere, notes);

  // No card and no revision is known, so the noted write counts as not committed, and recovery
  // deletes Mine.md once it accepts the notes.
  const nothing = { listFileScanNodes: () => [], findDocumentNode: () => undefined, find: () => undefined };
  const recover = () =>
    recoverVevaviFileBackups({ repository: nothing, documents: nothing, nodeRevisions: nothing }, workspace);
  recover();
  expect(fs.existsSync(pathOf('Mine.md'))).toBe(true);
  // Replaces the link by the file itself. The same notes now take effect, which shows that only
  // their place and kind kept Mine.md before.
  fs.renameSync(elsewhere, notes);
  recover();
  expect(fs.existsSync(pathOf('Mine.md'))).toBe(false);
});
