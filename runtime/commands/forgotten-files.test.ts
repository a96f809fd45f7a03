/*
 * Tests which stored files outlive the project that made them. openPictures builds a project with
 * a photo and a smaller picture made of it, and a case may then tie that picture to something
 * outside the project: a pasted card, a library entry or a copy of the database. tidy runs the
 * clean-up and tells whether the stored object and its manifest are both still there. The tie has
 * to exist before deleteProject is called, and it is the tidy after it that shows whether the tie
 * held.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { assetCollectInputHash } from '../modules/asset-fabric/artifact-identities.js';
import { startProviderRecoveryWorker } from '../modules/provider-recovery/provider-recovery-worker.js';
import { fileContentIdentity } from '../project-folder/atomic-files.js';
import { openProject } from './command-fixture.js';

/** A project whose canvas shows a photo and a smaller one that was made of it. Its files are those of the application. */
async function openPictures() {
  const project = await openProject();
  const { services, folder, send, sessionId, database, vevaviId } = project;
  const localPath = join(folder, 'boat.png');
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  await sharp({ create: { width: 800, height: 600, channels: 3, background: '#000', noise } })
    .png()
    .toFile(localPath);
  const { byteSize: size, contentHash } = fileContentIdentity(localPath);
  const photo = { id: 'boat', name: 'boat.png', kind: 'image', localPath, size, contentHash } as const;
  const { nodeId: sourceNodeId, items } = await services.piArtifactCollectionDelivery.deliver(sessionId, {
    title: 'Boat',
    description: '',
    provider: 'test',
    items: [{ ...photo, width: 800, height: 600 }],
  });
  const { versionId } = items[0]!.assetRef!;
  const picture = { versionId, sourceNodeId, fit: 'inside', format: 'png', quality: 90, width: 400 } as const;
  // Fitting 800 × 600 inside a width of 400 gives 400 × 300. No target card is named, so the
  // result comes on a new card, which is the one node on the canvas that is not the source.
  await send({ type: 'image.transform.run', sessionId, ...picture, withoutEnlargement: true });
  const made = services.vevaviStateReads.getVevavi(vevaviId).nodes.find(({ id }) => id !== sourceNodeId)!;

  const artifactRoot = join(folder, 'artifacts');
  // Takes the first row without any ordering, so it relies on the transformation being the one
  // thing that has stored a manifest by now.
  const [{ manifest }] = database
    .prepare<[], { manifest: string }>('SELECT manifest_json AS manifest FROM artifact_object_manifests')
    .all() as [{ manifest: string }];
  // One result leaves two files under the artifact root: the object at its relative key, and the
  // manifest named after the execution key.
  const { executionKey, items: stored } = JSON.parse(manifest);
  const files = [stored[0].relativeKey, `manifests/${executionKey}.json`].map((key) => join(artifactRoot, key));
  return {
    ...project,
    made,
    files,
    /** Does what follows a start. Answers whether the files of the picture are still there. */
    async tidy(): Promise<boolean> {
      // The worker is stopped as soon as its start has resolved, so what counts is the work done
      // up to then. Its reconcile function does nothing, which keeps provider executions out of
      // these tests. A single missing file is enough for the answer false.
      await services.deleteForgottenFiles(new AbortController().signal);
      const artifactManifests = services.artifactObjectManifestService;
      const reconcileProviderExecutions = async () => {};
      (await startProviderRecoveryWorker({ artifactRoot, artifactManifests, reconcileProviderExecutions })).stop();
      return files.every((file) => existsSync(file));
    },
    async deleteProject() {
      // The directory is looked up while the project still exists. Its folder goes before the
      // records do, so a picture that can still be opened afterwards must be stored somewhere
      // else.
      const { directory } = services.projectDeletion.inspect(project.projectId);
      rmSync(directory!, { recursive: true });
      await send({ type: 'project.delete', projectId: project.projectId });
    },
  };
}

it('shares what a result keeps out of sight, and nothing that the user sees', async () => {
  const { made, files, database } = await openPictures();
  const replicas = database
    .prepare<[string], string>('SELECT runtime_locator FROM asset_fabric_replicas WHERE version_id = ?')
    .pluck()
    .all(made.data.items![0]!.assetRef!.versionId);
  // The replicas of one version are told apart by a part of their path: revisions for the hidden
  // copy, outputs for the one the user can see.
  const [hidden, seen] = [/revisions/, /outputs/].map((place) => replicas.find((path) => place.test(path))!);
  // Equal inode numbers mean one file under two names, which equal contents would not prove. The
  // hidden copy may share with the stored object. The visible ones may not, because writing into
  // such a file in place would change the stored object too.
  const file = (path: string) => statSync(path).ino;
  expect(file(hidden!)).toBe(file(files[0]!));
  expect([seen!, made.data.items![0]!.localPath!].map(file)).not.toContain(file(files[0]!));
});

it('leaves nothing of a deleted project in the data of the application', async () => {
  const { tidy, deleteProject, files, database } = await openPictures();
  // A clean-up while the project is alive must touch nothing. Without this step, files that were
  // deleted too early would pass the test as well.
  expect(await tidy()).toBe(true);
  await deleteProject();
  await tidy();
  expect(files.filter((file) => existsSync(file))).toEqual([]);
  expect(database.prepare('SELECT * FROM artifact_object_manifests').all()).toEqual([]);
});

it('keeps what a card in another project shows that was copied from there', async () => {
  const { send, services, made, sessionId, tidy, deleteProject } = await openPictures();
  const other = await send({ type: 'project.create', name: 'Other' });
  const clipboardId = crypto.randomUUID();
  await send({ type: 'vevavi.fragment.copy', sessionId, nodeIds: [made.id], clipboardId });
  await send({ type: 'vevavi.fragment.paste', sessionId: other.sessionId!, clipboardId });
  await deleteProject();
  await tidy();
  const [copy] = services.vevaviStateReads.getVevavi(other.vevaviId!).nodes;
  const [item] = copy!.data.items!;
  // Asks through the session of the other project, as the one that made the picture is gone.
  const { runtimeLocator } = services.runtimeAssetAccess.resolveImageTransformSource(
    other.sessionId!,
    item!.assetRef!.versionId,
  );
  // A width of 400 proves that it is the smaller picture and not the photo, which is 800 wide.
  expect((await sharp(readFileSync(runtimeLocator)).metadata()).width).toBe(400);
  // Removing the card and undoing that brings it back out of the history, and the path it then
  // names must still lead to a file.
  await send({ type: 'vevavi.node.remove', sessionId: other.sessionId!, nodeIds: [copy!.id] });
  await send({ type: 'vevavi.undo', sessionId: other.sessionId! });
  expect(existsSync(services.vevaviStateReads.getVevavi(other.vevaviId!).nodes[0]!.data.items![0]!.localPath!)).toBe(
    true,
  );
});

it('keeps what such a card has shown before', async () => {
  const { send, services, made, sessionId, tidy, deleteProject } = await openPictures();
  const other = await send({ type: 'project.create', name: 'Other' });
  const clipboardId = crypto.randomUUID();
  await send({ type: 'vevavi.fragment.copy', sessionId, nodeIds: [made.id], clipboardId });
  await send({ type: 'vevavi.fragment.paste', sessionId: other.sessionId!, clipboardId });
  const readCard = () => services.vevaviStateReads.getVevavi(other.vevaviId!).nodes[0]!;
  const { id: nodeId, file } = readCard();
  // The text takes the place of the picture, so during the clean-up only an earlier revision of
  // the card still refers to it.
  services.vevaviNodeContentMutations.fillText(other.vevaviId!, { nodeId, text: 'A boat' });
  await deleteProject();
  await tidy();
  // The card was read before the text came, so the first revision in that reading is the one with
  // the picture.
  const revisionId = file!.revisions[0]!.id;
  await send({ type: 'vevavi.node.revision.setCurrent', sessionId: other.sessionId!, nodeId, revisionId });
  expect((await sharp(readFileSync(readCard().data.items![0]!.localPath!)).metadata()).width).toBe(400);
});

it('keeps what another library lists, with its card or without', async () => {
  const { services, send, made, tidy, deleteProject, files } = await openPictures();
  const { versionId } = made.data.items![0]!.assetRef!;
  const other = await send({ type: 'project.create', name: 'Other' });
  // Lists the version in the second project without pasting a card there.
  await services.materialProjections.projectVersion(other.sessionId!, versionId);
  await deleteProject();
  expect(await tidy()).toBe(true);
  const { runtimeLocator } = services.runtimeAssetAccess.resolveImageTransformSource(other.sessionId!, versionId);
  expect(existsSync(runtimeLocator)).toBe(true);
  // With the second project gone too, nothing lists the picture any more, and the clean-up that
  // spared the files before has to remove them.
  await send({ type: 'project.delete', projectId: other.projectId! });
  await tidy();
  expect(files.filter((file) => existsSync(file))).toEqual([]);
});

it('keeps what the personal library lists', async () => {
  const { services, send, sessionId, made, tidy, deleteProject } = await openPictures();
  const { versionId } = made.data.items![0]!.assetRef!;
  const effect = { sourceVersionIds: [versionId], effectId: 'collect' };
  // The hash is taken from the very fields that are sent along, so the two cannot disagree.
  services.assetFabric.collectToPersonalCatalog(sessionId, { ...effect, inputHash: assetCollectInputHash(effect) });
  const other = await send({ type: 'project.create', name: 'Other' });
  await deleteProject();
  expect(await tidy()).toBe(true);
  // The search runs in a project that never had the picture on a card or in an import of its own,
  // so the hit has to come from the personal catalog.
  const listed = services.assetFabric.searchAssets(other.sessionId!, {}).items;
  expect(listed).toMatchObject([{ versionId }]);
  expect(existsSync(services.materialLibrary.resolveAccess(other.sessionId!, versionId).runtimeLocator)).toBe(true);
});

it.each(['backups/workspace-daily-1.sqlite', 'damaged/2027/workspace.sqlite'])(
  'keeps what %s knows, for as long as it is there',
  async (name) => {
    const { tidy, deleteProject, database, files } = await openPictures();
    const kept = join(dirname(database.name), name);
    mkdirSync(dirname(kept), { recursive: true });
    // The backup is a real copy, taken while the project is still in it. The damaged file is plain
    // text that no database can be read from, and the files have to stay for it all the same.
    if (name.startsWith('backups')) await database.backup(kept);
    else writeFileSync(kept, 'damaged');
    await deleteProject();
    expect(await tidy()).toBe(true);
    // Nothing else changes between the two clean-ups, so it is this file alone that held the
    // pictures.
    rmSync(kept);
    await tidy();
    expect(files.filter((file) => existsSync(file))).toEqual([]);
  },
);

it('deletes imports that no library lists any more, once nobody can be about to use them', async () => {
  const { services, send, sessionId, folder, tidy, deleteProject } = await openPictures();
  const importTo = async (session: string, name: string) => {
    const localPath = join(folder, name);
    // The name doubles as the content, which gives each import its own hash. By that hash the
    // managed copy is found again in the list.
    writeFileSync(localPath, name);
    const { byteSize: size, contentHash } = fileContentIdentity(localPath);
    const assets = [{ id: name, name, kind: 'file', localPath, size, contentHash } as const];
    await send({ type: 'asset.addMany', sessionId: session, assets, destination: 'library' });
    return services.managedAssetImports.list().find((copy) => copy.contentHash === contentHash)!.path;
  };
  const other = await send({ type: 'project.create', name: 'Other' });
  const [gone, used] = [await importTo(sessionId, 'notes.pdf'), await importTo(other.sessionId!, 'plan.pdf')];
  await deleteProject();
  await tidy();
  // No library lists notes.pdf any more, but its copy has only just been written, so it stays for
  // now.
  expect([gone, used].map((path) => existsSync(path))).toEqual([true, true]);
  // Sets both files back by 25 hours. The one still in use is aged as well, to show that age alone
  // does not get a file deleted.
  const dayBefore = new Date(Date.now() - 25 * 3_600_000);
  for (const path of [gone, used]) utimesSync(path, dayBefore, dayBefore);
  await tidy();
  expect([gone, used].map((path) => existsSync(path))).toEqual([false, true]);
});
