/*
 * Tests direct generation in two layers. The first part builds calls from a fixed set of cards and
 * compares the command lines, titles and error codes, with no project opened. The second part
 * sends commands to an opened project and follows the run through question, answer and end. Where
 * a paid call would be made there, the execution of the tool is replaced, so that the tests count
 * calls instead of ordering.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { ApprovalDecision } from '../../shared/contracts/agent-execution.js';
import type { RuntimeCommand, RuntimeCommandOf } from '../../shared/contracts/runtime-commands.js';
import type { VevaviNode } from '../../shared/contracts/vevavi.js';
import type { ApprovalMode } from '../../shared/contracts/workspace.js';
import { workspaceCopyEnUs } from '../../shared/copy/workspace-copy-en-us.js';
import { promptReferenceToken } from '../../shared/generation/prompt-references.js';
import type { ProviderExecution } from '../providers/provider-execution.js';
import { fetchUndelivered } from '../tool-adapters/fetch-undelivered.js';
import { DurableTaskRuntimeCoordinator } from '../tool-tasks/durable-task-runtime-coordinator.js';
import { openCommands, openProject } from './command-fixture.js';
import { directGenerationCall } from './direct-generation-call.js';
import { expandImageCall, removeBackgroundCall } from './direct-image-tool-call.js';
import { paidResultCall } from './paid-result-call.js';

/**
 * Returns the bare text for a key and ignores any values to be filled in.
 */
const copy = (key: keyof typeof workspaceCopyEnUs) => workspaceCopyEnUs[key];

/**
 * The title is the id unless the data bring their own, so expected prompts can be read off the
 * ids. The cast is needed because only some fields of a node are given.
 */
const card = (id: string, data: object, kind = 'instruction', file?: object) =>
  ({ id, kind, data: { title: id, ...data }, file }) as unknown as VevaviNode;
const item = (kind: string, versionId: string, size?: object) => ({
  kind,
  name: `${versionId}.png`,
  assetRef: { versionId },
  ...size,
});
const toolCard = (id: string, kind: string) => card(id, { draft: { apiTool: { kind, sourceVersionId: 'photo-1' } } });
/**
 * The cards differ in what the tests need: "photo" has one picture with a size and one without,
 * "film" holds each kind of media, and "crop" comes from the revision r1 of "photo". The draft of
 * "larger-changed" names photo-0, which no card holds.
 */
const nodes = [
  card('empty', {}),
  card(
    'photo',
    { items: [item('image', 'photo-1', { width: 800, height: 600 }), item('image', 'unmeasured-1')] },
    'artifact',
    {
      revisions: [{ id: 'r1' }],
    },
  ),
  card('film', { items: [item('video', 'film-1'), item('audio', 'sound-1'), item('image', 'still-1')] }),
  card('brief', { title: 'The brief' }),
  card('crop', { items: [item('image', 'crop-1')] }, 'artifact', {
    revisions: [{ id: 'r2', recipe: { provider: 'builtin.image.transform.sharp' }, sourceRevisionIds: ['r1'] }],
  }),
  card('group', {}, 'group'),
  toolCard('cut-out', 'remove-background'),
  toolCard('larger', 'expand-image'),
  card('larger-changed', { draft: { apiTool: { kind: 'expand-image', sourceVersionId: 'photo-0' } } }),
  card('larger-unmeasured', { draft: { apiTool: { kind: 'expand-image', sourceVersionId: 'unmeasured-1' } } }),
];
const readNodes = () => nodes;

type Generation = Partial<RuntimeCommandOf<'vevavi.directGenerateImage'>>;
/**
 * A valid order onto an empty card; each test overrides just the part it is about.
 */
const generation = (command: Generation) =>
  directGenerationCall(
    { sessionId: 's', modelId: 'z-image', prompt: 'A boat', parameters: {}, sourceNodeIds: ['empty'], ...command },
    readNodes,
    copy,
  );
/**
 * The version ids follow the arguments, in the order to which {{asset:0}}, {{asset:1}} and so on
 * refer.
 */
const words = ({ input }: { input: { args: string[]; assetVersionIds: string[] } }) =>
  [...input.args, ...input.assetVersionIds].join(' ');

// In the midjourney case the model takes one picture. It gets still-1 from the reference "film",
// not photo-1 from the target, although the target is also named as a reference. The last case has
// a blank prompt, which drops out of the command line altogether.
it.each<[name: string, command: Generation, call: string]>([
  ['the defaults', {}, 'z-image --prompt A boat --aspect-ratio 1:1 --batch 1'],
  ['what was chosen', { parameters: { batch: '4' } }, 'z-image --prompt A boat --aspect-ratio 1:1 --batch 4'],
  [
    'only as many references as the model takes, and not the card itself',
    { modelId: 'midjourney-7', sourceNodeIds: ['photo'], referenceNodeIds: ['film', 'photo'] },
    'midjourney --prompt A boat --image {{asset:0}} --model Midjourney_7 --aspect-ratio 1:1 still-1',
  ],
  [
    'all kinds of media, and no prompt',
    { modelId: 'kling-motion-control', prompt: ' ', sourceNodeIds: ['film'] },
    'kling-motion-control --image {{asset:0}} --video {{asset:1}} --batch 1 still-1 film-1',
  ],
])('turns into a command line %s', (_name, command, call) => {
  expect(words(generation(command))).toBe(call);
});

it('says in the prompt which picture is meant where a card is named, and keeps what was written', () => {
  // The third token stands for the card "brief", which has no picture.
  const [photo, film, empty] = ['photo', 'film', 'brief'].map(promptReferenceToken);
  const order = { modelId: 'nano-banana-pro', referenceNodeIds: ['film', 'photo', 'brief'] };
  const prompt = `Put ${photo} on ${film}, as in ${empty}`;
  const { input } = generation({ ...order, prompt });
  // Pictures are numbered in the order of the references: still-1 of "film" is image 1, then
  // "photo" brings images 2 and 3. The video and the sound of "film" take no number. "The brief"
  // has no picture to point at, so its title is put in.
  expect(input.args[2]).toBe('Put image 2, image 3 on image 1, as in The brief');
  expect(input).toMatchObject({ description: 'Put photo on film, as in The brief', writtenPrompt: prompt });
  // In a Chinese prompt the inserted words are Chinese as well.
  expect(generation({ ...order, prompt: `把${film}变蓝` }).input.args[2]).toBe('把图片 1变蓝');
});

it('changes the picture that a tool has made, not the one from which it was made', () => {
  const crop = { modelId: 'nano-banana-pro', sourceNodeIds: ['crop'] };
  // The picture of "photo" is left out because "crop" was made from its revision; sent along, it
  // would compete with the picture to be changed. Adding "film", which is unrelated, does add its
  // picture.
  expect(generation({ ...crop, referenceNodeIds: ['photo'] }).input.assetVersionIds).toEqual(['crop-1']);
  expect(generation({ ...crop, referenceNodeIds: ['photo', 'film'] }).input.assetVersionIds).toEqual([
    'crop-1',
    'still-1',
  ]);
});

it('fetches what an earlier order has made when the same is asked for again', () => {
  const call = generation({});
  const ship = { externalExecutionId: 'remote-2', input: generation({ prompt: 'A ship' }).input };
  // The order for the ship comes first in the list but has another prompt, so remote-1 has to be
  // found behind it.
  const fetched = fetchUndelivered(call.input, [ship, { externalExecutionId: 'remote-1', input: call.input }]);
  expect(words({ input: fetched! })).toBe('status remote-1');
  // The fetched result must still land on the card that asked.
  expect(fetched).toMatchObject({ targetNodeId: 'empty' });
  expect(fetchUndelivered(call.input, [ship])).toBeUndefined();
});

it('fetches what was paid for whatever its card has become since', () => {
  const basis = [{ nodeId: 'empty', aspect: 'request', state: 'as it was' }];
  const execution = { externalExecutionId: 'remote-1', input: { ...generation({}).input, basis } } as ProviderExecution;
  const { input } = paidResultCall({ execution, vevaviId: 'canvas', targetNodeId: 'empty' });
  expect(words({ input })).toBe('status remote-1');
  // With the basis kept, a card changed since the order could block the fetching of something
  // already paid for.
  expect(input).not.toHaveProperty('basis');
});

// The first prompt is too long and ends at its first comma, with the asterisks removed. The
// Chinese one is short enough to keep its comma and loses only the full stop. Without any place to
// break, 80 letters are cut to 48.
it.each([
  ['A **jar** by the window, in the light of a morning in spring, with steam', 'A jar by the window'],
  ['春天的茶，装在铁罐里。', '春天的茶，装在铁罐里'],
  ['x'.repeat(80), 'x'.repeat(48)],
])('calls what is made of %j after its first words', (prompt, title) => {
  expect(generation({ prompt }).input.title).toBe(title);
});

it('takes long prompts, of which the description keeps the beginning', () => {
  // 700 times five characters, less the space at the end, makes 3,499: far beyond the 1,200 of the
  // description, while the argument has to stay whole.
  const prompt = 'boat '.repeat(700).trim();
  expect(generation({ prompt }).input).toMatchObject({ args: expect.arrayContaining([prompt]) });
  expect(generation({ prompt }).input.description).toHaveLength(1_200);
});

// The prompt {{asset:0}} is refused because it looks like the placeholder for a file. The group
// exists but is not content. None of the six references exists, yet the limit is what gets
// reported, since they are counted before they are looked up.
it.each<[code: string, command: Generation]>([
  ['direct_generation_model_unavailable', { modelId: 'gone' }],
  ['direct_generation_prompt_required', { prompt: ' ' }],
  ['ambrel_invalid_input', { prompt: '{{asset:0}}' }],
  ['direct_generation_invalid_target_count', { sourceNodeIds: ['empty', 'photo'] }],
  ['direct_generation_source_unavailable', { sourceNodeIds: ['group'] }],
  ['direct_generation_reference_unavailable', { referenceNodeIds: ['gone'] }],
  ['direct_generation_reference_limit', { referenceNodeIds: ['1', '2', '3', '4', '5', '6'] }],
])('refuses with %s', (code, command) => {
  expect(() => generation(command)).toThrow(expect.objectContaining({ code }));
});

/**
 * Common to both tools: the picture photo-1 on its card, 800 by 600, with one result wanted.
 */
const picture = { sessionId: 's', sourceNodeId: 'photo', sourceVersionId: 'photo-1', batch: 1 };
type Removal = Partial<RuntimeCommandOf<'vevavi.directRemoveBackground'>>;
const removal = (command: Removal) =>
  removeBackgroundCall(
    {
      ...picture,
      targetNodeId: 'cut-out',
      maskType: 'autoSubjectSegment',
      background: { type: 'hex', value: '#FFAA00' },
      ...command,
    },
    readNodes,
    copy,
  );
type Expansion = Partial<RuntimeCommandOf<'vevavi.directExpandImage'>>;
const expansion = (command: Expansion) =>
  expandImageCall({ ...picture, targetNodeId: 'larger', width: 1_000, height: 600, ...command }, readNodes, copy);

it('cuts pictures out and makes them larger', () => {
  // The colour was given as #FFAA00 and is passed on in lower case.
  expect(words(removal({}))).toBe(
    'removebg --image {{asset:0}} --mask-type autoSubjectSegment --bg-hex #ffaa00 --batch 1 photo-1',
  );
  // A mask drawn by the user is itself a picture on a card. It travels as the second file, after
  // the source.
  const mask = { maskType: 'custom', customMaskNodeId: 'film', customMaskVersionId: 'still-1' } as const;
  expect(words(removal({ ...mask, background: { type: 'preset', id: 3 } }))).toBe(
    'removebg --image {{asset:0}} --mask-type custom --custom-mask {{asset:1}} --bg-id 3 --batch 1 photo-1 still-1',
  );
  // The picture is 800 wide and the result 1,000, so a left margin of 200 uses up all the room
  // there is.
  expect(words(expansion({ fillLeft: 200, fillTop: 0 }))).toBe(
    'expandimage --image {{asset:0}} --width 1000 --height 600 --fill-left 200 --fill-top 0 --batch 1 photo-1',
  );
  const unmeasured = { sourceVersionId: 'unmeasured-1', targetNodeId: 'larger-unmeasured' };
  // Without a known size there is nothing to compare with, so even a width of 1 passes. A height
  // of 4,096 is still accepted, while the table below shows 4,097 refused as a width.
  expect(() => expansion({ ...unmeasured, width: 1, height: 4_096 })).not.toThrow();
});

// A width of 800 leaves the picture at its old size, so nothing would be expanded. A left margin
// without a top one is incomplete, and 201 plus 800 exceeds the width of 1,000 by one. The changed
// targets are cards whose draft names another tool or another version than the command does.
it.each<[code: string, attempt: () => unknown]>([
  ['direct_remove_background_target_changed', () => removal({ targetNodeId: 'larger' })],
  ['direct_remove_background_source_unavailable', () => removal({ sourceNodeId: 'film' })],
  ['direct_remove_background_mask_unavailable', () => removal({ maskType: 'custom' })],
  ['direct_remove_background_unexpected_mask', () => removal({ customMaskNodeId: 'film' })],
  ['direct_generation_invalid_batch', () => removal({ batch: 17 })],
  ['direct_expand_target_changed', () => expansion({ sourceVersionId: 'photo-2' })],
  // The source has got another version since the tool was called.
  ['direct_expand_target_changed', () => expansion({ targetNodeId: 'larger-changed' })],
  ['direct_expand_source_unavailable', () => expansion({ sourceNodeId: 'film' })],
  ['direct_expand_invalid_dimensions', () => expansion({ width: 800 })],
  ['direct_expand_invalid_dimensions', () => expansion({ width: 4_097 })],
  ['direct_expand_invalid_placement', () => expansion({ fillLeft: 0 })],
  ['direct_expand_invalid_placement', () => expansion({ fillLeft: 201, fillTop: 0 })],
])('refuses with %s', (code, attempt) => {
  expect(attempt).toThrow(expect.objectContaining({ code }));
});

/** A card that asks for a picture, and the question that the user sees. */
async function generateOnCard(executeModelTool: DurableTaskRuntimeCoordinator['executeModelTool']) {
  // Replaced on the prototype, because the coordinator is created inside the opened project, out
  // of the test's reach. Runs, approvals and cards stay real.
  const paid = vi
    .spyOn(DurableTaskRuntimeCoordinator.prototype, 'executeModelTool')
    .mockImplementation(executeModelTool);
  onTestFinished(() => paid.mockRestore());
  const { services, database, send, sessionId, note } = await openProject();
  const setMode = (mode: ApprovalMode) => send({ type: 'session.approvalMode.set', sessionId, mode });
  // The most permissive mode is set on purpose: the question has to appear nevertheless.
  await setMode('allow_all');
  const command: RuntimeCommand = {
    type: 'vevavi.directGenerateImage',
    sessionId,
    modelId: 'z-image',
    prompt: 'A boat',
    parameters: {},
    sourceNodeIds: [await note('Boat')],
  };
  const ended = send(command);
  // The command may be rejected before a test awaits it, which would be reported as an unhandled
  // rejection. The promise returned below still rejects for whoever awaits it.
  ended.catch(() => {});
  // The command ends only after the answer, so it cannot be awaited here. The run that waits for
  // approval is looked up in the database instead.
  const runId = await vi.waitFor(() => {
    const waiting = database.prepare("SELECT id FROM agent_runs WHERE status = 'waiting_approval'").pluck().get();
    expect(waiting).toBeDefined();
    return waiting as string;
  });
  // Reads the run afresh with each call, so that tests see its state after the answer.
  const run = () => services.agentRunReads.get(runId)!;
  const { id: approvalId, revision: expectedRevision } = run().approval!;
  return {
    paid,
    run,
    ended,
    setMode,
    session: () => services.activeSessionQueries.read(sessionId),
    again: () => send(command),
    stop: () => send({ type: 'agent.cancel', sessionId, runId }),
    answer: (decision: ApprovalDecision) =>
      send({ type: 'approval.respond', sessionId, runId, approvalId, expectedRevision, decision }),
  };
}

it('asks even where the agent may do everything, and pays once allowed, until the user wants to be asked', async () => {
  const { paid, run, ended, again, answer, session, setMode } = await generateOnCard(async () => ({
    status: 'delivered',
  }));
  expect(run().approval?.notice).toEqual({
    kind: 'vevaviDirect.generate',
    mediaType: 'image',
    modelLabel: 'Z-Image',
    batch: 1,
  });
  expect(paid).not.toHaveBeenCalled();
  // While the first question is open, the card is taken and a second order for it is refused.
  await expect(again()).rejects.toMatchObject({ code: 'agent_node_run_active' });
  await answer('allow_session');
  await ended;
  expect(run()).toMatchObject({ status: 'completed', progress: 100 });
  // Nobody answers this time: the permission for the session lets the second order through, which
  // makes two calls.
  await again();
  expect(paid).toHaveBeenCalledTimes(2);

  expect(session().hasStandingApproval).toBe(true);
  await setMode('smart');
  // Changing the mode withdraws the permission given for the session, so the next order has to
  // wait for an answer again.
  expect(session().hasStandingApproval).toBeUndefined();
  again().catch(() => {});
  await vi.waitFor(() => expect(session().runs[0]!.status).toBe('waiting_approval'));
  // Still two calls, as the third order is waiting.
  expect(paid).toHaveBeenCalledTimes(2);
});

it('leaves the card free when the user says no, the generation fails, or is stopped', async () => {
  const declined = await generateOnCard(async () => ({}));
  await declined.answer('deny');
  await expect(declined.ended).rejects.toThrow('The user declined the operation');
  expect(declined.run()).toMatchObject({ status: 'failed', detail: 'The user declined the operation' });

  // The sender of the command gets the error itself, while the run shows the text meant for the
  // user.
  const failed = await generateOnCard(async () => {
    throw Object.assign(new Error('Tool failed'), { outcomeText: 'No power points are left' });
  });
  await failed.answer('allow_once');
  await expect(failed.ended).rejects.toThrow('Tool failed');
  expect(failed.run()).toMatchObject({ status: 'failed', detail: 'No power points are left' });

  // This call never ends by itself. It is rejected only if the signal of the run reaches the tool,
  // so the test would hang if the signal were lost on the way.
  const stopped = await generateOnCard(
    ({ signal }) => new Promise((_resolve, reject) => signal!.addEventListener('abort', () => reject(signal!.reason))),
  );
  await stopped.answer('allow_once');
  await stopped.stop();
  await expect(stopped.ended).rejects.toThrow();
  // Stopped by the user, the run counts as cancelled, unlike the two that failed.
  expect(stopped.run()).toMatchObject({ status: 'cancelled' });
});

it('takes its question back when the card changes meanwhile, and orders nothing', async () => {
  const { services, send, sessionId, vevaviId, note } = await openProject();
  const photo = await note('Photo');
  const draft = { type: 'vevavi.node.create', sessionId, kind: 'instruction', draft: true } as const;
  const { nodeIds } = await send({ ...draft, requestedKind: 'image', title: 'Boat', sourceNodeIds: [photo] });
  const [target = ''] = nodeIds!;
  const isAsked = () => services.activeSessionQueries.read(sessionId).runs[0]?.status === 'waiting_approval';
  // Two kinds of change must each outdate an order: a connection removed between the cards, and a
  // new prompt on the target. The second round also needs the card to be free again after the
  // first.
  for (const change of [
    () => services.vevaviRelations.disconnect(vevaviId, [{ source: photo, target }]),
    () => send({ type: 'vevavi.node.update', sessionId, nodeId: target, prompt: 'A red boat' }),
  ]) {
    const order = { type: 'vevavi.directGenerateImage', sessionId, modelId: 'z-image', prompt: 'A boat' } as const;
    const ended = send({ ...order, parameters: {}, sourceNodeIds: [target], referenceNodeIds: [photo] });
    ended.catch(() => {});
    await vi.waitFor(() => expect(isAsked()).toBe(true));
    const { id: runId, approval } = services.activeSessionQueries.read(sessionId).runs[0]!;
    const { id: approvalId, revision: expectedRevision } = approval!;
    await change();
    // The answer has crossed with the change.
    await send({ type: 'approval.respond', sessionId, runId, approvalId, expectedRevision, decision: 'allow_once' });
    // The user's yes comes too late: the order is rejected because of the change, although the
    // approval was answered with permission.
    await expect(ended).rejects.toMatchObject({ code: 'ambrel_order_outdated' });
    expect(isAsked()).toBe(false);
  }
});

it('asks for nothing that somebody else has changed in the folder of the project meanwhile', async () => {
  // Two separate sets of commands stand for two machines that open the same project folder.
  const [mine, theirs] = [openCommands(), openCommands()];
  const path = join(mine.folder, 'Shared');
  mkdirSync(path);
  const open = { type: 'project.create', name: 'Film', folder: { path, name: 'Shared' } } as const;
  const { sessionId = '' } = await mine.send(open);
  const draft = { type: 'vevavi.node.create', sessionId, kind: 'instruction', draft: true } as const;
  const { nodeIds = [] } = await mine.send({ ...draft, requestedKind: 'image', title: 'Boat' });
  // Both have to be flushed, the canvas and then the package of the project, before the other side
  // can find the change in the folder.
  const save = ({ services }: typeof mine) => {
    services.vevaviWorkspacePersistence.flush();
    services.projectPackageSchedule.flush();
  };
  save(mine);
  const { sessionId: theirSession = '' } = await theirs.send(open);
  const change = { type: 'vevavi.node.update', sessionId: theirSession, nodeId: nodeIds[0]! } as const;
  await theirs.send({ ...change, prompt: 'A red boat' });
  // The new prompt is now in the folder, but the first side has not read it yet.
  save(theirs);
  const order = { type: 'vevavi.directGenerateImage', sessionId, modelId: 'z-image', prompt: 'A boat' } as const;
  // No answer is sent here, so the rejection has to come before any question: the order is
  // compared as soon as the project has been brought up to date.
  await expect(mine.send({ ...order, parameters: {}, sourceNodeIds: nodeIds })).rejects.toMatchObject({
    code: 'ambrel_order_outdated',
  });
});
