/*
 * Drives the tools of createMaterialTools as an agent run would, through openAgentTools, which
 * hands each test a way to call a tool by name together with the cards, the recorded steps and the
 * services behind them. The optional third argument of call names the call: repeating it under the
 * same name must give the answer again without doing the work again, while unnamed calls count as
 * separate ones. Most tests first write files or cards, then call a tool, and then check its
 * answer against the canvas, the disk or the steps. The order within a test matters, since later
 * counts include what earlier calls left behind.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { mp4Film, webmFilm } from '../../../platform/film-fixture.js';
import { installSampleMusic } from '../../components/music-package-fixture.js';
import { createMusicPackageForSession } from '../../components/session-music-package.js';
import type { PreparedVevaviNodeWork } from '../../modules/vevavi-agent/vevavi-agent-context.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createMaterialTools } from './material-tools.js';

it('finds a track, and puts it into the card where the run works, once for each call', async () => {
  const { call, card, cards, context, folder, sessionId, vevaviId, services, steps } =
    openAgentTools(createMaterialTools);
  // This has to come before the sample is installed in the same folder: a package that is not
  // there makes listing fail, and does not pass for an empty list.
  expect(() => createMusicPackageForSession(services, folder)(sessionId).list({})).toThrow('is not installed');
  installSampleMusic(folder);
  // Set before the first call, because the music tools work with the package that
  // createMaterialTools reads from the context.
  context.musicPackage = createMusicPackageForSession(services, folder)(sessionId);
  const found = await call('music_search', { query: 'rain' });
  expect(found).toMatchObject({ version: '1.0.0', tracks: [{ id: 'rain', title: 'Rain' }] });

  const draft = { sessionOrVevaviId: vevaviId, requestedKind: 'audio' as const, initial: { title: 'Mood' } };
  const targetNodeId = services.vevaviNodeCreations.addDraft(draft);
  // The run now works on the draft, so music_use finds its card without a targetNodeId. The cast
  // allows giving only the two fields that matter here.
  context.nodeWork = { targetNodeId, references: [] } as unknown as PreparedVevaviNodeWork;
  expect(await call('music_use', { trackId: 'rain' }, 'once')).toMatchObject({ nodeIds: [targetNodeId] });
  expect(card(targetNodeId)).toMatchObject({ kind: 'artifact', data: { title: 'Rain', contentKind: 'audio' } });
  await call('music_use', { trackId: 'wind' });
  // The call named once comes back after another track has taken the card. Were it carried out
  // again, the title would return from Wind to Rain.
  await call('music_use', { trackId: 'rain' }, 'once');
  expect(card(targetNodeId).data.title).toBe('Wind');
  // Three calls filled the one draft and left two steps: the repeated call adds neither a card nor
  // a step.
  expect([cards().length, steps().map(({ status }) => status)]).toEqual([1, ['completed', 'completed']]);
});

it('gives a track a card of its own, once for each call', async () => {
  const { call, card, cards, context, folder, projectRoot, sessionId, services, steps } =
    openAgentTools(createMaterialTools);
  installSampleMusic(folder);
  context.musicPackage = createMusicPackageForSession(services, folder)(sessionId);
  const data = { eyebrow: '', title: 'Scene' };
  // Twenty cards in one row, at x from 0 to 5700, so that a free place has to be found beside a
  // crowded canvas.
  for (let column = 0; column < 20; column++) {
    const position = { x: column * 300, y: 0 };
    services.vevaviNodeCreations.addNode({ sessionOrVevaviId: sessionId, kind: 'instruction', data, position });
  }
  // With no card in the context and no targetNodeId, the track gets a new card.
  const placed = await call('music_use', { trackId: 'rain' }, 'once');
  expect(await call('music_use', { trackId: 'rain' }, 'once')).toEqual(placed);
  // The 20 cards of the row and one for the track, although music_use ran twice.
  expect(cards()).toHaveLength(21);
  // Near the others, however many there are.
  expect(placed.frame.y).toBeLessThan(500);
  expect(card(placed.nodeIds[0]).data.items).toMatchObject([{ name: 'Rain.ogg', kind: 'audio' }]);
  // Commands find it there.
  expect(existsSync(join(projectRoot, placed.projectFile.projectRelativePath))).toBe(true);
  // An unknown track rejects, but its step stays on record as failed. The repeated call before it
  // left none, which is why three calls give two steps.
  await expect(call('music_use', { trackId: 'snow' })).rejects.toThrow('Music track does not exist');
  expect(steps().map(({ status }) => status)).toEqual(['completed', 'failed']);
});

it('publishes a file of the project once for each call, with its origin', async () => {
  const { call, card, cards, projectRoot, vevaviId, services } = openAgentTools(createMaterialTools);
  // This card is the origin that the published file must point back to, and it counts as the first
  // of the cards below.
  const source = services.vevaviNodeCreations.addNode({
    sessionOrVevaviId: vevaviId,
    kind: 'instruction',
    data: { eyebrow: '', title: 'Mood' },
  });
  writeFileSync(join(projectRoot, 'report.txt'), 'Done');
  const input = { projectRelativePath: 'report.txt', sourceNodeIds: [source] };
  // The file lies in the root of the project, but the answer names its copy in the folder of the
  // canvas.
  const published = await call('project_file_publish', input, 'publish');
  expect(published).toMatchObject({
    status: 'delivered',
    projectFile: { projectRelativePath: 'Vevavies/Untitled canvas/report.txt' },
  });
  expect(card(published.nodeId)).toMatchObject({ sources: [source], data: { title: 'report.txt' } });
  expect(await call('project_file_publish', input, 'publish')).toMatchObject({ nodeId: published.nodeId });
  // The origin and the published card; the repeated call made no third.
  expect(cards()).toHaveLength(2);
  // A new title is for the card, too.
  const onCard = { projectRelativePath: 'report.txt', targetNodeId: published.nodeId };
  // The first round sets a title, the second sends none. A missing title must keep Report and not
  // fall back to report.txt.
  for (const title of ['Report', undefined]) {
    await call('project_file_publish', { ...onCard, title });
    expect(card(published.nodeId).data.title).toBe('Report');
  }
  // The card is what was asked for; its copy in the project comes with the next start.
  rmSync(join(projectRoot, 'outputs'), { recursive: true });
  // A plain file with this name keeps a folder from being made there, yet the next publishing must
  // still be delivered. Removing the folder without force would have thrown had it not existed, so
  // the earlier publishing did leave one.
  writeFileSync(join(projectRoot, 'outputs'), 'in the way');
  writeFileSync(join(projectRoot, 'second.txt'), 'More');
  expect(await call('project_file_publish', { projectRelativePath: 'second.txt' })).toMatchObject({
    status: 'delivered',
  });
  // A path that leads out of the project is refused, and the count after it shows that it left no
  // card: origin, report and second make three.
  await expect(call('project_file_publish', { projectRelativePath: '../secret' })).rejects.toThrow();
  expect(cards()).toHaveLength(3);
});

it('names a film that is made anew after its new title, and connects it with what it is made of now', async () => {
  const { call, card, projectRoot, vevaviId, services } = openAgentTools(createMaterialTools);
  const add = (title: string) =>
    services.vevaviNodeCreations.addNode({
      sessionOrVevaviId: vevaviId,
      kind: 'instruction',
      data: { eyebrow: '', title, description: title },
    });
  const [picture, music, note] = [add('Picture'), add('Music'), add('Note of the user')];
  // Writes to the same cut.mp4 each time, with a width taken from the title so that the two films
  // differ: 16 characters give 106, 15 give 105.
  const publish = (title: string, sourceNodeIds: string[], targetNodeId?: string) => {
    writeFileSync(join(projectRoot, 'cut.mp4'), mp4Film({ width: 90 + title.length }));
    return call('project_file_publish', { projectRelativePath: 'cut.mp4', title, sourceNodeIds, targetNodeId });
  };
  const { nodeId } = await publish('Lume, 30 seconds', [picture, music]);
  // This connection comes from outside the tool, so a later publishing has no say over it.
  services.vevaviRelations.connect(vevaviId, [{ source: note, target: nodeId }]);
  // A function, because the card has to be read anew after each publishing and after the undo.
  const fileOf = () => card(nodeId).file!.vevaviRelativePath;
  expect(fileOf()).toBe('Lume, 30 seconds.mp4');
  await publish('Lume, 8 seconds', [picture], nodeId);
  // The second film names only the picture as its source. Music goes, since the first publishing
  // had connected it, while the note stays because it was connected separately.
  expect([fileOf(), card(nodeId).sources]).toEqual(['Lume, 8 seconds.mp4', [picture, note]]);
  const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  // The film under its former title must not stay in the folder beside the new one.
  expect(readdirSync(vevaviRoot).filter((name) => name.endsWith('.mp4'))).toEqual(['Lume, 8 seconds.mp4']);

  // Undo takes back the connections first, then the film.
  const steps = services.vevaviRevisions.listHistory(vevaviId).filter(({ direction }) => direction === 'undo');
  // Entry 0 would take back only the connections. Restoring entry 1 goes back past both, so the
  // former file name returns and the sources are picture, music and note again.
  services.vevaviRevisions.restoreHistoryRevision(vevaviId, steps[1]!.id, 'undo');
  expect(fileOf()).toBe('Lume, 30 seconds.mp4');
  expect(card(nodeId).sources).toHaveLength(3);
});

it('publishes no picture, film or sound that nobody could open', async () => {
  const { call, cards, projectRoot, vevaviId, services } = openAgentTools(createMaterialTools);
  // A real picture, used twice: its first 60 bytes must be refused, and the whole of it accepted
  // further down.
  const whole = await sharp({ create: { width: 40, height: 30, channels: 3, background: '#248' } })
    .png()
    .toBuffer();
  const write = (name: string, content: string | Buffer) => writeFileSync(join(projectRoot, name), content);
  // The four bytes after RIFF hold the size, here the largest possible, so the file promises far
  // more than follows. With latin1 each of them stays one byte; UTF-8 would write two.
  const sound = Buffer.from('RIFF\xff\xff\xff\xffWAVE and its beginning', 'latin1');
  // Each reason needs to be only a part of the message, as toThrow looks for it inside. The same
  // unfinished film is refused as a film under .mp4 and as a sound under .m4a, so the extension
  // decides what the message speaks of.
  const refused: [name: string, content: string | Buffer, reason: string][] = [
    ['cut.png', whole.subarray(0, 60), 'cut.png is damaged'],
    ['page.png', '<html></html>', 'page.png is damaged, or no picture'],
    ['stopped.mp4', mp4Film({ isFinished: false }), 'The film is incomplete: the command that wrote it did not end'],
    ['cut.mov', mp4Film().subarray(0, -9), 'The film is incomplete'],
    ['stopped.webm', webmFilm({ state: 'stopped' }), 'The film is incomplete'],
    ['page.mp4', '<html></html>', 'page.mp4 is no film'],
    ['stopped.wav', sound, 'The sound is incomplete'],
    ['stopped.m4a', mp4Film({ isFinished: false }), 'The sound is incomplete'],
  ];
  for (const [name, content, reason] of refused) {
    write(name, content);
    await expect(call('project_file_publish', { projectRelativePath: name })).rejects.toThrow(reason);
  }
  // Checked before anything valid is published, so that a card left by a refused file would show.
  expect(cards()).toEqual([]);
  write('whole.png', whole);
  // The frame keeps the shape of the picture: 40 by 30 becomes 155 by 117, close to 4 to 3.
  expect(await call('project_file_publish', { projectRelativePath: 'whole.png' })).toMatchObject({
    status: 'delivered',
    frame: { x: 170, y: 140, width: 155, height: 117 },
  });
  write('upright.mp4', mp4Film({ width: 90, height: 160 }));
  // A live recording is accepted, unlike the stopped one in the table above, so the check has to
  // tell the two apart.
  write('live.webm', webmFilm({ width: 90, height: 160, state: 'live' }));
  for (const name of ['upright.mp4', 'live.webm']) {
    const { frame } = await call('project_file_publish', { projectRelativePath: name });
    // Films of 90 by 160 get an upright frame of about 9 to 16, with nearly the same area as that
    // of the picture above.
    expect(frame).toMatchObject({ width: 101, height: 179 });
  }
  // A card has it already, which does not make it whole.
  const { directory, vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  // Written straight into the folder of the canvas, past the tool, and then published by its path
  // there. That way around must meet the same check.
  writeFileSync(join(vevaviRoot, 'cut.mov'), mp4Film({ isFinished: false }));
  await expect(call('project_file_publish', { projectRelativePath: `${directory}/cut.mov` })).rejects.toThrow(
    'The film is incomplete',
  );
});

it('tells how large a published page is, which the agent cannot see', async () => {
  const { call, projectRoot, services } = openAgentTools(createMaterialTools);
  const page = { width: 794, height: 1_123, contentHeight: 700 };
  // Only the first measurement gets this answer; a later one goes on to the real method.
  const measurePage = vi.spyOn(services.artifactVerification, 'measurePage').mockResolvedValueOnce(page);
  writeFileSync(join(projectRoot, 'handout.html'), '<h1>Open at seven</h1>');
  // The projectFile is set apart because it serves as the input of the second call, which so
  // publishes the delivered copy.
  const { projectFile, ...published } = await call('project_file_publish', { projectRelativePath: 'handout.html' });
  expect(published.page).toEqual(page);
  // Without a browser, the page is there all the same.
  const again = await call('project_file_publish', projectFile);
  // The count of 2 shows that the second call did try to measure. It came back without a page, and
  // still with the same card.
  expect([again.nodeId, again.page, measurePage.mock.calls.length]).toEqual([published.nodeId, undefined, 2]);
});

it('publishes a file from the folder of the canvas on the card that it has', async () => {
  const { call, card, cards, vevaviId, services } = openAgentTools(createMaterialTools);
  const { directory, vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  writeFileSync(join(vevaviRoot, 'cut.mov'), mp4Film());
  writeFileSync(join(vevaviRoot, 'notes.md'), 'Rain');
  // The film comes up twice in calls without a name, so it is the file itself that leads back to
  // its card, not the rule of once for each call.
  for (const name of ['cut.mov', 'notes.md', 'cut.mov']) {
    const { nodeId } = await call('project_file_publish', { projectRelativePath: `${directory}/${name}` });
    // Publishing the unchanged film again must not add a revision to its file.
    expect(card(nodeId)).toMatchObject({ data: { title: name }, file: { revisions: { length: 1 } } });
  }
  // Three calls, two cards. The text of the notes becomes their description.
  expect(cards()).toMatchObject([{ data: {} }, { data: { description: 'Rain' } }]);
});

it('keeps the extension of a file that it publishes under a title', async () => {
  const { call, card, projectRoot } = openAgentTools(createMaterialTools);
  mkdirSync(join(projectRoot, 'films'));
  writeFileSync(join(projectRoot, 'films', 'cut.MOV'), mp4Film());
  // The title doubles as the name of the call, which keeps the two publishings apart.
  const publish = (title: string) =>
    call('project_file_publish', { projectRelativePath: 'films/cut.MOV', title }, title);
  // The .2 at the end of this title is no extension, so .MOV is added after it, in the case that
  // the source file has.
  const { nodeId, projectFile } = await publish('Spot v1.2');
  expect(card(nodeId).data).toMatchObject({ title: 'Spot v1.2', items: [{ name: 'Spot v1.2.MOV', kind: 'video' }] });
  expect(projectFile.projectRelativePath).toBe('Vevavies/Untitled canvas/Spot v1.2.MOV');
  // This title already ends in the extension, if in another case, and must not become Tea.mov.MOV.
  expect(card((await publish('Tea.mov')).nodeId).data.items).toMatchObject([{ name: 'Tea.mov' }]);
});

it('places a material of the library on the canvas', async () => {
  const { call, card, cards, folder, sessionId, services, steps } = openAgentTools(createMaterialTools);
  const localPath = join(folder, 'cat.png');
  writeFileSync(localPath, 'cat');
  const asset = { id: 'cat', name: 'cat.png', kind: 'image' as const, localPath, size: 3 };
  // This puts the file into the library only; the card comes from the tool call below.
  const [ref] = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, [asset]);
  const { versionId } = ref!;
  const { nodeId } = await call('vevavi_asset_project', { versionId }, 'place');
  expect(card(nodeId).data.items).toMatchObject([{ assetRef: { versionId } }]);
  // The repeated call gives the first answer again, with created still true, though it adds no
  // card and no step.
  expect(await call('vevavi_asset_project', { versionId }, 'place')).toMatchObject({ created: true, nodeId });
  expect([cards().length, steps().map(({ status }) => status)]).toEqual([1, ['completed']]);
});

it('searches materials with any number that the model may ask for', async () => {
  const { call } = openAgentTools(createMaterialTools);
  // The parameters allow 100, but a page holds at most 50, so the limit is lowered and the call is
  // not refused.
  expect(await call('material_search', { limit: 100 })).toMatchObject({ items: [], limit: 50 });
});

it('collects a material once the user agrees, and only once', async () => {
  const { call, asked, answer, folder, sessionId, services, steps } = openAgentTools(createMaterialTools);
  const localPath = join(folder, 'cat.png');
  writeFileSync(localPath, 'cat');
  const vevaviItem = { id: 'cat', name: 'cat.png', kind: 'image' as const, localPath, size: 3 };
  const recording = { sessionId, vevaviNodeId: 'node', item: vevaviItem, metadata: { provider: 'test' } };
  // Recording makes the version known to the session without putting it into the personal library,
  // which is still empty after the refusal below.
  const { versionId } = services.artifactVersionRecording.record(recording).assetRef!;
  const personalScope = services.materialLibraryQueries
    .list(sessionId)
    .scopes.find(({ kind }) => kind === 'personal')!.id;
  // Queries the library at each use, so it shows the state before and after collecting.
  const personal = () =>
    services.materialLibraryQueries.list(sessionId, { scopeId: personalScope }).items.map((item) => item.versionId);

  // Not awaited here: the call stays open until the user answers, and awaiting it now would block
  // the test before answer is reached.
  const denied = call('asset_catalog_collect', { versionId }, 'first');
  const notice = { kind: 'assetCatalog.collect', name: 'cat.png' };
  expect(await asked()).toMatchObject({ riskClass: 'R3', executionOwner: 'durable_task', notice });
  answer('deny');
  // A refusal reaches the agent as a rejected call, and nothing has been copied.
  await expect(denied).rejects.toThrow();
  expect(personal()).toEqual([]);

  // A new name makes this a call of its own, and the user is asked again.
  const collected = call('asset_catalog_collect', { versionId }, 'second');
  await asked();
  answer('allow_once');
  const { schema, scopeId, assetRef } = await collected;
  expect([schema, assetRef.versionId]).toEqual(['ambrel.asset.catalog.collect.v1', versionId]);
  expect(scopeId).toBe(personalScope);
  expect(personal()).toEqual([versionId]);
  expect(steps().at(-1)).toMatchObject({ status: 'completed' });
  // The library has a copy of its own.
  rmSync(localPath);
  // With the original file deleted, the version still resolves, now through the library's own
  // storage.
  expect(services.materialLibrary.resolveAccess(sessionId, versionId).connectorId).toBe('managed.library');
});

it('asks nobody about a material that cannot be collected', async () => {
  const { call } = openAgentTools(createMaterialTools);
  // No answer is given here. If the tool asked before checking the version, this call would wait
  // and the test would run out of time.
  await expect(call('asset_catalog_collect', { versionId: 'gone' })).rejects.toThrow('Asset version does not exist');
});
