/*
 * Publishes a page into a project folder, changes the file there and checks which pages the
 * library then lists, in the same installation and in others that open a copy of the folder. The
 * setup ingests the page as an asset and delivers it to the project; its edit function overwrites
 * the delivered file and persists the package, which is when the change is taken up. The listing
 * reads the text behind each entry, so a right name with wrong content fails too.
 */
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { type Installation, openInstallation } from '../testing/portable-project-fixture.js';

const original = '<h1>Ferries</h1><p>Every hour.</p>';

/** A project in which the agent has published a page. */
async function openPublished() {
  const app = openInstallation();
  const { services, folder } = app;
  const { projectId, sessionId } = services.workspaceCreation.createManagedProject('Ferries');
  const localPath = join(folder, 'made.html');
  writeFileSync(localPath, original);
  const file = { name: 'Timetable.html', kind: 'html' as const };
  // The length counts characters, which equals the bytes only as long as the page is plain ASCII.
  const [size, contentHash] = [original.length, sha256Hex(original)];
  const assetRef = services.assetFabric.ingestAsset(sessionId, {
    ...file,
    ingestKey: 'page',
    shape: 'file',
    contentDigest: contentHash,
    totalBytes: size,
    integrityStatus: 'verified',
    replica: { runtimeLocator: localPath },
  });
  const item = { ...file, id: 'page', localPath, size, contentHash, assetRef };
  await services.projectArtifactDeliveryService.syncGeneratedArtifactsToProject(sessionId, [item]);
  const root = app.rootOf(projectId);
  return {
    app,
    root,
    sessionId,
    // Changes the delivered file in the project folder; the source at localPath keeps the original
    // text.
    edit(content: string) {
      writeFileSync(join(root, 'outputs/web/Timetable.html'), content);
      services.projectPackageSchedule.persistProjectPackage(projectId);
    },
  };
}

/** What the library of the project lists, with what each page shows. */
function libraryOf({ services }: Installation, sessionId: string) {
  // Sorted by name, so the edited page comes before the original and the expected lists can rely
  // on that order.
  return services.assetFabric
    .searchAssets(sessionId, { sort: 'name' })
    .items.map(({ name, versionId }) => [
      name,
      readFileSync(services.assetFabric.resolveReplicaForRuntime(sessionId, versionId).runtimeLocator, 'utf8'),
    ]);
}

function openCopy(root: string) {
  const other = openInstallation();
  const copy = join(other.folder, 'Copy');
  cpSync(root, copy, { recursive: true, preserveTimestamps: true });
  return { other, root: copy, ...other.open(copy) };
}

const half = original.replace('hour', 'half');

it('lists a page that somebody has edited beside the original, also where the folder is copied to', async () => {
  const { app, root, sessionId, edit } = await openPublished();
  edit(original.replace('hour', 'day'));
  // The next edit takes the place of the last one.
  edit(half);
  const both = [
    ['Edited Timetable.html', half],
    ['Timetable.html', original],
  ];
  expect(libraryOf(app, sessionId)).toEqual(both);
  const copy = openCopy(root);
  expect(libraryOf(copy.other, copy.sessionId)).toEqual(both);

  // There, too.
  writeFileSync(join(copy.root, 'outputs/web/Timetable.html'), '<p>Closed</p>');
  copy.other.services.projectPackageSchedule.persistProjectPackage(copy.projectId);
  const third = openCopy(copy.root);
  // The edit made in the copy has replaced the half-hourly one that came with it, while the
  // original is still there.
  expect(libraryOf(third.other, third.sessionId)).toEqual([['Edited Timetable.html', '<p>Closed</p>'], both[1]]);
});

it('lists nothing new for a page that is being synchronised, or was put back', async () => {
  const { app, root, sessionId, edit } = await openPublished();
  const alone = [['Timetable.html', original]];
  // Cut to 20 characters the page ends at "<p>E", as a file does that has arrived only in part.
  // Neither this, nor an empty file, nor the unchanged text counts as an edit.
  for (const content of [original.slice(0, 20), '', original]) {
    edit(content);
    expect(libraryOf(app, sessionId)).toEqual(alone);
    const { other, sessionId: there } = openCopy(root);
    expect(libraryOf(other, there)).toEqual(alone);
  }
  const { edit: editAgain, ...another } = await openPublished();
  editAgain(half);
  // Putting the original back adds no entry, but it does not take away the edit made before it
  // either.
  editAgain(original);
  const { other, sessionId: there } = openCopy(another.root);
  expect(libraryOf(other, there)).toEqual([['Edited Timetable.html', half], ...alone]);
});
