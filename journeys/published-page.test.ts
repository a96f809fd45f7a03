/*
 * Shows that a page whose publication was cut off is finished by the next start of the
 * application, with its picture inside. The application first takes a picture into a project and
 * closes; then beginToPublish opens the same data in a runtime of its own, starts the publication
 * and shuts down halfway. After the restart the test looks for the page on disk, in the material
 * library and on the canvas.
 */
import { copyFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openSQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { TaskScope } from '../runtime/kernel/task-scope.js';
import { composeProjectShell } from '../runtime/start-up/compose-project-shell.js';
import { createWorkspaceStore } from '../runtime/store/store.js';
import { createRuntimeToolComposition } from '../runtime/tool-tasks/runtime-tool-composition.js';
import { openApplication } from './open-application.js';
import { projectRoot } from './project-root.js';
import { User } from './user.js';

const picture = join(projectRoot, 'renderer/testing/pictures/ferry.webp');

test('a page that was being published is there after the next start, with its picture', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  const folder = await user.createProject('Ferries');
  // The picture is put into the canvas folder from outside, and opening the project again turns it
  // into a card. That also gives beginToPublish an image to find.
  copyFileSync(picture, join(folder, 'Vevavies', 'Untitled canvas', 'ferry.webp'));
  await user.leaveProject('Ferries');
  await user.openProject('Ferries');
  await user.cards('ferry').waitFor();
  // Closed first, because beginToPublish opens the same database from this process.
  await application.close();

  await beginToPublish(join(application.home, 'data'));
  await application.start();
  await user.openProject('Ferries');
  const page = join(folder, 'outputs', 'web', 'Timetable.html');
  // The page carries the bytes of the picture as base64. While the file does not exist the read
  // throws, and expect.poll tries again.
  await expect.poll(() => readFileSync(page, 'utf8')).toContain(readFileSync(picture).toString('base64'));

  await user.press('sidebar.materialLibrary');
  const material = user.page.locator('.material', { hasText: 'Timetable' });
  await material.hover();
  await material.getByRole('button', { name: user.reads('material.putOnVevavi') }).click();
  await user.cards('Timetable').waitFor();
  // With the card of its picture.
  await expect.poll(() => user.connections().count()).toBe(1);
  expect(application.readTroubles()).toEqual([]);
});

/** Publishes in a runtime that ends before a browser has shown the page. */
async function beginToPublish(dataRoot: string): Promise<void> {
  const database = openSQLiteConnection(join(dataRoot, 'state', 'workspace.sqlite'));
  // A promise that never settles holds the publication at the rendering step, so it is still
  // unfinished when the runtime closes.
  const renderHtml = vi.fn(() => new Promise<never>(() => {}));
  const { services } = createWorkspaceStore(database, {
    schemaReady: true,
    bootstrap: 'deferred',
    artifactReviewers: { htmlRenderer: { renderHtml } },
  });
  const artifactRoot = join(dataRoot, 'artifacts');
  const folders = { repoRoot: projectRoot, scratchRoot: dataRoot, artifactRoot };
  const scope = new TaskScope({ owner: 'test' });
  const commands = composeProjectShell(folders, services);
  const tools = createRuntimeToolComposition({ database, services, scope, artifactRoot, ...commands });
  // The newest session comes first, and pluck makes get return the bare id instead of a row.
  const sessionId = database.prepare('SELECT id FROM sessions ORDER BY created_at DESC').pluck().get() as string;
  // The search relies on the picture having been recorded by the application before it closed. Its
  // version id goes into the placeholder in the HTML, which the published page has to replace with
  // the picture.
  const [ferry] = services.assetFabric.searchAssets(sessionId, { kind: 'image' }).items;
  const html = `<h1>Ferries</h1><img alt="Ferry" width="600" src="{{asset:${ferry?.versionId}}}"><p>Every hour.</p>`;
  const publication = tools.durableTaskCoordinator.executeModelTool({
    agentRunId: services.agentRunCreation.create({ sessionId, title: 'Timetable', kernel: 'pi' }),
    sessionId,
    toolCallId: 'call',
    modelToolName: 'html_publish',
    input: { title: 'Timetable', html },
  });
  // Waits until the renderer has been called. The publication takes part in the race so that an
  // early failure surfaces as its own error instead of as a timeout.
  await Promise.race([publication, vi.waitFor(() => expect(renderHtml).toHaveBeenCalled())]);
  // The tools were built on the database, so they close before it.
  tools.close();
  database.close();
}
