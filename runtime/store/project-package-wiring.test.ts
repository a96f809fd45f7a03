/*
 * Runs random series of changes on a project of a fully wired store and checks that its folder can
 * be read and opened by a second installation. Numbers drawn by fast-check are turned into
 * concrete conversations, canvases and cards at the moment of each step, since earlier steps may
 * have removed what was there. The folder is tried twice, once just as the changes left it and
 * once after its package was written on request. A second test blocks the metadata folder and
 * checks that changes still go through and that the package catches up later.
 */
import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import * as fc from 'fast-check';
import { expect, it, vi } from 'vitest';
import { resolvePiSessionTranscript } from '../modules/conversation/session-storage.js';
import { readPortableProjectManifest } from '../project-folder/portable-manifests.js';
import { readProjectAssetManifest } from '../project-folder/project-assets.js';
import { readPortableProjectState } from '../project-folder/project-state-reader.js';
import { describeWithoutIds, openInstallation } from '../testing/portable-project-fixture.js';
import { openWiredServices } from './wired-services-fixture.js';

/**
 * The random name lets one project be copied into the same folder repeatedly, as the property test
 * does twice in a run. Opening a copy also keeps the other installation from working on the
 * original folder.
 */
function copyOf(projectRoot: string, folder: string): string {
  const copy = join(folder, randomUUID());
  cpSync(projectRoot, copy, { recursive: true });
  return copy;
}

/** Reads a package as another installation does that gets the folder. */
function readPackage(projectRoot: string) {
  // The manifest has to be read first, because it names the checkpoint revision that the asset
  // list is read for and tells the state reader what to expect.
  const manifest = readPortableProjectManifest(projectRoot);
  // Besides failing early, the check narrows the type, so that `manifest.package` can be used
  // below.
  if (manifest?.schema !== 'ambrel.project.v2') throw new Error('The folder has no package');
  const { checkpointRevision } = manifest.package;
  const assets = readProjectAssetManifest({ projectRoot, projectId: manifest.id, checkpointRevision });
  return { manifest, assets, state: readPortableProjectState(projectRoot, manifest) };
}

function openProject() {
  const store = openWiredServices();
  const { services } = store;
  const { projectId, vevaviId } = services.workspaceCreation.createManagedProject('Cats');
  const projectRoot = services.workspaceCatalog.getProjectRoot(projectId)!;
  const agentDataRoot = join(store.folder, 'agent');
  return {
    ...store,
    projectId,
    vevaviId,
    projectRoot,
    /** What the agent appends to its transcript while it works. */
    write: (sessionId: string) => {
      const { transcriptPath } = resolvePiSessionTranscript(services.sessionTranscripts, agentDataRoot, sessionId);
      // Appending creates a missing file but not a missing folder, so the first write of a
      // conversation needs this.
      mkdirSync(dirname(transcriptPath), { recursive: true });
      appendFileSync(transcriptPath, '{}\n');
    },
  };
}

type Project = ReturnType<typeof openProject>;

/** Chosen among what is there. */
interface Choice {
  vevaviId: string;
  sessionId: string;
  /**
   * Left undefined, it stands for no card: `trash` then does nothing, and `converse` and `work` go
   * on without one.
   */
  nodeId?: string;
  number: number;
}

/**
 * The steps a random series is made of. Results are ignored, only an exception fails the run. With
 * `satisfies` the keys stay known to the compiler, so `kinds` is a list of exactly these names and
 * a new entry joins the random series by itself.
 */
const changes = {
  createVevavi: ({ services, projectId }: Project, { number }: Choice) =>
    services.workspaceCreation.createVevavi(`Canvas ${number}`, projectId),
  rename: ({ services }: Project, { vevaviId, number }: Choice) =>
    services.workspaceCatalogLifecycle.renameVevavi(vevaviId, `Name ${number}`),
  archive: ({ services }: Project, { vevaviId }: Choice) => services.workspaceCatalogLifecycle.archiveVevavi(vevaviId),
  deleteVevavi: ({ services }: Project, { vevaviId }: Choice) => services.workspaceVevaviDeletion.delete(vevaviId),
  addText: ({ services }: Project, { vevaviId, number }: Choice) =>
    services.vevaviNodeCreations.addNode({
      sessionOrVevaviId: vevaviId,
      kind: 'instruction',
      data: { title: randomUUID(), description: `Text ${number}` },
    }),
  trash: ({ services }: Project, { vevaviId, nodeId }: Choice) =>
    nodeId && services.vevaviNodeTrash.remove(vevaviId, [nodeId]),
  undo: ({ services }: Project, { vevaviId }: Choice) => services.vevaviRevisions.restoreLatest(vevaviId, 'undo'),
  converse: ({ services, write }: Project, { vevaviId, nodeId }: Choice) =>
    write(services.sessionCreation.create({ vevaviId, options: { boundNodeId: nodeId } })),
  // The transcript grows while the run is still open, and the run is completed afterwards, in the
  // order in which an agent would do it.
  work: ({ services, write }: Project, { sessionId, nodeId }: Choice) => {
    const runId = services.agentRunCreation.create({ sessionId, title: 'Draw', kernel: 'pi', vevaviNodeId: nodeId });
    write(sessionId);
    services.agentRunUpdates.update(runId, { status: 'completed' });
  },
} satisfies Record<string, (project: Project, choice: Choice) => unknown>;

const kinds = Object.keys(changes) as (keyof typeof changes)[];
/**
 * Up to twelve pairs of a kind and a number from 0 to 20; the size `max` lets the length go up to
 * that bound. The number picks the target and also goes into names and texts.
 */
const steps = fc.array(fc.tuple(fc.constantFrom(...kinds), fc.nat(20)), { maxLength: 12, size: 'max' });

it('writes packages that another installation can read and open, whatever was done before', async () => {
  // Shared by all runs of the property, so what one run opens there stays for the next unless it
  // is deleted.
  const away = openInstallation();
  await fc.assert(
    fc.property(steps, (steps) => {
      const project = openProject();
      const { services, projectId, projectRoot } = project;
      for (const [kind, number] of steps) {
        const { sessions } = services.conversationSessionQueries.snapshot();
        // With three conversations the number 7 picks index 1. With none, the remainder is NaN,
        // the lookup gives undefined and the series ends there.
        const session = sessions[number % sessions.length];
        if (!session) break;
        const { vevaviId, id: sessionId } = session;
        const { nodes } = services.vevaviStateReads.getVevavi(vevaviId);
        // The extra place in the divisor stands for no card: with three cards, 6 gives index 2,
        // the last card, while 7 gives index 3 and so undefined.
        const nodeId = nodes[number % (nodes.length + 1)]?.id;
        changes[kind](project, { vevaviId, sessionId, nodeId, number });
      }
      // As it is found while the application runs, or after it was killed.
      const early = away.open(copyOf(projectRoot, away.folder));
      expect(early.projectId).toBe(projectId);
      // Makes room for the second copy below, which carries the same project id.
      away.services.projectDeletion.delete(projectId);

      // An opened project always has a canvas to work on.
      services.workspaceCreation.createVevavi('Last', projectId);
      // Writes the package at once, so that the comparisons below don't depend on when the
      // schedule would have done it.
      services.projectPackageSchedule.persistProjectPackage(projectId);
      const { manifest, state } = readPackage(projectRoot);
      // Both sides are sorted because the package promises the same set of ids here, not the same
      // order.
      const idsOf = (table: string) => project.database.prepare(`SELECT id FROM ${table} ORDER BY id`).pluck().all();
      expect(state.sessions.map(({ id }) => id).sort()).toEqual(idsOf('sessions'));
      expect(manifest.canvases.map(({ id }) => id).sort()).toEqual(idsOf('canvases'));
      const files = readdirSync(projectRoot, { recursive: true, withFileTypes: true }).filter((entry) =>
        entry.isFile(),
      );
      for (const { parentPath, name } of files) {
        // Read as latin1, each byte becomes one character, so the path can be searched for in the
        // SQLite checkpoint as well as in text. A path of this machine would mean nothing in
        // another installation.
        expect(readFileSync(join(parentPath, name), 'latin1')).not.toContain(project.folder);
      }
      const { projectId: openedId } = away.open(copyOf(projectRoot, away.folder));
      expect(describeWithoutIds(away, openedId).content).toEqual(describeWithoutIds(project, projectId).content);
    }),
    { numRuns: 15 },
  );
});

it('counts no change as failed because the project folder cannot be written, and tells of it there later', () => {
  const { services, projectId, vevaviId, projectRoot } = openProject();
  const { workspaceCatalogLifecycle: lifecycle, projectPackageSchedule } = services;
  const { vevaviId: otherId } = services.workspaceCreation.createVevavi('Other', projectId);
  const report = vi.spyOn(console, 'error').mockReturnValue();
  const metadata = join(projectRoot, '.ambrel');
  renameSync(metadata, `${metadata} away`);
  // With a plain file under the folder's name, nothing can be written beneath it, whoever runs the
  // test. Taking away permissions would not stop root.
  writeFileSync(metadata, 'No folder');
  lifecycle.renameProject(projectId, 'Dogs');
  lifecycle.setVevaviPinned(vevaviId, true);
  lifecycle.archiveVevavi(otherId);
  // The three changes above have returned without throwing; the failure shows up in the log alone.
  expect(report).toHaveBeenCalledWith(expect.stringContaining('is behind'), expect.anything());
  report.mockRestore();

  rmSync(metadata);
  renameSync(`${metadata} away`, metadata);
  // The folder is back by now, but no further change is made to the project, so the package has to
  // be requested by hand before the flush can write it.
  projectPackageSchedule.requestAll();
  projectPackageSchedule.flush();
  expect(readPackage(projectRoot).manifest.name).toBe('Dogs');
});
