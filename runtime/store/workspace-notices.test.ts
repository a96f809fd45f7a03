/*
 * Runs one scenario over real rows and files: JSON is broken in stored node revisions and asset
 * versions, and later an output folder is swapped for a symbolic link. Ordinary reads and a
 * package write then meet the damage, and what they leave behind is gathered from `messages` by
 * the id prefix `notice.`.
 */
import { renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { openInstallation } from '../testing/portable-project-fixture.js';

/**
 * Resolves from `setImmediate`, so microtasks that were queued before it have run by then.
 */
const nextTurn = () => new Promise((resolve) => setImmediate(resolve));

it('tells once, and beside it, what is damaged or cannot be read', async () => {
  const app = openInstallation();
  const { services, database } = app;
  const { projectId, vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Film');
  app.addText(vevaviId, 'Brief', 'One jar');
  app.importFile(sessionId, 'sky.png', 'sky');
  const [sky] = services.assetFabric.searchAssets(sessionId, {}).items;
  await services.projectArtifactDeliveryService.deliverVersion(sessionId, sky!.versionId);
  // Lets the two updates below store text that a CHECK constraint would refuse.
  database.pragma('ignore_check_constraints = ON');
  database.exec(`UPDATE node_revisions SET recipe_json = '{"a' WHERE recipe_json IS NOT NULL`);
  const notices = () => app.rows('messages').filter(({ id }) => String(id).startsWith('notice.'));
  database.exec(`UPDATE asset_fabric_versions SET metadata_json = '{"a'`);
  services.vevaviStateReads.getVevavi(vevaviId);
  // This second read meets the same damage; a repeated notice would make the set of contents
  // smaller than the list.
  services.vevaviStateReads.getVevavi(vevaviId);
  services.assetFabric.searchAssets(sessionId, {});
  await nextTurn();
  const told = notices();
  expect(new Set(told.map(({ content }) => content)).size).toBe(told.length);
  expect(told[0]).toMatchObject({ session_id: sessionId, role: 'system', kind: 'event' });
  const contents = told.map(({ content }) => content).join();
  expect(contents).toContain('an earlier version of the card “');
  expect(contents).toContain(
    'On the canvas “Untitled canvas” of the Project “Film”, a part of what the library knows of “sky.png”',
  );

  const [delivery] = app.rows('project_artifact_deliveries');
  // The first segment of the delivery's relative path: `a/b.png` gives `a`.
  const outputs = join(app.rootOf(projectId), String(delivery!.relative_path).split('/')[0]!);
  renameSync(outputs, `${outputs} elsewhere`);
  // The old path still leads to the files, but now through a link.
  symlinkSync(`${outputs} elsewhere`, outputs);
  services.projectPackageSchedule.persistProjectPackage(projectId);
  await nextTurn();
  expect(notices().at(-1)!.content).toContain('These files cannot be read');
});
