/*
 * Tests the query handler against a real project on disk, opened by the fixture, with the
 * installed skills composed for its folder. One helper builds the handler and hands back `ask`
 * beside the fixture's own ids and services, so a test can change files or state directly and then
 * see what a query answers. The tests cover answers read from the workspace, refusals by type and
 * by field, access to many files in one query, and the listing of skills and tools. Each test
 * opens its own project, so what one writes or removes does not reach another.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { RuntimeQuery } from '../../shared/contracts/runtime-queries.js';
import type { WorkspaceCapabilities } from '../../shared/contracts/workspace.js';
import { composeInstalledParts } from '../start-up/compose-installed-parts.js';
import { agentToolDescriptions, listAgentTools } from './agent-tool-descriptions.js';
import { openProject } from './command-fixture.js';
import { createRuntimeQueryHandler } from './runtime-query-handler.js';
import { createWorkspaceCapabilities } from './workspace-capabilities.js';

/**
 * The shell and the model registry are stubs with empty snapshots, while services and skills are
 * real. Answers about projects, files and skills therefore come from the fixture's folder, which
 * also serves as repository and artifact root.
 */
async function openQueries() {
  const project = await openProject();
  const { services, migrationReport } = project;
  const handle = createRuntimeQueryHandler({
    services,
    migrationReport,
    workspaceCapabilities: createWorkspaceCapabilities({
      services,
      projectShell: { snapshot: () => ({ locations: [], runs: [] }) },
      skills: composeInstalledParts(
        { repoRoot: project.folder, artifactRoot: project.folder },
        { notify: () => {}, updateCli: vi.fn() },
      ).skills,
      models: { snapshot: () => [] },
      // An empty object gives no tool a reason to be unavailable. The last test passes reasons to
      // `listAgentTools` itself.
      listTools: () => listAgentTools({}),
    }),
  });
  // `ask` accepts the whole union and answers `unknown`, so tests can send malformed queries with
  // a cast and must cast an answer before they read its fields.
  return { ...project, ask: (query: RuntimeQuery): Promise<unknown> => handle(query) };
}

it('answers from the workspace', async () => {
  const { ask, projectId, sessionId, folder } = await openQueries();
  const path = `${folder}/Projects/Film`;
  expect(await ask({ type: 'runtime.migration.report' })).toMatchObject({ resource: 'workspace-db' });
  expect(await ask({ type: 'project.folder.resolve', projectId })).toMatchObject({ name: 'Film', folder: { path } });
  expect(await ask({ type: 'project.deletion.inspect', projectId })).toEqual({
    projectId,
    projectName: 'Film',
    directory: path,
    sessionIds: [sessionId],
  });
  // The limit and the sort order come back in the answers, which shows that the handler passes on
  // the options left after `type` and `sessionId` are taken out.
  expect(await ask({ type: 'artifact.library.list', sessionId, limit: 5 })).toMatchObject({ families: [], limit: 5 });
  expect(await ask({ type: 'material.library.list', sessionId, sort: 'name' })).toMatchObject({ sort: 'name' });
});

it('refuses what it does not know, and fields that are no text where one is needed', async () => {
  const { ask, sessionId } = await openQueries();
  await expect(ask({ type: 'secrets.list' } as never)).rejects.toThrow(
    'Agent Runtime does not support query: secrets.list',
  );
  // The number is refused by the field check, which names both the query and the field, before the
  // library is asked.
  await expect(ask({ type: 'artifact.library.list', sessionId, query: 5 as never })).rejects.toThrow(
    'The query artifact.library.list has no valid "query"',
  );
  // Here no `assetRef` is sent, and an item id alone does not say which version of a file is
  // meant.
  await expect(ask({ type: 'artifact.access.resolve', sessionId, itemId: 'item' } as never)).rejects.toThrow(
    'Asset preview and export support only an exact file AssetVersion',
  );
});

it('finds the files of many cards at once, and leaves out those that cannot be had', async () => {
  const { ask, services, vevaviId, sessionId } = await openQueries();
  const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  // The files are put straight into the canvas folder, as another program would do it. The read
  // that follows turns them into cards, so it has to come after the writing.
  for (const name of ['a.png', 'b.png']) writeFileSync(join(vevaviRoot, name), name);
  const { nodes } = services.vevaviStateReads.getVevavi(vevaviId)!;
  // Each card holds its file as its first item, and the item id with its `assetRef` makes one
  // question.
  const questions = nodes.map(({ data }) => {
    const { id: itemId, assetRef } = data.items![0]!;
    return { sessionId, itemId, assetRef: assetRef! };
  });
  // The card's title is its file name, so this removes the file of the first card while the
  // question about it stays as it was.
  rmSync(join(vevaviRoot, nodes[0]!.data.title!));
  // Answers keep the places of their questions: the missing first file gives `undefined` at index
  // 0, and the second equals what the single query answers. Dropping the gap would shift every
  // later answer to the wrong card.
  expect(await ask({ type: 'artifact.access.resolveMany', questions })).toEqual([
    undefined,
    await ask({ type: 'artifact.access.resolve', ...questions[1]! }),
  ]);
  await expect(ask({ type: 'artifact.access.resolveMany', questions: [{}] } as never)).rejects.toThrow(
    'The query artifact.access.resolveMany has no valid "questions"',
  );
});

it('lists the skills of the project folder and of the application, and the tools in their order', async () => {
  const { ask, projectId, sessionId, folder } = await openQueries();
  const ownSkill = join(folder, 'Projects/Film/.agents/skills/credits');
  mkdirSync(ownSkill, { recursive: true });
  // The front matter carries the name and the description. The name becomes the `credits` of
  // `project:credits` in the expected list.
  writeFileSync(join(ownSkill, 'SKILL.md'), '---\nname: credits\ndescription: Writes the credits.\n---\n');
  const capabilities = (await ask({ type: 'workspace.capabilities.get', sessionId })) as WorkspaceCapabilities;
  expect(capabilities).toMatchObject({ sessionId, projectId });
  const sources = capabilities.skills.map(({ name, source }) => `${source}:${name}`);
  // `arrayContaining` leaves room for further installed skills. One from each source is enough to
  // show that both are listed.
  expect(sources).toEqual(expect.arrayContaining(['project:credits', 'package:storyboard']));
  expect(agentToolDescriptions).toHaveLength(30);
  // Only a reason that is a text disables a tool: `bash` gets one and is the sole entry left by
  // the filter, while `browser: undefined` stays enabled. Index 1 also pins the place of `bash` in
  // the list.
  expect(listAgentTools({ bash: 'No sandbox', browser: undefined }).filter(({ enabled }) => !enabled)).toEqual([
    { ...agentToolDescriptions[1], enabled: false, unavailableReason: 'No sandbox' },
  ]);
  expect(agentToolDescriptions[1]).toMatchObject({ name: 'bash', capability: 'system.shell.exec', approval: 'none' });
  expect(agentToolDescriptions.find(({ name }) => name === 'shell_exec')).toMatchObject({
    capability: 'system.shell.exec.elevated',
    approval: 'conditional',
  });
});
