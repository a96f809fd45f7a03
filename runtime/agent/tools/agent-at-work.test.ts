/*
 * Lets the whole agent loop run against a test gateway whose chat service answers by rule or by
 * script. Signing in gives the token under which the provider is registered, and the session sends
 * its prompts there. The tool calls that come back act on the project of the tools fixture, and
 * the tests read the cards and the recorded steps from its services. A tool that asks the user
 * holds the prompt open until the test answers.
 */
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import {
  createAgentSession,
  LoopSettings,
  ModelRuntime,
  messageText,
  ResourceLoader,
  SessionManager,
} from '../../../packages/agent-loop/index.js';
import type { ChatPart } from '../../../packages/local-services/index.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import { openTestGateway } from '../../gateway/gateway-fixture.js';
import { createPiGatewayStreamSimple } from '../../gateway/pi-gateway-stream.js';
import { createTovinModelDefinition } from '../../gateway/tovin-models.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createPiCustomTools } from './pi-custom-tools.js';
import { piToolNames } from './pi-tool-names.js';

/** An agent led by the local services, which answer by simple rules or by script. */
async function openAgent() {
  const { services, authTokenClient } = await openTestGateway();
  const agent = openAgentTools((context, cwd) => createPiCustomTools({ context, cwd }));
  const { projectRoot: cwd, folder: agentDir } = agent;
  const customTools = agent.tools();

  const { access_token: access, expires_in } = await services.signIn();
  // The service counts in seconds, the credential in milliseconds since the epoch: 3,600 becomes
  // now plus 3,600,000.
  const tokens = { access, refresh: '', expires: Date.now() + expires_in * 1_000 };
  const credential = { type: 'oauth', ...tokens } as const;
  const modelRuntime = new ModelRuntime({
    credentials: {
      // Reading and changing give the same credential for the whole test, and nothing is kept.
      read: async () => credential,
      list: async () => [],
      modify: async () => credential,
      delete: async () => {},
    },
  });
  const definition = createTovinModelDefinition('hy3');
  // Has to be registered before the session is made, because the model is then looked up by this
  // provider id.
  modelRuntime.registerProvider({
    id: 'ambrel',
    name: 'Ambrel',
    api: 'openai-completions',
    models: [definition],
    baseUrl: `${services.addresses.openApiBaseUrl}/v1/llm`,
    oauth: { name: 'Ambrel', login: async () => tokens, refreshToken: async () => tokens, getApiKey: () => access },
    stream: createPiGatewayStreamSimple({ authTokenClient }),
  });
  const settings = new LoopSettings({ cwd, agentDir, projectTrusted: false });
  const folders = { cwd, agentDir, settings };
  const session = await createAgentSession({
    cwd,
    settings,
    modelRuntime,
    customTools,
    tools: piToolNames(customTools),
    model: modelRuntime.findModel('ambrel', definition.id)!,
    resourceLoader: new ResourceLoader({ ...folders, extensionPaths: [], systemPrompt: 'You are a test.' }),
    sessionManager: SessionManager.open(join(agentDir, 'transcript.jsonl'), agentDir),
  });
  onTestFinished(() => session.dispose());
  return { ...agent, session, script: (...parts: ChatPart[]) => services.script({ service: 'chat', chat: { parts } }) };
}

it('asks for the plan, and writes the cards in rows', async () => {
  const { session, cards, asked, answer, steps } = await openAgent();
  // Not awaited yet: the prompt ends only after the question has its answer, so waiting here would
  // block the test.
  const done = session.prompt('Make a board of 4 ideas for a birthday party');
  await asked();
  // The form overrides the prompt: the topic becomes Tea, and the heading below shows it.
  answer('allow_once', { source: 'form', values: { 'board.topic': 'Tea', 'board.count': '4' } });
  await done;
  expect(session.lastAssistantText()).toContain('The board is ready, with 4 ideas');
  const [heading, ...ideas] = cards();
  expect(heading!.data.title).toBe('Ideas: Tea');
  const { x, y } = heading!.position;
  // Four cards to a row: the heading and three ideas share one, and the fourth idea starts the
  // next at the x of the heading.
  expect(ideas.slice(0, 3).map(({ position }) => position.y)).toEqual([y, y, y]);
  expect(ideas[3]!.position.x).toBe(x);
  expect(steps().map(({ status }) => status)).toEqual(Array(steps().length).fill('completed'));
});

it('connects and arranges the shots of a film', async () => {
  const { session, cards, card, steps } = await openAgent();
  await session.prompt('A storyboard with 5 shots about a paper boat');
  const shots = cards().filter(({ data }) => /^\d/.test(data.title));
  const ids = shots.map(({ id }) => id);
  // Each shot has the one before it as its source, except the first and the fifth, which have
  // none.
  expect(ids.map((id) => card(id).sources)).toEqual([[], [ids[0]], [ids[1]], [ids[2]], []]);
  const [{ x, y }, ...others] = cards().map(({ position }) => position) as [Point, ...Point[]];
  // Columns are 284 apart, so column 3 lies 852 to the right of the first card.
  const column = (number: number) => x + number * 284;
  expect(others.map((place) => place.x)).toEqual([column(1), column(2), column(3), x, x, column(1)]);
  expect(others.slice(0, 3).map((place) => place.y)).toEqual([y, y, y]);
  // The script has room for each of its lines, so that nothing has to be enlarged or moved afterwards.
  expect(cards().at(-1)!.data).toMatchObject({ width: 788, height: 24 + 5 * 20 });
  // One connecting call makes all the links, and no step for moving or resizing follows.
  expect(steps().map(({ toolName }) => toolName)).toEqual([...Array(7).fill('vevavi_create_node'), 'vevavi_connect']);
  expect(new Set(steps().map(({ status }) => status))).toEqual(new Set(['completed']));
});

it('hears what is wrong with a call, and nothing happens', async () => {
  const { session, script, cards, steps } = await openAgent();
  const mistakes: [name: string, args: object, problem: string][] = [
    ['vevavi_move_nodes', { positions: [{ nodeId: 'a', x: 'far', y: 1 }] }, '/positions/0/x must be number'],
    ['vevavi_create_node', { titel: 'Tea', text: 'Green' }, 'additional properties (titel)'],
    ['vevavi_delete_nodes', { nodeIds: [] }, '/nodeIds must NOT have fewer than 1 items'],
    ['request_user_interaction', { title: 'Plan' }, "must have required property 'steps'"],
    ['write', { path: 'note.txt' }, "must have required property 'content'"],
    ['hammer', { command: 'ls' }, 'There is no tool named hammer'],
  ];
  // All six go into one script, so a refused call must not keep the next from being answered.
  await script(...mistakes.map(([name, args]) => ({ toolCall: { name, arguments: args } })));
  await session.prompt('Go');
  const results = session.messages.filter(({ role }) => role === 'toolResult');
  expect(results.map(messageText)).toEqual(mistakes.map(([, , problem]) => expect.stringContaining(problem)));
  // A call refused for its name or its arguments does not even leave a step.
  expect([...cards(), ...steps()]).toEqual([]);
});
