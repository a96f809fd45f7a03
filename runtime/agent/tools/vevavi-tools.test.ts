/*
 * Runs the canvas tools against a workspace with files on disk, and checks the answer to the
 * model, the stored cards and the files together. The fixture gives each test a fresh canvas:
 * `call` runs a tool by its name, `card` and `cards` read what is stored, and `services` reaches
 * the same state without a tool, as when something else changes the canvas during a run. Some
 * tests alter `context` after opening it, which works only as long as the tools read it at the
 * time of a call. Placement depends on order: a new card takes its place from the earlier cards
 * and from the view last given to `see`.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { PreparedVevaviNodeWork } from '../../modules/vevavi-agent/vevavi-agent-context.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createVevaviTools } from './vevavi-tools.js';

const open = (run?: Parameters<typeof openAgentTools>[1]) => openAgentTools(createVevaviTools, run);
/**
 * Ties a run to one card, with its inputs as numbered references: the first source gets the token
 * [^1], the second [^2]. Tests merge the result into the live context. The cast hides that only
 * these two fields exist, so a tool that reads more of the node work needs them added here.
 */
const work = (targetNodeId: string, ...sources: string[]) => ({
  nodeWork: {
    targetNodeId,
    references: sources.map((nodeId, index) => ({ token: `[^${index + 1}]`, nodeId })),
  } as PreparedVevaviNodeWork,
});

it('creates, edits, connects, arranges, trashes and restores cards, with their files', async () => {
  const { call, card, services, vevaviId, deltas } = open();
  const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  const { nodeId: plan } = await call('vevavi_create_node', { text: '## Plan\n\nBuy milk' });
  // The blanks around the title must not count, and the id is split off because it differs from
  // run to run, so that the rest can be compared exactly. A single line of text makes a card 44
  // high.
  const { nodeId: tea, ...created } = await call('vevavi_create_node', { title: ' Tea ', text: 'Green' });
  expect(created).toEqual({ status: 'created', frame: { x: 454, y: 140, width: 220, height: 44 } });
  // Looks the path up at each use, since it belongs to the stored card and may change with it.
  const fileOf = (nodeId: string) => join(vevaviRoot, card(nodeId).file!.vevaviRelativePath);
  expect(card(plan).data).toMatchObject({ title: 'Plan', description: '## Plan\n\nBuy milk' });
  expect(readFileSync(fileOf(plan), 'utf8')).toContain('Buy milk');
  expect(card(plan).file!.revisions).toMatchObject([{ origin: 'agent' }]);

  expect(await call('vevavi_connect', { relations: [{ source: plan, target: tea }] })).toEqual({
    connected: [{ source: plan, target: tea }],
  });
  expect(card(tea).sources).toEqual([plan]);
  // Connecting twice is no error: the pair moves from `connected` to `alreadyConnected`, and the
  // card keeps one source.
  expect(await call('vevavi_connect', { relations: [{ source: plan, target: tea }] })).toEqual({
    connected: [],
    alreadyConnected: [{ source: plan, target: tea }],
  });
  await call('vevavi_disconnect', { relations: [{ source: plan, target: tea }] });
  expect(card(tea).sources).toEqual([]);

  await call('vevavi_update_nodes', {
    updates: [
      { nodeId: plan, title: 'New plan' },
      { nodeId: tea, text: 'Black' },
    ],
  });
  expect([card(plan).data.title, card(tea).data.description]).toEqual(['New plan', 'Black']);
  // Revisions stand newest first. After the update to Black, index 0 holds that text and index 1
  // the earlier Green, which becomes current again and must return to the file as well.
  const before = card(tea).file!.revisions[1]!.id;
  await call('vevavi_set_current_revision', { nodeId: tea, revisionId: before });
  expect(readFileSync(fileOf(tea), 'utf8')).toContain('Green');

  // Neither place fits a tidy arrangement, so the first layout has to move both cards. The second
  // must move none: its result is stable, and running it again does not make cards wander.
  await call('vevavi_move_nodes', {
    positions: [
      { nodeId: plan, x: 13, y: 37 },
      { nodeId: tea, x: 901, y: 40 },
    ],
  });
  await call('vevavi_resize_node', { nodeId: plan, width: 500, height: 300 });
  expect(card(plan)).toMatchObject({ position: { x: 13, y: 37 }, data: { width: 500, height: 300 } });
  const aligned = await call('vevavi_layout', {});
  expect(aligned).toMatchObject({ movedNodeIds: expect.arrayContaining([plan, tea]), direction: 'horizontal' });
  expect((await call('vevavi_layout', {})).movedNodeIds).toEqual([]);

  // The path is taken before the deletion, so both checks look at the same place: the file leaves
  // it with the card and comes back to exactly there on restoring.
  const file = fileOf(plan);
  expect(await call('vevavi_delete_nodes', { nodeIds: [plan] })).toEqual({ removedNodeIds: [plan] });
  expect([card(plan).isTrashed, existsSync(file)]).toEqual([true, false]);
  await call('vevavi_restore_nodes', { nodeIds: [plan] });
  expect([card(plan).isTrashed, existsSync(file)]).toEqual([false, true]);
  // No two deltas may lead to the same revision, whichever tools made them.
  const revisions = deltas.map(({ toRevision }) => toRevision);
  expect(new Set(revisions).size).toBe(revisions.length);
});

describe('a call', () => {
  it('acts once, whatever the model or a restart repeats', async () => {
    const { call, cards, steps } = open();
    const note = { text: 'Milk', sourceNodeIds: [] };
    // The third argument is the id of the call. The same id with the same arguments gives back the
    // first result without a second card, while the same id with other arguments is refused, as it
    // stands for a different wish.
    const first = await call('vevavi_create_node', note, 'same');
    expect(await call('vevavi_create_node', note, 'same')).toEqual(first);
    await expect(call('vevavi_create_node', { text: 'Eggs' }, 'same')).rejects.toThrow('already bound');
    // A card with a title and no text must be repeatable in the same way. Five calls under two ids
    // thus leave two cards and two completed steps; neither the repeats nor the refused call add a
    // step.
    const draft = await call('vevavi_create_node', { title: 'Draft' }, 'draft');
    expect(await call('vevavi_create_node', { title: 'Draft' }, 'draft')).toEqual(draft);
    expect(cards()).toHaveLength(2);
    expect(steps().map(({ status }) => status)).toEqual(['completed', 'completed']);
  });

  it('has worked once its change is committed, even when nobody could be told', async () => {
    // Silences the expected warnings and records them, since a warning is the one trace that these
    // failures leave.
    const reported = vi.spyOn(console, 'warn').mockReturnValue();
    const { call, cards, context, services } = open();
    // Both the saving to disk and the telling of pages fail here, yet the tools must answer as
    // usual. Were the error passed on, the model would take the change for undone and make it
    // again, though the card is already there.
    vi.spyOn(services.vevaviWorkspacePersistence, 'persist').mockImplementation(() => {
      throw new Error('The disk is full');
    });
    context.notifySnapshot = () => {
      throw new Error('The window has gone');
    };
    const { nodeId } = await call('vevavi_create_node', { text: 'Milk' });
    expect(cards().map(({ id }) => id)).toEqual([nodeId]);
    expect(await call('vevavi_delete_nodes', { nodeIds: [nodeId] })).toEqual({ removedNodeIds: [nodeId] });
    expect(reported).toHaveBeenCalled();
  });

  it('changes nothing when a part of it is wrong, and names that part', async () => {
    const { call, card, cards, steps } = open();
    const { nodeId } = await call('vevavi_create_node', { title: 'Tea', text: 'Green' });
    // This card has the first as its source, so a relation back from it to the first would close a
    // circle. One of the cases below tries just that.
    const other = await call('vevavi_create_node', { text: 'Cake', sourceNodeIds: [nodeId] });
    const { position } = card(nodeId);
    const place = { x: 900, y: 900 };
    // The batches for updating, moving and deleting name a good card first and the missing one
    // after it. A tool that applied entries one by one would have changed the good card before it
    // failed, which the checks after the loop would notice.
    for (const [name, args, problem] of [
      ['vevavi_create_node', { text: 'x', sourceNodeIds: ['gone'] }, 'gone'],
      ['vevavi_update_nodes', { updates: [{ nodeId, title: 'x' }, { nodeId: 'gone' }] }, 'gone'],
      [
        'vevavi_move_nodes',
        {
          positions: [
            { nodeId, ...place },
            { nodeId: 'gone', ...place },
          ],
        },
        'gone',
      ],
      ['vevavi_delete_nodes', { nodeIds: [nodeId, 'gone'] }, 'gone'],
      ['vevavi_layout', { nodeIds: ['gone'] }, 'gone'],
      ['vevavi_connect', { relations: [{ source: other.nodeId, target: nodeId }] }, 'dependency cycle'],
      ['vevavi_restore_nodes', { nodeIds: [nodeId] }, 'not in Trash'],
      ['vevavi_fill_node_text', { text: 'x' }, 'Provide the target Node to fill'],
    ] as const) {
      // The tool name given to `expect` appears in a failure, which tells the cases of the loop
      // apart.
      await expect(call(name, args), name).rejects.toThrow(problem);
    }
    expect(cards()).toHaveLength(2);
    expect(card(nodeId)).toMatchObject({ isTrashed: false, position, data: { title: 'Tea' } });
    // Eight calls are refused but seven steps count as failed: one of the refusals leaves no
    // failed step behind. A new case in the table may change this number.
    expect(steps().filter(({ status }) => status === 'failed')).toHaveLength(7);
  });
});

// The title comes from the first line that is not blank, without heading marks and outer blanks. A
// heading without words gives the fallback and does not borrow from the next line. In the last
// case the emoji takes two UTF-16 units, 161 in all: a cut after 160 would leave half a character,
// so the title ends before it.
it.each([
  ['## Plan\nmore', 'Plan'],
  ['\n\n  First words  \nmore', 'First words'],
  ['###\nmore words', 'Text Node'],
  [`${'a'.repeat(159)}😀`, 'a'.repeat(159)],
])('calls a note %j "%s"', async (text, title) => {
  const { call, card } = open();
  // A title of blanks counts as none given, otherwise the text would not be asked for one.
  expect(card((await call('vevavi_create_node', { title: ' ', text })).nodeId).data.title).toBe(title);
});

it('names cards that lie on one another where it has placed them, also once a draft has its size', async () => {
  const { call } = openAgentTools(createVevaviTools);
  const { nodeId: note } = await call('vevavi_create_node', { text: 'Tea' });
  const draft = { requestedKind: 'image', prompt: 'Tea', generation: { kind: 'image' } };
  const { nodeId: picture } = await call('vevavi_create_node', draft);
  // Puts the note at 0 and the picture at `x`, both at the same height. The note is 220 wide, so
  // 260 leaves a gap and 200 makes them overlap by 20. The positions go in reversed, and the
  // answer is sorted before comparing, so the order within a pair is not fixed here.
  const place = async (x: number) => {
    const positions = [note, picture].map((nodeId, index) => ({ nodeId, x: index * x, y: 0 }));
    return (await call('vevavi_move_nodes', { positions: positions.reverse() })).overlapping;
  };
  expect(await place(260)).toBeUndefined();
  expect((await place(200)).flat().sort()).toEqual([note, picture].sort());
  const { nodeId: below } = await call('vevavi_create_node', { text: 'Milk' });
  // The picture lies at x 200 from the last placing, the new card at 300. At y 180 the draft does
  // not reach down to it. Resized to 400 by 300, the picture covers x 200 to 600 and y 0 to 300,
  // so a card at 181 lies on it.
  const moveBelow = (y: number) => call('vevavi_move_nodes', { positions: [{ nodeId: below, x: 300, y }] });
  expect(await moveBelow(180)).not.toHaveProperty('overlapping');
  await call('vevavi_resize_node', { nodeId: picture, width: 400, height: 300 });
  expect(await moveBelow(181)).toMatchObject({ overlapping: [[below, picture]] });
});

it('puts the cards of one turn in rows, as one reads them, where all of them have room', async () => {
  const { call, card, context, services, sessionId } = open();
  await call('vevavi_create_node', { text: 'There before' });
  services.vevaviNodePlacement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 1_300, height: 600 }, zoom: 1 });
  const [name, type] = ['vevavi_create_node', 'toolCall'] as const;
  // The five calls of one turn are known before the first one runs. They go to `execute` directly
  // because its fifth argument carries them, which lets the first card be placed where the whole
  // set fits.
  const calls = ['1', '2', '3', '4', '5'].map((id) => ({ type, id, name, arguments: { text: `Shot ${id}` } }));
  const create = createVevaviTools(context).find((tool) => tool.name === name)!;
  const frames: Point[] = [];
  for (const { id, arguments: args } of calls) {
    const { details } = await create.execute(id, args, undefined, undefined, { calls } as never);
    frames.push(card((details as { nodeId: string }).nodeId).position);
  }
  const [{ x, y }] = frames as [Point];
  const places = frames.map((frame) => [frame.x - x, frame.y - y]);
  // A column is 284 wide, 220 for the card and 64 for the gap, and a row is 92 high, 44 and 48.
  // Four cards end at 852 + 220 = 1,072. A fifth would end at 1,356, beyond the view of 1,300, so
  // it starts the next row under the first.
  expect(places).toEqual([0, 284, 568, 852].map((beside) => [beside, 0]).concat([[0, 92]]));
  expect(y).toBeGreaterThan(184);
});

it('puts cards that come one by one in line with those before, whatever becomes of these meanwhile', async () => {
  const { call, card, context, services, sessionId } = open();
  const { nodeId: photo } = await call('vevavi_create_node', { text: 'A photo' });
  await call('vevavi_move_nodes', { positions: [{ nodeId: photo, x: 30, y: 155 }] });
  services.vevaviNodePlacement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 1_000, height: 700 }, zoom: 1 });
  const create = createVevaviTools(context).find(({ name }) => name === 'vevavi_create_node')!;
  const shots: string[] = [];
  // The number of shots so far serves as the id of the call. It has to differ each time: all texts
  // are the same, and a repeated id would give back the earlier card instead of a new one.
  const add = async () => {
    const { details } = await create.execute(`${shots.length}`, { text: 'The stall, evening' });
    shots.push((details as { nodeId: string }).nodeId);
  };
  await add();
  await add();
  // Six lines make the first shot 144 high instead of 44, after its row was laid out. The next row
  // must start below the grown card.
  await call('vevavi_update_nodes', { updates: [{ nodeId: shots[0], text: 'Steam\n'.repeat(6) }] });
  await add();
  await add();
  // The place is kept before the shot is moved away through a service, not by a tool. The fifth
  // shot must still continue the rows as if the fourth stood where it was put.
  const fourth = card(shots[3]!).position;
  services.vevaviNodeGeometryMutations.move({
    sessionOrVevaviId: sessionId,
    positions: [{ nodeId: shots[3]!, x: 30, y: 500 }],
  });
  await add();
  // A single card would come next at (598, 439), to the right of the fifth shot, but a batch of
  // four needs more than that one slot.
  const generation = { kind: 'image', parameters: { batch: '4' } };
  const drafts = { requestedKind: 'image', prompt: 'A ferry', generation };
  const { details: several } = await create.execute('several', drafts);
  // Four pictures have no room in line with the last shot.
  expect(card((several as { nodeId: string }).nodeId).position).not.toEqual({ x: 598, y: 439 });
  const places = shots.map((nodeId, index) => (index === 3 ? fourth : card(nodeId).position));
  // The view has room for two in a row, and the first one has grown.
  const [left, right, top, second, third] = [314, 598, 155, 347, 439];
  // The photo at x 30 sets the first column: 30 + 220 + 64 = 314, then 598. A third column at 882
  // would end at 1,102, outside the view of 1,000. The rows follow from the heights: 155 + 144 +
  // 48 = 347 after the grown shot, and 347 + 44 + 48 = 439 after a plain one.
  expect(places.map(({ x, y }) => [x, y])).toEqual([
    [left, top],
    [right, top],
    [left, second],
    [right, second],
    [left, third],
  ]);
});

it('puts the draft of several pictures where all of them have room side by side', async () => {
  const { call, card, services, sessionId } = open();
  services.vevaviNodePlacement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 1_200, height: 700 }, zoom: 1 });
  const { nodeId: photo } = await call('vevavi_create_node', { text: 'A photo' });
  // The photo now fills 900 of the 1,200 in view. The 300 beside it would do for one picture but
  // not for four.
  await call('vevavi_resize_node', { nodeId: photo, width: 900, height: 300 });
  await call('vevavi_move_nodes', { positions: [{ nodeId: photo, x: 0, y: 0 }] });
  const generation = { kind: 'image', parameters: { batch: '4' } };
  const { nodeId } = await call('vevavi_create_node', { requestedKind: 'image', prompt: 'A ferry', generation });
  const { x, y } = card(nodeId).position;
  const size = { width: 135, height: 135 };
  const origin = { sourceNodeIds: [], firstNodeId: nodeId };
  // The results start exactly at the draft and go on to the right in steps of 199, 135 for the
  // picture and 64 for the gap. They end at 597 + 135 = 732, which must have been free when the
  // draft was placed.
  const results = services.vevaviNodePlacement.nextForResults(sessionId, Array(4).fill(size), origin);
  expect(results).toEqual([0, 199, 398, 597].map((beside) => ({ x: x + beside, y })));
});

it('says how large cards are with their new texts, and keeps all of a text in sight that was', async () => {
  const { call } = openAgentTools(createVevaviTools);
  const { nodeId } = await call('vevavi_create_node', { title: 'List', text: 'Tea' });
  const write = async (lines: number) => {
    const text = Array(lines).fill('Milk').join('\n');
    return (await call('vevavi_update_nodes', { updates: [{ nodeId, text }] })).cards;
  };
  // One line replaces another, the size stays the same, and so the answer names no cards.
  expect(await write(1)).toBeUndefined();
  const framed = (height: number) => expect.objectContaining({ width: 220, height });
  expect(await write(12)).toEqual([{ nodeId, frame: framed(264) }]);
  expect(await write(2)).toEqual([{ nodeId, frame: framed(64) }]);
  expect(await write(12)).toEqual([{ nodeId, frame: framed(264) }]);
  // At 204 the twelve lines are no longer all in sight, so the card has stopped following its
  // text. The next text leaves the height alone, and the answer tells what it would take instead:
  // 24 + 14 × 20 = 304.
  await call('vevavi_resize_node', { nodeId, width: 220, height: 204 });
  expect(await write(14)).toEqual([{ nodeId, frame: framed(204), heightForWholeText: 304 }]);
});

it('has the title that a card took from its text follow the next one, in whichever way that is written', async () => {
  const { call, card, services, vevaviId } = openAgentTools(createVevaviTools);
  const { nodeId } = await call('vevavi_create_node', { text: 'Answer by 1 April' });
  await call('vevavi_update_nodes', { updates: [{ nodeId, text: 'Answer by 8 April' }] });
  expect(card(nodeId).data.title).toBe('Answer by 8 April');
  const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  // Writes to the file past all tools, then has it scanned. The title must follow on this path
  // too, not just when a tool brings the new text.
  writeFileSync(join(vevaviRoot, card(nodeId).file!.vevaviRelativePath), 'Answer by 9 April');
  services.vevaviFileScan.scan(vevaviId);
  expect(card(nodeId).data.title).toBe('Answer by 9 April');
});

it('renames the canvas with its folder, unless another agent works there', async () => {
  const { call, services, vevaviId, sessionId } = open();
  const folder = () => services.vevaviWorkspacePersistence.get(vevaviId)!.directory;
  // Blanks are trimmed and runs of them become one before the title is stored, and the folder
  // takes the cleaned title.
  expect(await call('vevavi_rename', { title: ' Cat   film ' })).toEqual({ vevaviId, title: 'Cat film' });
  expect(folder()).toBe('Vevavies/Cat film');

  const otherSessionId = services.sessionNavigation.createSiblingSession(sessionId);
  // A run in a sibling session is enough to block the rename. The folder is looked up again
  // afterwards to show that it was refused before anything moved.
  services.agentRunCreation.create({ sessionId: otherSessionId, title: 'Other run', kernel: 'pi' });
  await expect(call('vevavi_rename', { title: 'Dog film' })).rejects.toThrow('while a task is running');
  expect(folder()).toBe('Vevavies/Cat film');
});

it('arranges only the cards that it names, with the members of a group', async () => {
  const { call, card, services, vevaviId } = open();
  const make = async (x: number) => {
    const { nodeId } = await call('vevavi_create_node', { text: `Card ${x}` });
    await call('vevavi_move_nodes', { positions: [{ nodeId, x, y: 1 }] });
    return nodeId as string;
  };
  const [member, second, named, other] = [await make(1), await make(1_001), await make(2_001), await make(3_001)];
  const { groupId } = services.vevaviGrouping.createGroup(vevaviId, { title: 'Group', nodeIds: [member, second] });
  // The group stands for its members: the answer lists these in its place, followed by the card
  // that was named itself. The fourth card is not named and has to keep its place to the pixel.
  const { selectedNodeIds } = await call('vevavi_layout', { nodeIds: [groupId, named] });
  expect(selectedNodeIds).toEqual([member, second, named]);
  expect(card(other).position).toEqual({ x: 3_001, y: 1 });
});

it('writes into the card of its run, from the inputs of that card', async () => {
  const { call, card, context } = open();
  const { nodeId: input } = await call('vevavi_create_node', { text: 'Input' });
  const { nodeId: target } = await call('vevavi_create_node', { title: 'Draft', sourceNodeIds: [input] });
  const { nodeId: other } = await call('vevavi_create_node', { title: 'Other' });
  // From here on the run belongs to one card, so the next call may leave out the target. Without
  // such a card the same call is refused.
  Object.assign(context, work(target, input));
  expect(await call('vevavi_fill_node_text', { text: 'Filled' })).toMatchObject({ nodeId: target, status: 'filled' });
  expect(card(target).file?.revisions[0]).toMatchObject({ origin: 'agent', agentRunId: context.runId });
  // One reference in the node work gives one source revision, which records the text that the
  // answer was made from.
  expect(card(target).file?.revisions[0]?.sourceRevisionIds).toHaveLength(1);
  // The input does not lead to this one.
  await call('vevavi_fill_node_text', { targetNodeId: other, text: 'Filled too' });
  expect(card(other).data.description).toBe('Filled too');
});

// Both ways of writing a text have to keep the same rule: a run that belongs to a card leaves its
// surroundings as they are, and a run without one may make room.
it.each([
  ['vevavi_fill_node_text', (targetNodeId: string, text: string) => ({ targetNodeId, text })],
  ['vevavi_update_nodes', (nodeId: string, text: string) => ({ updates: [{ nodeId, text }] })],
])('changes only the card at which a text was ordered, and makes room for others: %s', async (name, args) => {
  const { call, context, services, vevaviId } = open();
  const make = async (text: string): Promise<string> => (await call('vevavi_create_node', { text })).nodeId;
  const [caption, second] = [await make('Sea'), await make('Land')];
  const { groupId } = services.vevaviGrouping.createGroup(vevaviId, { title: 'Day', nodeIds: [caption, second] });
  // Maps the id of each active node, groups included, to its place and height. Comparing two such
  // maps shows a shift of whatever node, not just of those a test thinks of. Operations are left
  // out.
  const places = () =>
    Object.fromEntries(
      services.vevaviDocuments
        .listActiveDocumentNodes(vevaviId)
        .filter(({ kind }) => kind !== 'operation')
        .map(({ id, x, y, data: { height = 0 } }) => [id, { x, y, height }]),
    );
  const frame = places()[groupId]!;
  const below = await make('Night');
  // Ten below the frame is so close that a growing group has to push this card away. It is moved
  // before the snapshot, so the snapshot holds its final place.
  const positions = [{ nodeId: below, x: frame.x, y: frame.y + frame.height + 10 }];
  services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions });
  const before = places();
  const poem = Array(12).fill('Waves').join('\n');

  Object.assign(context, work(caption));
  await call(name, args(caption, poem));
  const roomInFrame = 92;
  // The poem of twelve lines would take 264, but the card stops at the 92 that the frame leaves
  // it. All else must equal the snapshot, including the group and the card below.
  expect(places()).toEqual({ ...before, [caption]: { ...before[caption], height: roomInFrame } });

  // Without node work the limit is gone: the group grows around the same poem, and the card below
  // gives way.
  Object.assign(context, { nodeWork: undefined });
  await call(name, args(second, poem));
  expect(places()[groupId]!.height).toBeGreaterThan(frame.height);
  expect(places()[below]).not.toEqual(before[below]);
});

it('moves pictures with their captions, and tells what the user sees of the canvas', async () => {
  const { call, card, projectRoot, services, sessionId, vevaviId } = open();
  writeFileSync(join(projectRoot, 'sea.svg'), '<svg xmlns="http://www.w3.org/2000/svg"/>');
  const { nodeId: picture } = await call('project_file_publish', { projectRelativePath: 'sea.svg', title: 'Sea' });
  const { nodeId: caption } = await call('vevavi_create_node', { text: 'At dawn' });
  const [{ frame }] = (await call('vevavi_inspect', { nodeIds: [picture] })).nodes;
  // Right under the picture, with the same left edge and a gap of 8, the text counts as its
  // caption. A service puts it there, so that no tool has a say in it before the move under test.
  const below = { x: frame.x, y: frame.y + frame.height + 8 };
  const positions = [{ nodeId: caption, ...below }];
  services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions });

  const moved = { nodeId: picture, x: frame.x + 1_000, y: frame.y - 100 };
  const along = { x: below.x + 1_000, y: below.y - 100 };
  // Only the picture is named, and the caption goes the same way, 1,000 to the right and 100 up.
  // The answer lists it under `movedAlong`, as the model did not ask for that and would otherwise
  // hold an old position.
  expect(await call('vevavi_move_nodes', { positions: [moved] })).toEqual({
    movedNodeIds: [picture, caption],
    movedAlong: [{ nodeId: caption, ...along }],
  });
  expect(card(caption).position).toEqual(along);
  // A caption that is named itself goes where it was told, not along with the picture.
  await call('vevavi_move_nodes', {
    positions: [
      { ...moved, x: 0 },
      { nodeId: caption, x: 50, y: 900 },
    ],
  });
  expect(card(caption).position).toEqual({ x: 50, y: 900 });

  const inSight = { x: 10, y: 20, width: 800, height: 600 };
  services.vevaviNodePlacement.see(sessionId, { visibleBounds: inSight, zoom: 1 });
  expect((await call('vevavi_inspect', {})).vevavi.inSight).toEqual(inSight);
});

it('reads each fact of the canvas once, with the room that every card takes', async () => {
  const { call, projectRoot } = open();
  const text = 'A long story. '.repeat(60).trim();
  const { nodeId: story } = await call('vevavi_create_node', { title: 'Story', text });
  const { nodeId: note } = await call('vevavi_create_node', { title: 'Note', text: 'Milk', sourceNodeIds: [story] });
  await call('vevavi_update_nodes', { updates: [{ nodeId: note, text: 'Eggs' }] });
  writeFileSync(join(projectRoot, 'wide.svg'), '<svg xmlns="http://www.w3.org/2000/svg"/>');
  const { nodeId: file } = await call('project_file_publish', { projectRelativePath: 'wide.svg', title: 'Wide' });

  const { nodes, edges, groups } = await call('vevavi_inspect', { includeItems: true });
  const [first, second, third] = nodes;
  // The comparison is exact, so a fact told twice or an extra field fails it. The long text comes
  // back unshortened, and a file with a single revision does not list any.
  expect(first).toEqual({
    id: story,
    kind: 'instruction',
    modality: 'text',
    frame: expect.objectContaining({ width: 220, height: 204 }),
    title: 'Story',
    description: text,
    file: { vevaviRelativePath: 'Story.md' },
  });
  // After one update there are two revisions, the newest first.
  expect(second).toMatchObject({ description: 'Eggs', file: { revisions: [{ number: 2 }, { number: 1 }] } });
  expect(third).toMatchObject({ id: file, items: [{ assetRef: { versionId: expect.any(String) } }] });
  expect([edges, groups]).toEqual([[{ source: story, target: note }], []]);
});
