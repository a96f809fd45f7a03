/*
 * Sends commands that must fail, and checks the message as well as what was left behind. For one
 * command, refusal compares the row changes and the messages to pages before and after it. One
 * test feeds it values and ids that are refused, another takes well-formed commands and spoils one
 * field at a time. The test between them holds the exception: when no model is found, the command
 * fails, yet pages still hear of what was created.
 */
import { describe, expect, it } from 'vitest';
import type { RuntimeCommand } from '../../shared/contracts/runtime-commands.js';
import { openCommands, openProject } from './command-fixture.js';

type Project = Awaited<ReturnType<typeof openProject>>;

/** The message of a command that has told pages nothing and written nothing. */
async function refusal({ send, published, database }: Project, command: RuntimeCommand): Promise<string> {
  // SQLite counts here the rows inserted, updated or deleted since the connection was opened, so
  // an equal number before and after means that the command changed no row through it.
  const writes = () => database.prepare('SELECT total_changes()').pluck().get();
  const before = writes();
  // Emptied in place, because the fixture goes on adding to this same array. Without this,
  // messages from the setup or from an earlier command would count against this one.
  published.length = 0;
  // A command that succeeds gives the text "completed" instead of throwing, so the caller's
  // comparison fails and shows what happened.
  const message = await send(command).then(
    () => 'completed',
    (error: Error) => error.message,
  );
  // The command stands on both sides only so that a failure shows which one of the many it was.
  expect({ command, published, writes: writes() }).toEqual({ command, published: [], writes: before });
  return message;
}

// All cases run on one project in turn. That works because each refusal is shown to leave the data
// as it was, so no case depends on those before it.
it('says what is wrong with a command, and does nothing', async () => {
  const project = await openProject();
  const { projectId, vevaviId, sessionId, note } = project;
  const nodeId = await note('A');
  // The values sit just outside what is allowed: a Group of one Node fails because 1 is neither 0
  // nor within 2 to 50. The last command is cast because its type is not in the contract, which
  // the compiler would otherwise reject.
  const cases: [RuntimeCommand, string][] = [
    [{ type: 'project.create', name: ' ' }, 'Project name must contain 1 to 80 characters'],
    [{ type: 'project.rename', projectId, name: '\t' }, 'Project name cannot be empty'],
    [{ type: 'project.rename', projectId: 'none', name: 'Film' }, 'Project does not exist'],
    [{ type: 'project.delete', projectId: 'none' }, 'Project does not exist'],
    [{ type: 'vevavi.create', projectId: 'none' }, 'Project does not exist'],
    [{ type: 'vevavi.rename', vevaviId, title: '' }, 'Vevavi name cannot be empty'],
    [{ type: 'vevavi.archive', vevaviId: 'none' }, 'Vevavi does not exist or is archived'],
    [{ type: 'vevavi.restore', vevaviId }, 'Archived Vevavi does not exist'],
    [{ type: 'vevavi.delete', vevaviId: 'none' }, 'Vevavi does not exist'],
    [{ type: 'session.create', vevaviId: 'none' }, 'Vevavi does not exist'],
    [{ type: 'session.setActive', sessionId: 'none' }, 'Conversation does not exist or its Vevavi is archived'],
    [{ type: 'vevavi.undo', sessionId: 'none' }, 'Vevavi does not exist'],
    [
      { type: 'vevavi.nodes.move', sessionId, positions: [{ nodeId, x: Number.NaN, y: 0 }] },
      `Node ${nodeId} position is invalid`,
    ],
    [
      { type: 'vevavi.nodes.move', sessionId, positions: [{ nodeId, x: 0, y: 0 }], expectedRevision: -1 },
      'Aggregate revision must be a non-negative safe integer',
    ],
    [
      { type: 'vevavi.node.resize', sessionId, nodeId, width: Number.NaN, height: 1 },
      `Node ${nodeId} dimensions are invalid`,
    ],
    [{ type: 'vevavi.viewport.persist', sessionId, viewport: { x: 0, y: 0, zoom: 0 } }, 'Vevavi viewport is invalid'],
    [{ type: 'vevavi.group.create', sessionId, title: ' ', nodeIds: [] }, 'Group title must contain 1–160 characters'],
    [
      { type: 'vevavi.group.create', sessionId, title: 'Scene', nodeIds: [nodeId] },
      'A Group must be empty or contain 2–50 Nodes',
    ],
    [{ type: 'vevavi.group.remove', sessionId, groupIds: [] }, 'A single operation can ungroup 1–20 Groups'],
    [
      { type: 'vevavi.history.restore', sessionId, revisionId: 'none', direction: 'undo' },
      'Vevavi History checkpoint does not exist',
    ],
    [
      { type: 'vevavi.node.splitItems', sessionId, nodeId: 'none' },
      'Vevavi node cannot be split into asset references',
    ],
    [{ type: 'agent.run', sessionId, prompt: ' ' }, 'Task goal is required'],
    [{ type: 'shell.open' } as never, 'Agent Runtime does not support command: shell.open'],
  ];
  for (const [command, message] of cases)
    expect([command, await refusal(project, command)]).toEqual([command, message]);
});

// The model is sought after the canvas or conversation has been stored. Its failure reaches the
// sender, but the catalog message must still go out, or pages would not show what now exists.
it('shows a new canvas and a new conversation also when no model can be found for them', async () => {
  const ensureSessionModel = () => {
    throw new Error('Selected model is invalid');
  };
  const { send, published, services } = openCommands({ ensureSessionModel });
  await expect(send({ type: 'project.create', name: 'Film' })).rejects.toThrow('Selected model is invalid');
  expect(published).toEqual(['catalog']);
  published.length = 0;
  // Finding a canvas here proves that the failed project.create kept its work. The next command
  // needs its id to get as far as the search for a model.
  const vevaviId = services.workspaceCatalogQueries.snapshot().canvases[0]!.id;
  await expect(send({ type: 'session.create', vevaviId })).rejects.toThrow('Selected model is invalid');
  expect(published).toEqual(['catalog']);
});

describe('a field of the wrong type', () => {
  // None of these ids exists in the opened project. A check that came after a lookup would
  // therefore answer that something does not exist, and not name the field.
  const [projectId, vevaviId, sessionId, nodeId] = ['project', 'canvas', 'session', 'node'];
  const position = { x: 1, y: 1 };
  /** Each with every field that a service takes as it is. */
  const commands: RuntimeCommand[] = [
    { type: 'app.locale.set', locale: 'en-US' },
    { type: 'project.create', name: 'Film', folder: { path: '/film', name: 'Film' } },
    { type: 'project.rename', projectId, name: 'Film' },
    { type: 'vevavi.create', projectId, title: 'Canvas' },
    { type: 'vevavi.setPinned', vevaviId, pinned: true },
    { type: 'session.create', vevaviId, title: 'Title', model: 'model', agentDefinitionId: 'agent' },
    { type: 'session.model.set', sessionId, model: 'model', thinkingLevel: 'low' },
    { type: 'shell.run', sessionId, command: 'ls', cwdId: 'session', access: 'read', timeoutMs: 1_000 },
    { type: 'material.library.projectMany', sessionId, versionIds: ['version'], position },
    { type: 'material.library.favorite.set', sessionId, scopeId: 'scope', assetId: 'asset', favorite: true },
    {
      type: 'asset.addMany',
      sessionId,
      destination: 'vevavi',
      sourceNodeIds: [nodeId],
      position,
      assets: [{ id: 'id', name: 'name', kind: 'file', localPath: '/file', size: 1, contentHash: 'hash' }],
    },
    {
      type: 'vevavi.node.create',
      sessionId,
      kind: 'instruction',
      title: 'A',
      description: 'B',
      draft: true,
      sourceNodeIds: [nodeId],
      position,
      requestedKind: 'image',
      draftGeneration: { kind: 'image' },
      draftApiTool: { kind: 'expand-image', sourceVersionId: 'version' },
    },
    { type: 'vevavi.node.update', sessionId, nodeId, title: 'A', description: 'B' },
    { type: 'vevavi.node.remove', sessionId, nodeIds: [nodeId] },
    { type: 'vevavi.node.resizeMode.set', sessionId, nodeId, mode: 'free' },
    { type: 'vevavi.nodes.move', sessionId, positions: [{ nodeId, ...position }] },
    { type: 'vevavi.edge.connect', sessionId, relations: [{ source: nodeId, target: nodeId }] },
    { type: 'vevavi.group.create', sessionId, title: 'Scene', nodeIds: [nodeId], position },
    { type: 'vevavi.group.updateMembers', sessionId, assignments: [{ nodeId, groupId: 'group' }] },
    { type: 'vevavi.group.dropNode', sessionId, nodeId, position, groupId: 'group' },
    { type: 'vevavi.group.setCollapsed', sessionId, groupId: 'group', collapsed: true },
    { type: 'skill.create', sessionId, name: 'skill', description: 'What', instructions: 'How' },
  ];

  it('is named before anything is touched', async () => {
    const project = await openProject();
    // The type is taken out first, since a wrong type would be refused as an unknown command and
    // not as a bad field.
    for (const { type, ...fields } of commands) {
      for (const [field, value] of Object.entries(fields)) {
        for (const wrong of wrongValues(value)) {
          // Only one field is wrong at a time, so the message can name no other. For
          // project.rename, name becomes 5, true, an empty object and an empty list in turn, while
          // projectId stays valid.
          const command = { type, ...fields, [field]: wrong } as RuntimeCommand;
          expect(await refusal(project, command)).toBe(`The command ${type} has no valid "${field}"`);
        }
      }
    }
  });
});

function wrongValues(value: unknown): unknown[] {
  // For a list of ids this gives a non-list, a list holding null or a list, and then each wrong
  // value of the first entry wrapped in a list, such as [5] and [true]. An empty sample list would
  // have no entry to derive these from.
  if (Array.isArray(value)) return [null, 'text', {}, [null], [[]], ...wrongValues(value[0]).map((entry) => [entry])];
  // Null and lists also have the typeof "object", so this filter drops the list for a sample
  // object. The next line adds null and the list back for it, giving 5, "text", true, null and an
  // empty list.
  const others = [5, 'text', true, {}, []].filter((other) => typeof other !== typeof value);
  return typeof value === 'object' ? [...others, null, []] : others;
}
