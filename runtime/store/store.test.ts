/*
 * Tests the store as a whole, on real databases and folders in a temporary place. Most tests play
 * one process after another: they open a store, work with its services, close it, change something
 * on the disk, and open a store again to see what the start has made of it. Stores opened here run
 * their start-up steps at once, so what a test finds after `open` is already repaired. The last
 * test drives `RuntimeBootstrap` alone, with steps of its own.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { VevaviFileMoves } from '../modules/vevavi/application/vevavi-file-moves.js';
import { readPortableProjectManifest } from '../project-folder/portable-manifests.js';
import { createDatabase } from '../testing/workspace-database.js';
import { RuntimeBootstrap } from './runtime-bootstrap.js';
import { createWorkspaceStore } from './store.js';

/** A workspace on disk, which can be opened again and again as by one process after another. */
function workspaceFolder() {
  const { path, folder, dispose } = createDatabase();
  // Vitest runs these callbacks in reverse order, so the stores opened later are closed before the
  // folder is disposed of.
  onTestFinished(dispose);
  const open = () => {
    const store = createWorkspaceStore(path, {
      agentDataRoot: join(folder, 'agent'),
      managedProjectsRoot: join(folder, 'Projects'),
    });
    // A test may have closed the store itself by then; a second `close` returns at once because
    // the connection is no longer open.
    onTestFinished(() => store.close());
    return store;
  };
  return { folder, open };
}

it('migrates and repairs a database that it opens itself, and closes it', () => {
  const { open } = workspaceFolder();
  const store = open();
  // The steps have run inside `open` already, as `bootstrap` was not deferred. This call only
  // fetches their report.
  const report = store.bootstrap();
  // The order counts as well as the names: `projects` comes last, after the steps for the
  // workspace.
  expect(report.steps.map(({ name }) => name)).toEqual([
    'provider-execution-recovery',
    'artifact-verification-recovery',
    'durable-task-recovery',
    'scheduler-checkpoint-reconciliation',
    'provider-state-projection',
    'sample-workspace-seed',
    'workspace-upgrade-damage-notice',
    'workspace-early-asset-listing',
    'sample-workspace-asset-reconciliation',
    'session-restoration',
    'projects',
  ]);
  // The very same object, which shows that nothing has run a second time.
  expect(store.bootstrap()).toBe(report);
  store.close();
  // The locale is read from the database at each call, so this service reveals that the connection
  // is closed.
  expect(() => store.services.getAppLocale()).toThrow('not open');
});

it('stores texts in the language of the moment, and in Chinese while none is set', () => {
  const { services } = workspaceFolder().open();
  expect(services.safeAssetLabel('  ')).toBe('已验证素材');
  services.setAppLocale('en-US');
  expect(services.safeAssetLabel('  ')).toBe('Verified asset');
  // A locale that the application does not know is stored all the same, and reading it gives the
  // default.
  services.setAppLocale('fr-FR');
  expect(services.getAppLocale()).toBe('zh-CN');
});

it.each(['noted', 'not noted'])('finds all files again after the folder with all data has moved (%s)', (place) => {
  const { folder } = workspaceFolder();
  // Unlike `open` of `workspaceFolder`, this keeps the database, transcripts, projects and imports
  // under one folder, so a single rename moves them all.
  const open = (user: string) => {
    const root = join(folder, user);
    const store = createWorkspaceStore(join(root, 'workspace.sqlite'), {
      agentDataRoot: join(root, 'agent'),
      managedProjectsRoot: join(root, 'projects'),
      managedImportsRoot: join(root, 'artifacts', 'imports'),
    });
    onTestFinished(() => store.close());
    return { ...store, root };
  };
  // Also makes the parent folder in which the database is created. The second `open` needs no such
  // step, since the renamed folder is there.
  mkdirSync(join(folder, 'anna', 'artifacts'), { recursive: true });
  const first = open('anna');
  const { vevaviId, sessionId, projectId } = first.services.workspaceCreation.createManagedProject('Film');
  const localPath = join(first.root, 'artifacts', 'lake.txt');
  writeFileSync(localPath, 'A lake');
  const asset = {
    id: 'lake',
    name: 'lake.txt',
    kind: 'file' as const,
    localPath,
    size: 6,
    contentHash: sha256Hex('A lake'),
  };
  first.services.vevaviNodeCreations.addImportedAssets({ sessionId, assets: [asset] });
  // Only the second case overwrites the noted place, so that the next start has to find the files
  // without it.
  if (place === 'not noted') first.services.workspaceCatalog.setMetadata('data_root', '');
  // Must come before the rename: closing still writes project folders, and would do so at the old
  // paths.
  first.close();
  renameSync(first.root, join(folder, 'anna-maria'));

  const { services, root } = open('anna-maria');
  expect(services.workspaceCatalog.getProjectRoot(projectId)).toBe(join(root, 'projects', 'Film'));
  const [card] = services.vevaviStateReads.getVevavi(vevaviId).nodes;
  const [item] = card!.data.items!;
  const { runtimeLocator } = services.runtimeAssetAccess.resolveArtifactAccess(sessionId, item!.id, item!.assetRef!);
  // The joined path ends in a separator, so a file in a neighbouring folder whose name merely
  // begins with `anna-maria` would not pass.
  expect(runtimeLocator.startsWith(join(root, '/'))).toBe(true);
  expect(readFileSync(runtimeLocator, 'utf8')).toBe('A lake');
});

it('starts although the folders of some projects are away or damaged, and shows them as they were', () => {
  const { open } = workspaceFolder();
  const first = open();
  const createProject = (name: string) => {
    const { projectId, vevaviId } = first.services.workspaceCreation.createManagedProject(name);
    return { vevaviId, root: first.services.workspaceCatalog.getProjectRoot(projectId)! };
  };
  const away = createProject('Away');
  const damaged = createProject('Damaged');
  const whole = createProject('Whole');
  first.close();
  // Three states for the next start to meet: a folder that is gone, a manifest that cannot be
  // parsed, and a manifest that is missing from a folder otherwise in order.
  renameSync(away.root, `${away.root} elsewhere`);
  writeFileSync(join(damaged.root, '.ambrel/project.json'), 'not a package');
  rmSync(join(whole.root, '.ambrel/project.json'));
  const warn = vi.spyOn(console, 'warn').mockReturnValue();

  const { services } = open();
  expect(services.workspaceCatalogQueries.snapshot().projects).toHaveLength(3);
  // The start must not create a folder anew where one is away; otherwise the real one could not
  // simply come back to its place.
  expect(existsSync(away.root)).toBe(false);
  // The two folders that are there have a readable manifest again, which lists the canvas each had
  // before.
  for (const { root, vevaviId } of [damaged, whole]) {
    expect(readPortableProjectManifest(root)?.canvases).toMatchObject([{ id: vevaviId }]);
  }
  warn.mockRestore();
});

it('returns the files of an interrupted change before anybody reads the canvas', () => {
  const { open } = workspaceFolder();
  const first = open();
  const { vevaviId } = first.services.workspaceCreation.createManagedProject('Cats');
  const { projectRoot, vevaviRoot } = first.services.vevaviWorkspacePersistence.get(vevaviId)!;
  const data = { title: 'Note', description: 'A text' };
  first.services.vevaviNodeCreations.addNode({ sessionOrVevaviId: vevaviId, kind: 'instruction', data });
  const { nodes } = first.services.vevaviStateReads.getVevavi(vevaviId);
  const source = join(vevaviRoot, 'Note.md');
  const target = join(projectRoot, '.ambrel/trash/note.md');
  // One above the stored revision, so the move belongs to a change that the database never
  // received.
  const toRevision = (first.services.vevaviDocuments.getDocumentRevision(vevaviId) + 1) as never;
  // Moves the file and leaves the document alone, like a process that ended between the two.
  new VevaviFileMoves({ projectRoot, vevaviId, toRevision }).apply([{ source, target }]);
  first.close();

  const { services } = open();
  // Checked before the canvas is read: opening the store has to be enough to bring the file back.
  expect(existsSync(source)).toBe(true);
  expect(services.vevaviStateReads.getVevavi(vevaviId).nodes).toEqual(nodes);
});

it('brings the packages of projects up to date when it is closed', () => {
  const { open } = workspaceFolder();
  const store = open();
  const { services } = store;
  const { projectId, vevaviId } = services.workspaceCreation.createManagedProject('Cats');
  const root = services.workspaceCatalog.getProjectRoot(projectId)!;
  // Read from the manifest on the disk, not from a service. A missing manifest or one of another
  // schema counts as 0.
  const revision = () => {
    const manifest = readPortableProjectManifest(root);
    return manifest?.schema === 'ambrel.project.v2' ? manifest.package.checkpointRevision : 0;
  };
  const before = revision();
  services.vevaviNodeCreations.addNode({ sessionOrVevaviId: vevaviId, kind: 'instruction', data: { title: 'Note' } });
  // The new card is in the database but not yet in the package, so the rise below is the work of
  // `close`.
  expect(revision()).toBe(before);
  store.close();
  expect(revision()).toBeGreaterThan(before);
});

it('takes over a picture that the user has put into the folder of a canvas', () => {
  const { services } = workspaceFolder().open();
  const { vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Cats');
  const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  mkdirSync(vevaviRoot, { recursive: true });
  writeFileSync(join(vevaviRoot, 'cat.png'), 'a picture');
  // No service has been told of the file; reading the canvas is enough to find a card for it.
  const [node] = services.vevaviStateReads.getVevavi(vevaviId).nodes;
  expect(node?.data.items).toMatchObject([{ name: 'cat.png', kind: 'image' }]);
  const [item] = node!.data.items!;
  const access = services.runtimeAssetAccess.resolveArtifactAccess(sessionId, item!.id, item!.assetRef!);
  // The file is used where the user has put it, not from a copy. 'a picture' has 9 bytes.
  expect(access).toMatchObject({ runtimeLocator: join(vevaviRoot, 'cat.png'), totalBytes: 9 });
});

it('runs all start-up steps again after one has failed, and none while it runs', () => {
  const ran: string[] = [];
  let isBroken = true;
  const startUp: RuntimeBootstrap = new RuntimeBootstrap({
    now: () => 'now',
    steps: [
      { name: 'first', run: () => void ran.push('first') },
      {
        name: 'second',
        run: () => {
          // The inner call is refused, and `expect` catches its error, so the outer run goes on to
          // the next line.
          expect(() => startUp.run()).toThrow('Runtime bootstrap is already running');
          if (isBroken) throw new Error('The disk is full');
          ran.push('second');
        },
      },
    ],
  });
  expect(() => startUp.run()).toThrow('The disk is full');
  // A failed run does not count as done, which is what lets the next call start over.
  expect(startUp.completed).toBe(false);
  isBroken = false;
  expect(startUp.run().steps).toHaveLength(2);
  startUp.run();
  // The failed run leaves one 'first', the repeated run adds 'first' and 'second', and the third
  // call adds nothing because the work is complete.
  expect(ran).toEqual(['first', 'first', 'second']);
});
