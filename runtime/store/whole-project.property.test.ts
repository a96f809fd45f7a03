/*
 * Checks that a project folder holds all that a person sees on its canvas. For a random list of
 * steps it works on a project in one installation, writes everything out, copies the folder to a
 * second installation and opens it there. The two canvases must then look alike in positions,
 * texts and the contents of pictures. Steps that find nothing to work on do nothing, so a list in
 * any order is valid.
 */
import { randomUUID } from 'node:crypto';
import { cpSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { type Installation, openInstallation } from '../testing/portable-project-fixture.js';

interface Work {
  app: Installation;
  vevaviId: string;
  sessionId: string;
  /** Chooses among what is there. */
  number: number;
}

/**
 * The remainder keeps any number within the list: 7 in a list of 3 gives index 1. For an empty
 * list the remainder is NaN, which is no index, so the result is undefined and the callers skip
 * their step.
 */
const pick = <T>(list: readonly T[], number: number): T | undefined => list[number % list.length];
const cardsOf = ({ app, vevaviId }: Work) => app.services.vevaviStateReads.getVevavi(vevaviId).nodes;

const steps = {
  // The number goes into the title, so a list that holds the same number twice makes two cards
  // with equal text.
  write: ({ app, vevaviId, number }: Work) => void app.addText(vevaviId, `Shot ${number}. Rain`, 'One jar.'),
  import: ({ app, sessionId, number }: Work) => void app.importFile(sessionId, `sky ${number}.png`, `sky ${number}`),
  // The rows are not narrowed to this project, so a picture that was imported elsewhere can be
  // chosen and has to travel with the folder as well.
  async fromLibrary({ app, sessionId, number }: Work) {
    const version = pick(app.rows('asset_fabric_versions'), number);
    if (version) await app.services.materialProjections.projectVersion(sessionId, String(version.id));
  },
  async copy(work: Work) {
    const { vevaviClipboard } = work.app.services;
    const card = pick(cardsOf(work), work.number);
    if (!card) return;
    // A new id for each copy, so the paste takes exactly this copy and not one from an earlier
    // step.
    const clipboardId = randomUUID();
    vevaviClipboard.copy(work.sessionId, [card.id], clipboardId);
    await vevaviClipboard.paste(work.sessionId, clipboardId);
  },
  trash(work: Work) {
    const card = pick(cardsOf(work), work.number);
    if (card) work.app.services.vevaviNodeTrash.remove(work.vevaviId, [card.id]);
  },
  // A list may start with this step or repeat it, so the call has to pass quietly when there is
  // nothing to undo. The same holds for redo.
  undo: ({ app, vevaviId }: Work) => void app.services.vevaviRevisions.restoreLatest(vevaviId, 'undo'),
  redo: ({ app, vevaviId }: Work) => void app.services.vevaviRevisions.restoreLatest(vevaviId, 'redo'),
};

/** What a person sees on the canvas. Fails when a picture is missing. */
function look({ services }: Installation, { vevaviId, sessionId }: { vevaviId: string; sessionId: string }) {
  // Ids are left out of the result, so they may differ between the installations without failing
  // the test. The order of the nodes does count.
  return services.vevaviStateReads.getVevavi(vevaviId).nodes.map(({ position, data }) => {
    const { title, description, items = [] } = data;
    const pictures = items.map(({ id, assetRef }) => {
      const { runtimeLocator } = services.runtimeAssetAccess.resolveArtifactAccess(sessionId, id, assetRef!);
      // Compares what is in the file and not its path, which differs between the two folders.
      return readFileSync(runtimeLocator, 'utf8');
    });
    return { position, title, description, pictures };
  });
}

it('looks the same wherever its folder is opened, whatever was done to it', async () => {
  const step = fc.constantFrom(...(Object.keys(steps) as (keyof typeof steps)[]));
  const run = async (choices: [keyof typeof steps, number][]) => {
    const [home, away] = [openInstallation(), openInstallation()];
    const { services } = home;
    // A second project with a picture of its own, made first so that the library holds something
    // from outside the project under test.
    const elsewhere = services.workspaceCreation.createManagedProject('Moon');
    home.importFile(elsewhere.sessionId, 'moon.png', 'moon');
    const project = services.workspaceCreation.createManagedProject('Film');
    for (const [kind, number] of choices) await steps[kind]({ app: home, ...project, number });
    // The order matters. Waiting writes of the canvas go to the folder first, then the package is
    // written, and only then is the folder copied. Copied earlier, it could lack the latest steps.
    services.vevaviWorkspacePersistence.flush();
    services.projectPackageSchedule.persistProjectPackage(project.projectId);
    const copy = join(away.folder, 'Film');
    cpSync(home.rootOf(project.projectId), copy, { recursive: true });
    expect(look(away, away.open(copy))).toEqual(look(home, project));
  };
  // Lists have 0 to 12 steps with numbers from 0 to 20, so the untouched project is a case too.
  // The RUNS variable sets how many lists are tried, 10 without it.
  await fc.assert(fc.asyncProperty(fc.array(fc.tuple(step, fc.nat(20)), { maxLength: 12 }), run), {
    numRuns: Number(process.env.RUNS ?? 10),
  });
});
