/*
 * Exercises the composed tools over a wired workspace. Most tests call a tool through the
 * coordinator under the name that the model uses, so binding, policy and approval take part as
 * they do in a run. One test reads source files instead, to find adapters that no package imports.
 * The last one covers the switch in the environment and the closing of the composition.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { TaskScope } from '../kernel/task-scope.js';
import { composeProjectShell } from '../start-up/compose-project-shell.js';
import { openWiredServices } from '../store/wired-services-fixture.js';
import { createRuntimeToolComposition } from './runtime-tool-composition.js';

/**
 * Gives each test its own services, project and run. An empty environment is the default here, so
 * the switches of the machine that runs the tests have no influence.
 */
function setUp(environment = {}) {
  const { database, services, folder } = openWiredServices();
  const { sessionId, vevaviId } = services.workspaceCreation.createManagedProject('Project');
  const agentRunId = services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  // Or the package of the project would be written after the end of the test.
  onTestFinished(() => services.projectPackageSchedule.flush());
  const scope = new TaskScope({ owner: 'test' });
  const commands = composeProjectShell({ repoRoot: folder, artifactRoot: folder, scratchRoot: folder }, services);
  const tools = createRuntimeToolComposition({
    database,
    services,
    scope,
    artifactRoot: folder,
    environment,
    ...commands,
  });
  return {
    database,
    services,
    sessionId,
    vevaviId,
    tools,
    // The call id follows from the tool name, as in "write call". Two calls of one tool within a
    // test therefore share an id; a test that needs two separate calls has to give them different
    // ids.
    call: (modelToolName: string, input: object) =>
      tools.durableTaskCoordinator.executeModelTool({
        agentRunId,
        sessionId,
        toolCallId: `${modelToolName} call`,
        modelToolName,
        input,
      }),
  };
}

it('lists every durable tool that there is', () => {
  const textsIn = (folder: string) =>
    readdirSync(new URL(folder, import.meta.url))
      .filter((name) => name.endsWith('.ts') && !name.endsWith('.test.ts'))
      .map((name) => ({ name, text: readFileSync(new URL(folder + name, import.meta.url), 'utf8') }));
  const packages = textsIn('./').map(({ text }) => text);
  // The slash and the closing quote make this match a whole import path: `html-publish-adapter.ts`
  // is looked for as `/html-publish-adapter.js'`, so a longer file name that merely ends or begins
  // the same way does not count.
  const isListed = (name: string) => packages.some((text) => text.includes(`/${name.replace('.ts', '.js')}'`));
  const tools = textsIn('../tool-adapters/').filter(({ text }) => text.includes('durableTool({'));
  // Without this, a changed marker text would find no tools, and the next line would pass on an
  // empty list.
  expect(tools.length).toBeGreaterThan(0);
  expect(tools.filter(({ name }) => !isListed(name)).map(({ name }) => name)).toEqual([]);
});

it('lets the agent see a canvas whose cards look like places of this machine', async () => {
  const { services, vevaviId, call } = setUp();
  const nodeId = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId });
  services.vevaviNodeContentMutations.updateDraftIntent(vevaviId, { nodeId, prompt: 'Like /Users/me/cat.png' });
  expect(await call('vevavi_inspect', {})).toMatchObject({
    schema: 'ambrel.vevavi-inspection.v4',
    nodes: [{ id: nodeId, prompt: 'Like /Users/me/cat.png' }],
  });
});

it('does nothing on a web page that the user has not allowed, whoever calls the tool', async () => {
  const { call } = setUp();
  const click = { origin: 'https://example.org', action: 'click', target: { by: 'css', value: '#buy' } };
  await expect(call('browser', click)).rejects.toThrow('missing user approval bound to the current input');
});

it('lets the agent write into its project', async () => {
  const { services, sessionId, call } = setUp();
  expect(await call('write', { path: 'notes.md', content: 'hello' })).toMatchObject({ path: 'notes.md', byteSize: 5 });
  const folder = services.projectWorkspaceQueries.get(sessionId).folder!.path;
  expect(readFileSync(join(folder, 'notes.md'), 'utf8')).toBe('hello');
});

it('can be switched off and closed', async () => {
  const { call, tools, database } = setUp({ AMBREL_DURABLE_TASK_VEVAVI_INSPECT: '0' });
  await expect(call('vevavi_inspect', {})).rejects.toThrow(
    'vevavi.inspect Durable Task canary does not allow new tasks',
  );
  // The second round shows that closing twice does not throw. The database is still open
  // afterwards, because it belongs to the one who passed it in.
  for (const _ of ['once', 'again']) tools.close();
  await expect(call('write', { path: 'notes.md', content: 'hello' })).rejects.toThrow('is closed');
  expect(database.open).toBe(true);
});
