/*
 * Exercises what an agent knows of the cards on a canvas against real tools, services and a
 * transcript on disk. Calls through `call` are the agent's doing, while direct calls to the
 * services stand for the user. The two must differ in effect: the agent's own changes count as
 * known at once, and the user's become news or make a tool hold back. Between them `hear` or
 * `reopen` marks a turn, after which the agent may act on what it was told.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { SessionManager } from '../../../packages/agent-loop/index.js';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import { overlapOf } from '../../modules/vevavi/layout/rectangles.js';
import { estimateVevaviNodeSize } from '../../modules/vevavi/layout/vevavi-node-size.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { KnownCards } from './known-cards.js';
import { createVevaviTools } from './vevavi-tools.js';

/** An agent on a canvas, in a conversation that it has begun, and what the user does there. */
function openConversation() {
  const agent = openAgentTools(createVevaviTools);
  const { context, services, vevaviId, sessionId } = agent;
  const folder = temporaryFolder();
  const path = join(folder, 'transcript.jsonl');
  const { knownCards } = context;
  knownCards.open(SessionManager.open(path, folder));
  // The order matters: telling the news only sets it aside, and hearing the answers then makes it
  // knowledge that later calls are checked against.
  const hear = () => {
    const news = knownCards.tellNews();
    knownCards.hearAnswers();
    return news;
  };
  // The first turn takes in the canvas as it stands and reports nothing. Without it, the first
  // change in a test would be swallowed in the same way.
  hear();
  return {
    ...agent,
    hear,
    /** Each run reads the transcript again. */
    reopen() {
      // Must come before the new object is made, which knows only what the transcript holds.
      context.knownCards.keep();
      context.knownCards = new KnownCards(services, vevaviId);
      context.knownCards.open(SessionManager.open(path, folder));
      const news = context.knownCards.tellNews();
      context.knownCards.hearAnswers();
      return news;
    },
    // Goes past the agent's tools, so nothing notes the change as the agent's own.
    write: (nodeId: string, description: string) =>
      services.vevaviNodeContentMutations.update({ sessionOrVevaviId: sessionId, updates: [{ nodeId, description }] }),
    move: (nodeId: string, x: number) =>
      services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId, x, y: 0 }] }),
  };
}

it('tells what the user has changed since the last turn, once, and nothing of what the agent has done', async () => {
  const { call, write, move, reopen, services, vevaviId } = openConversation();
  const make = async (title: string) => (await call('vevavi_create_node', { title, text: `${title} text` })).nodeId;
  const [invitation, script, old, placed] = [
    await make('Invitation'),
    await make('Script'),
    await make('Old'),
    await make('Placed'),
  ];
  const cover = { title: 'Cover', requestedKind: 'image', prompt: 'Tea', generation: { kind: 'image' } };
  const { nodeId: draft } = await call('vevavi_create_node', cover);
  expect(reopen()).toBeUndefined();

  write(invitation, 'Answer by 8 April');
  // At 14 letters repeated 60 times this makes 840, too long to be quoted in the news, which gives
  // the new size of the card instead.
  write(script, 'A long scene. '.repeat(60));
  services.vevaviNodeTrash.remove(vevaviId, [old]);
  move(placed, 900);
  const picture = { kind: 'image', model: 'gpt-image-2', parameters: { 'aspect-ratio': '1:1' } } as const;
  const updates = [{ nodeId: draft, generation: picture }];
  services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates });
  const news = reopen()!.split('\n');
  // The lines are not in the order in which the cards were made: "Placed" is older than "Cover"
  // and still comes last.
  expect(news).toEqual([
    '[AMBREL_VEVAVI_CHANGES]',
    'Since you last looked the user has',
    `- changed the text of "Invitation" (${invitation}): "Answer by 8 April"`,
    `- changed the text of "Script" (${script}), now 220 × 624 at 454, 140`,
    `- deleted "Old" (${old})`,
    `- changed the settings of "Cover" (${draft}), now with ${JSON.stringify(picture)}`,
    `- moved "Placed" (${placed}), now 220 × 44 at 900, 0`,
    '[/AMBREL_VEVAVI_CHANGES]',
  ]);
  expect(reopen()).toBeUndefined();

  // The whole text was told of one, and of the other only that it has changed.
  await call('vevavi_update_nodes', { updates: [{ nodeId: invitation, text: 'Answer by 9 April' }] });
  // Hearing that a text has changed does not count as having read it, so the rewrite is refused,
  // and the refusal itself carries the text.
  const rewrite = { updates: [{ nodeId: script, text: 'Short' }] };
  await expect(call('vevavi_update_nodes', rewrite)).rejects.toThrow('A long scene. A long scene.');
  expect(reopen()).toBeUndefined();
});

it('tells of groups and sizes, as far as the user has changed them', async () => {
  const { call, hear, services, vevaviId } = openConversation();
  const make = async (title: string) => (await call('vevavi_create_node', { title, text: title })).nodeId as string;
  const [tea, milk, cake] = [await make('Tea'), await make('Milk'), await make('Cake')];
  await call('vevavi_resize_node', { nodeId: cake, width: 300, height: 100 });
  expect(hear()).toBeUndefined();

  const { groupId } = services.vevaviGrouping.createGroup(vevaviId, { title: 'Drinks', nodeIds: [tea, milk] });
  services.vevaviNodeGeometryMutations.resize({ sessionOrVevaviId: vevaviId, nodeId: cake, width: 400, height: 120 });
  const grouped = hear()!;
  expect(grouped).toMatch(`made the group "Drinks" (${groupId}), now `);
  for (const member of [`"Tea" (${tea})`, `"Milk" (${milk})`]) expect(grouped).toContain(member);
  expect(grouped).toMatch(`resized "Cake" (${cake}), now 400 × 120 at `);
  // Moving the group shifts the cards in it, and their new places count as known too. The group
  // itself is kept without a place, so it cannot be reported as moved.
  await call('vevavi_move_nodes', { positions: [{ nodeId: groupId, x: 2_000, y: 0 }] });
  expect(hear()).toBeUndefined();

  // A known card that had members is reported as a dissolved group when it goes, and not as a
  // deleted card.
  services.vevaviGrouping.ungroup(vevaviId, [groupId]);
  expect(hear()).toContain(`dissolved the group "Drinks" (${groupId})`);
});

it('never lets the agent replace a text that it has not heard of, not even beside the answer that tells it', async () => {
  const { call, card, write, hear } = openConversation();
  const { nodeId } = await call('vevavi_create_node', { title: 'Script', text: 'Scene one' });
  write(nodeId, 'Scene one\nScene two');
  // The second tool is refused although the first refusal has already quoted the text. Calls in
  // one answer are written before the model reads any result, so only `hear` may lift the refusal.
  for (const [name, args] of [
    ['vevavi_update_nodes', { updates: [{ nodeId, text: 'Short' }] }],
    ['vevavi_fill_node_text', { targetNodeId: nodeId, text: 'Short' }],
  ] as const) {
    await expect(call(name, args)).rejects.toThrow(
      `The user has changed this card since you read it: ${nodeId}. It says now: "Scene one\\nScene two"`,
    );
  }
  expect(card(nodeId).data.description).toBe('Scene one\nScene two');
  // The other cards of the same call get their texts, so that only this one has to be written again.
  const { nodeId: other } = await call('vevavi_create_node', { title: 'Cast', text: 'Ida' });
  // With one card left to write, the call succeeds and reports the other under `notUpdated`. When
  // the refused card was the only one, as above, the call fails.
  const updates = [nodeId, other].map((id) => ({ nodeId: id, text: 'Short' }));
  expect(await call('vevavi_update_nodes', { updates })).toMatchObject({
    updatedNodeIds: [other],
    notUpdated: expect.stringContaining('Scene two'),
  });
  expect([nodeId, other].map((id) => card(id).data.description)).toEqual(['Scene one\nScene two', 'Short']);
  // Turns the text quoted by the refusals into something the agent has read, which lets the same
  // kind of update through.
  hear();
  await call('vevavi_update_nodes', { updates: [{ nodeId, text: 'Short\nScene two' }] });
  expect(card(nodeId).data.description).toBe('Short\nScene two');
});

it('lets the agent replace no text that it has only in a summary by now', async () => {
  const { call, card, hear, context } = openConversation();
  const [script, cast] = [
    await call('vevavi_create_node', { text: 'One' }),
    await call('vevavi_create_node', { text: 'Ida' }),
  ];
  const write = ({ nodeId }: { nodeId: string }) => call('vevavi_update_nodes', { updates: [{ nodeId, text: 'Two' }] });
  hear();
  // Puts this card among the latest answers, whose texts survive the condensing below. The other
  // card was told of earlier, so it loses its mark as read although its text has not changed.
  await call('vevavi_inspect', { nodeIds: [cast.nodeId] });
  hear();
  context.knownCards.forgetWords();
  await write(cast);
  await expect(write(script)).rejects.toThrow('You have not read all of this card');
  // The refusal has quoted the whole text, and once that is heard the same write goes through.
  hear();
  await write(script);
  expect(card(script.nodeId).data.description).toBe('Two');
});

it('has no draft made from cards that the user has taken away since, and tells it', async () => {
  const { call, hear, context, services, vevaviId } = openConversation();
  const make = async (args: object) => (await call('vevavi_create_node', args)).nodeId as string;
  const [vase, mug] = [await make({ title: 'Vase', text: 'Red' }), await make({ title: 'Mug', text: 'Blue' })];
  const shelf = await make({ title: 'Shelf', requestedKind: 'image', prompt: 'Both', sourceNodeIds: [vase, mug] });
  const { knownCards } = context;
  expect(hear()).toBeUndefined();
  // Passes by not throwing, since the references are still those that the agent gave.
  knownCards.requireKnownSources(shelf);

  services.vevaviRelations.disconnect(vevaviId, [{ source: mug, target: shelf }]);
  const now = `"Vase" (${vase})`;
  // The refusal also notes the new references, so after the next `hear` the same check passes
  // without any further news.
  expect(() => knownCards.requireKnownSources(shelf)).toThrow(`It is made from ${now} now`);
  hear();
  knownCards.requireKnownSources(shelf);

  services.vevaviRelations.connect(vevaviId, [{ source: mug, target: shelf }]);
  const more = `changed the references of "Shelf" (${shelf}), made from ${now} and "Mug" (${mug}) now`;
  expect(hear()).toContain(more);
  await call('vevavi_disconnect', { relations: [{ source: vase, target: shelf }] });
  expect(hear()).toBeUndefined();
});

it('tells where the files are after the canvas was renamed', async () => {
  const { call, reopen, context, services, vevaviId } = openConversation();
  // Done through the service, as the user would. The folder name is kept in the transcript beside
  // the cards, which is how a reopened conversation notices the difference.
  services.workspaceCatalogLifecycle.renameVevavi(vevaviId, 'Tea house', context.runId);
  expect(reopen()).toContain('its files are in "Vevavies/Tea house" now');
  expect(reopen()).toBeUndefined();
  // Even the agent's own renaming is told. Taking over own changes covers only cards, and the
  // folder is compared only when news is gathered.
  await call('vevavi_rename', { title: 'Tea garden' });
  expect(reopen()).toContain('its files are in "Vevavies/Tea garden" now');
});

it('says nothing of cards to a conversation that came with a copy of its project', async () => {
  const { call, services, context } = openConversation();
  await call('vevavi_create_node', { text: 'Tea' });
  const folder = temporaryFolder();
  const transcript = SessionManager.open(join(folder, 'transcript.jsonl'), folder);
  const card = { title: 'Tea', x: 0, y: 0, content: 'version' };
  // None of the ids in this transcript exists on the canvas, so the conversation starts afresh.
  // Otherwise the recorded card would be reported as deleted and the present one as new.
  transcript.appendRecord({ knownCards: { 'card-of-the-original': card } });
  const knownCards = new KnownCards(services, context.vevaviId);
  knownCards.open(transcript);
  expect(knownCards.tellNews()).toBeUndefined();
});

it('leaves cards where the user has just put them, and names their places', async () => {
  const { call, card, move, hear } = openConversation();
  const { nodeId } = await call('vevavi_create_node', { text: 'Tea' });
  const { nodeId: other } = await call('vevavi_create_node', { text: 'Milk' });
  move(nodeId, 900);
  const positions = [nodeId, other].map((id) => ({ nodeId: id, x: 100, y: 500 }));
  // The place at which the agent last knew the card differs from 900, so that card is left out and
  // its place returned. The other one moves as asked.
  expect(await call('vevavi_move_nodes', { positions })).toMatchObject({
    movedNodeIds: [other],
    movedByUser: [{ nodeId, x: 900, y: 0 }],
  });
  // Now the agent knows the user's place for the card, and moving it away is a decision made with
  // that knowledge.
  hear();
  await call('vevavi_move_nodes', { positions: [positions[0]] });
  expect(card(nodeId).position).toEqual({ x: 100, y: 500 });
});

it('covers nothing that the user has put there since the agent last heard of the canvas', async () => {
  const { call, card, move, hear, services, sessionId } = openConversation();
  const make = async (text: string) => (await call('vevavi_create_node', { text })).nodeId as string;
  const [photo, title, script] = [await make('Photo'), await make('Title'), await make('Script')];
  hear();
  const add = (x: number, y: number) =>
    services.vevaviNodeCreations.addNode({
      sessionOrVevaviId: sessionId,
      kind: 'instruction',
      data: { title: 'Mine', description: 'Mine' },
      position: { x, y },
    });
  // Touching edges would do: what counts is that the two frames share no area.
  const isClear = (nodeId: string, other: string) => overlapOf(frameOf(nodeId), frameOf(other)) === 0;
  const frameOf = (id: string) => {
    const { position, data } = card(id);
    return { ...position, ...estimateVevaviNodeSize({ kind: 'instruction', data }) };
  };
  const note = add(1_000, 1_000);
  move(photo, 3_000);
  // Both targets run into something unheard of. The first lies 10 right of and 10 below the corner
  // of the moved photo. The second starts at 900, and at a width of 220, as the first test reports
  // for text cards, it reaches 1120, past the left edge of the note at 1000.
  const positions = [
    { nodeId: title, x: 3_010, y: 10 },
    { nodeId: script, x: 900, y: 1_010 },
  ];
  const { placedElsewhere } = await call('vevavi_move_nodes', { positions });
  expect(placedElsewhere).toEqual([title, script].map((nodeId) => ({ nodeId, ...card(nodeId).position })));
  expect([isClear(title, photo), isClear(script, note)]).toEqual([true, true]);

  // What it knows, it may cover.
  hear();
  expect((await call('vevavi_move_nodes', { positions })).placedElsewhere).toBeUndefined();
  expect(card(title).position).toEqual({ x: 3_010, y: 10 });

  const { x, y } = card(script).position;
  // Added after the last `hear`, so the agent does not know of it. It starts 400 to the right of
  // the script, and a width of 788 would run over it, so the resized card keeps its new size and
  // goes elsewhere.
  const late = add(x + 400, y);
  const grown = await call('vevavi_resize_node', { nodeId: script, width: 788, height: 224 });
  expect(grown).toMatchObject({ width: 788, placedElsewhere: [{ nodeId: script, ...card(script).position }] });
  expect(isClear(script, late)).toBe(true);
});

it('does the rest of a call without the cards that the user has just deleted, and restores none', async () => {
  const { call, card, services, vevaviId, hear } = openConversation();
  const [gone, left] = [
    await call('vevavi_create_node', { text: 'Tea' }),
    await call('vevavi_create_node', { text: 'Milk' }),
  ];
  // There is no `hear` until the end, so each call below has to find out for itself that the card
  // is gone.
  services.vevaviNodeTrash.remove(vevaviId, [gone.nodeId]);
  const [deletedByUser, ids] = [[gone.nodeId], [gone.nodeId, left.nodeId]];
  const positions = ids.map((nodeId) => ({ nodeId, x: 100, y: 500 }));
  expect(await call('vevavi_move_nodes', { positions })).toMatchObject({ movedNodeIds: [left.nodeId], deletedByUser });
  const updates = ids.map((nodeId) => ({ nodeId, text: 'Cold' }));
  expect(await call('vevavi_update_nodes', { updates })).toMatchObject({
    updatedNodeIds: [left.nodeId],
    deletedByUser,
  });
  expect(card(left.nodeId).data.description).toBe('Cold');
  // With every card of the call deleted nothing is left to do, so it fails instead of returning a
  // partial result.
  await expect(call('vevavi_update_nodes', { updates: [updates[0]] })).rejects.toThrow('The user has deleted');
  // The earlier answers named the deletion without marking it as heard, so it is still news.
  expect(hear()).toContain('deleted "Tea"');
});

it('publishes over a page only when the agent knows what stands there', async () => {
  const { call, context, projectRoot, card, services, vevaviId, hear } = openConversation();
  const publish = (text: string, more = {}) => {
    writeFileSync(join(projectRoot, 'menu.html'), text);
    return call('project_file_publish', { projectRelativePath: 'menu.html', ...more });
  };
  const { nodeId: targetNodeId } = await publish('<p>Soup 4</p>');
  await publish('<p>Soup 5</p>', { targetNodeId });
  // The page on the canvas is a file of its own, apart from the one in the project that was
  // published. Editing it directly is how the user changes it here.
  const file = join(
    services.vevaviWorkspacePersistence.get(vevaviId)!.vevaviRoot,
    card(targetNodeId).file!.vevaviRelativePath,
  );
  writeFileSync(file, '<p>Soup 6, by the user</p>');
  // Gathering news scans the folder first, which is how the edited file shows up. The agent learns
  // that the page has changed, but has not read it, so publishing over it is still refused.
  expect(hear()).toContain('changed the page of');
  await expect(publish('<p>Soup 5, bread</p>', { targetNodeId })).rejects.toThrow(/Change its own file.*menu/);
  // Stands for the agent reading the file in full. The `hear` that follows is needed as well,
  // because the check looks only at what has been heard.
  context.knownCards.noteFile(file);
  hear();
  await publish('<p>Soup 6, bread</p>', { targetNodeId });
});
