/*
 * Runs delete commands against an opened project and checks what goes with the canvas and what
 * outlives it. The first test looks at files on disk: the folder of revisions and the library's
 * copy of a picture. The second looks at a kept browser session, which has to be closed once
 * whether the canvas or its whole project is deleted.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { BrowserAutomationSession } from '../browser/browser-automation.js';
import { keepBrowser } from '../browser/kept-browser.js';
import { openProject } from './command-fixture.js';

it('deletes the files of a canvas with all copies, but leaves in the library what only they held', async () => {
  const { send, services, projectId, sessionId } = await openProject();
  const { vevaviId } = services.workspaceCreation.createVevavi('Cats', projectId);
  const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  writeFileSync(join(vevaviRoot, 'cat.png'), 'cat');
  // The picture was only written into the folder, yet reading the canvas has to yield a card for
  // it.
  const [card] = services.vevaviStateReads.getVevavi(vevaviId).nodes;
  const { versionId } = card!.data.items![0]!.assetRef!;
  const textId = services.vevaviNodeCreations.addNode({
    sessionOrVevaviId: vevaviId,
    kind: 'instruction',
    data: { title: 'Plan', description: 'Rain' },
  });
  services.vevaviNodeContentMutations.update({
    sessionOrVevaviId: vevaviId,
    updates: [{ nodeId: textId, description: 'Light' }],
  });
  const revisions = join(vevaviRoot, '../../.ambrel/revisions');
  // Without this check the last expectation could pass although no copy of the text card had ever
  // been written.
  expect(readdirSync(revisions)).toContain(textId);
  await send({ type: 'vevavi.delete', vevaviId, deleteWorkspaceDirectory: true });
  expect(readFileSync(services.materialLibrary.resolveAccess(sessionId, versionId).runtimeLocator, 'utf8')).toBe('cat');
  expect(readdirSync(revisions)).toEqual([card!.id]);
});

it.each(['vevavi.delete', 'project.delete'] as const)('ends the browser of its conversation with %s', async (type) => {
  const { send, sessionId, projectId, vevaviId } = await openProject();
  const options = { profileRoot: '' };
  const browser = new BrowserAutomationSession(options);
  vi.spyOn(browser, 'currentOrigin').mockReturnValue('https://shop.example');
  const close = vi.spyOn(browser, 'close');
  await keepBrowser(sessionId, browser, options);
  await send({ type: 'vevavi.create', title: 'Cats', projectId });
  // Creating another canvas must leave the browser open, so that the close counted below comes
  // from the deletion.
  expect(close).not.toHaveBeenCalled();
  await send({ type, vevaviId, projectId });
  expect(close).toHaveBeenCalledOnce();
});
