/*
 * Checks that an order for a picture still fits the cards it was meant for, from the moment the
 * user is asked until the program is called. openCanvas builds an agent whose program records its
 * arguments and then throws 'Ordered', so that error means an order got through, while an empty
 * list means nothing would have been paid. The tests change cards while a question stands, after
 * the consent, or just before the execution, and look at which error the agent gets. Others
 * compare the arguments of an order with what a draft or the user has fixed.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviNodeGenerationSpec } from '../../../shared/contracts/vevavi.js';
import { promptReferenceToken } from '../../../shared/generation/prompt-references.js';
import { fileContentIdentity } from '../../project-folder/atomic-files.js';
import type { PaidGenerationParts } from '../../tool-tasks/paid-generation-package.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createAmbrelTool } from './ambrel-tool.js';

/** An agent on a canvas with drafts and pictures, and the orders that reach the program. */
function openCanvas() {
  // Holds the arguments of each call that reached the program, in order. Most tests read it to
  // show that a refusal came before that point.
  const ordered: string[][] = [];
  const generation = {
    ambrelCli: {
      prepare: () => () => {},
      async run({ args }: { args: string[] }) {
        ordered.push(args);
        // Ends the run on purpose: no result has to be faked, and the text tells a placed order
        // from one that was refused earlier.
        throw new Error('Ordered');
      },
    },
    artifactRoot: temporaryFolder(),
  } as unknown as PaidGenerationParts;
  const agent = openAgentTools((context) => [createAmbrelTool(context)], { generation });
  const { services, sessionId, vevaviId, folder, call, asked, answer } = agent;
  let pictures = 0;
  return {
    ...agent,
    ordered,
    draft: (sourceNodeIds: string[] = [], settings?: VevaviNodeGenerationSpec) =>
      services.vevaviNodeCreations.addDraft({
        sessionOrVevaviId: vevaviId,
        requestedKind: 'image',
        sourceNodeIds,
        ...(settings && { generation: settings }),
        initial: { title: 'Poster', prompt: 'A blue boat' },
      }),
    /** Somebody makes a picture, for a card or for a new one. */
    async picture(targetNodeId?: string) {
      // The id is also written as the content of the file, so each picture has a content hash of
      // its own and does not pass for an earlier one.
      const id = `picture-${++pictures}`;
      const localPath = join(folder, `${id}.png`);
      writeFileSync(localPath, id);
      const { byteSize: size, contentHash } = fileContentIdentity(localPath);
      const item: ArtifactItem = { id, name: `${id}.png`, kind: 'image', localPath, size, contentHash };
      const delivery = { title: 'Boat', description: '', provider: 'test', items: [item] };
      const { nodeId, items } = await services.piArtifactCollectionDelivery.deliver(sessionId, {
        ...delivery,
        ...(targetNodeId && { targetNodeId }),
      });
      // Both ids are needed later: nodeId names the card, which can show another version next
      // time, and versionId names exactly this picture.
      return { nodeId, versionId: items[0]!.assetRef!.versionId };
    },
    order(more: object) {
      // Fields in more replace the default arguments, since they are spread last.
      const made = call('ambrel_cli', { args: ['z-image', '--prompt', 'A blue boat'], ...more });
      // Several tests look at the rejection only after other steps. The empty handler keeps it
      // from counting as unhandled until then, and the returned promise still rejects.
      made.catch(() => {});
      return made;
    },
    // Must follow an order that leads to a question, because it waits for one before it answers.
    async agree() {
      await asked();
      answer('allow_once');
    },
  };
}

it('takes the question back when the user makes the picture meanwhile, and asks no later one for it', async () => {
  const { draft, picture, order, asked, question, ordered } = openCanvas();
  const [first, second] = [draft(), draft()];
  const [made, later] = [order({ targetNodeId: first }), order({ targetNodeId: second })];
  await asked();
  // The second card gets its picture while the question for the first still stands. Its order has
  // to fail without a question of its own, which is why question() is empty further down.
  await picture(second);
  const { versionId } = await picture(first);
  await expect(made).rejects.toThrow('The user has made this picture meanwhile');
  await expect(later).rejects.toThrow('The user has made this picture meanwhile');
  expect(question()).toBeUndefined();
  // An agent that asks for it only now has not heard of the picture either.
  await expect(order({ targetNodeId: first })).rejects.toThrow(versionId);
  // Naming the version in meantVersionIds says that the agent knows of the new picture, so the
  // same order leads to a question again.
  void order({ targetNodeId: first, meantVersionIds: [versionId] });
  await asked();
  expect(ordered).toEqual([]);
});

it('takes the question back when the card asks for something else, or its source has changed', async () => {
  const { draft, picture, order, asked, services, vevaviId } = openCanvas();
  const photo = await picture();
  const targetNodeId = draft([photo.nodeId]);
  // Three ways in which an order can go stale: the source card shows a new version, the source is
  // no longer connected, or the draft has another prompt.
  const changes = [
    () => picture(photo.nodeId),
    () => services.vevaviRelations.disconnect(vevaviId, [{ source: photo.nodeId, target: targetNodeId }]),
    () =>
      services.vevaviNodeContentMutations.updateDraftIntent(vevaviId, { nodeId: targetNodeId, prompt: 'A red boat' }),
  ];
  // The changes pile up on the same card. Each order is placed on the canvas as the change before
  // has left it, and has to reach its question before the next change is made.
  for (const change of changes) {
    const made = order({ targetNodeId, sourceNodeIds: [photo.nodeId] });
    await asked();
    await change();
    await expect(made).rejects.toMatchObject({ code: 'ambrel_order_outdated' });
  }
});

// 'A boat' shows that a prompt made shorter counts as a change, too. In the last row the prompt is
// the same and only the ratio moves from 1:1 to 16:9, so the agent is told the option to use and
// not the text.
it.each([
  [{ prompt: 'A red boat' }, 'asks for something else now: "A red boat"'],
  [{ prompt: 'A boat' }, 'asks for something else now: "A boat"'],
  [
    { prompt: 'A blue boat', generation: { kind: 'image', model: 'z-image', parameters: { 'aspect-ratio': '16:9' } } },
    'Order it with --aspect-ratio 16:9',
  ],
] as const)('tells the agent what the card asks for since the question came: %j', async (change, told) => {
  const { draft, order, asked, ordered, services, vevaviId } = openCanvas();
  const nodeId = draft([], { kind: 'image', model: 'z-image', parameters: { 'aspect-ratio': '1:1' } });
  const made = order({ targetNodeId: nodeId, args: ['z-image', '--prompt', 'A blue boat', '--aspect-ratio', '1:1'] });
  await asked();
  services.vevaviNodeContentMutations.updateDraftIntent(vevaviId, { nodeId, ...change });
  await expect(made).rejects.toThrow(told);
  expect(ordered).toEqual([]);
});

it('makes what was approved although the user goes on writing at the text that it is for', async () => {
  const { draft, order, asked, answer, ordered, services, vevaviId } = openCanvas();
  const shot = services.vevaviNodeCreations.addNode({
    sessionOrVevaviId: vevaviId,
    kind: 'instruction',
    data: { title: 'Shot', description: 'A blue boat' },
  });
  const made = order({ targetNodeId: draft([shot]), sourceNodeIds: [shot] });
  // Edits the source text and not the draft's own prompt. That is the difference from the cases
  // above, in which a changed prompt takes the question back.
  const write = (description: string) =>
    services.vevaviNodeContentMutations.update({
      sessionOrVevaviId: vevaviId,
      updates: [{ nodeId: shot, description }],
    });
  await asked();
  write('A blue boat. She waves.');
  answer('allow_once');
  // This edit comes after the consent, the one before came while the question stood. Neither may
  // stop the order.
  write('A blue boat. She waves and smiles.');
  await expect(made).rejects.toThrow('Ordered');
  expect(ordered).toHaveLength(1);
});

it('makes the new version of a copy although another copy shows something else meanwhile', async () => {
  const { picture, order, asked, answer, ordered, services, sessionId } = openCanvas();
  const { nodeId, versionId } = await picture();
  // Puts a second card on the canvas that shows the same version. The picture made for it later
  // changes that card alone, while the card of the order keeps the version named in the call.
  const [copy] = services.materialProjections.addCards(sessionId, [{ versionId }]);
  const change = { args: ['qwen-image-edit', '--prompt', 'At night', '--image', '{{asset:0}}'] };
  const made = order({ ...change, assetVersionIds: [versionId], meantVersionIds: [versionId], targetNodeId: nodeId });
  await asked();
  await picture(copy!.nodeId);
  answer('allow_once');
  await expect(made).rejects.toThrow('Ordered');
  expect(ordered).toHaveLength(1);
});

it('looks at the cards last of all right before it pays', async () => {
  const { draft, picture, order, agree, ordered, context } = openCanvas();
  const targetNodeId = draft();
  // The original is taken out before the property is replaced. Reading it from context inside the
  // wrapper would make the wrapper call itself.
  const { capabilityRuntime } = context;
  context.capabilityRuntime = {
    async executeModelTool(call) {
      // Slips the picture in directly before the real execution, after the checks that came ahead
      // of it. Only a look at the cards inside the execution can notice it.
      await picture(targetNodeId);
      return capabilityRuntime.executeModelTool(call);
    },
  };
  const made = order({ targetNodeId });
  await agree();
  await expect(made).rejects.toThrow('The user has made this picture meanwhile');
  expect(ordered).toEqual([]);
});

it('sends an earlier version of a picture only when it is meant', async () => {
  const { picture, order, agree, ordered } = openCanvas();
  const earlier = await picture();
  const current = await picture(earlier.nodeId);
  const change = { args: ['qwen-image-edit', '--prompt', 'A lamp', '--image', '{{asset:0}}'] };
  // Refused because the card has moved on to a newer version. The message names that version, so
  // the agent can order again with it.
  const refused = order({ ...change, assetVersionIds: [earlier.versionId] });
  await expect(refused).rejects.toThrow(`Its current version: ${current.versionId}`);
  // Both calls pass: the first sends the current version, the second sends the earlier one and
  // says through meantVersionIds that this is no mistake.
  for (const call of [
    { assetVersionIds: [current.versionId] },
    { assetVersionIds: [earlier.versionId], meantVersionIds: [earlier.versionId] },
  ]) {
    const made = order({ ...change, ...call });
    await agree();
    await expect(made).rejects.toThrow('Ordered');
  }
  expect(ordered).toHaveLength(2);
});

it('orders only what the user has confirmed, and names it in the question', async () => {
  const { draft, order, asked } = openCanvas();
  const parameters = { 'aspect-ratio': '9:16', 'image-size': '4K', batch: '1' };
  const targetNodeId = draft([], { kind: 'image', model: 'nano-banana-pro', parameters });
  // The prompt has ', at dawn' added to what the card asks for. Additions are accepted, as the
  // last order shows, whereas 'A red boat' is refused.
  const pro = ['nano-banana-edit', '--model', 'nano', '--prompt', 'A blue boat, at dawn', '--aspect-ratio', '9:16'];
  // An option that the user has confirmed may neither be missing where it matters, as image-size
  // is in the third row, nor differ. The last three rows are about spelling: an option given
  // twice, under another name or with an equals sign is refused, even beside a correct one.
  for (const [args, refusal] of [
    [['z-image', '--prompt', 'A blue boat'], 'The user has confirmed Nano Banana Pro'],
    [['z-image', '--prompt', 'A red boat'], 'The card asks for something else now: "A blue boat"'],
    [pro, 'The user has confirmed image-size 4K'],
    [[...pro, '--image-size', '1K'], 'The user has confirmed image-size 4K'],
    [[...pro, '--image-size', '4K', '--batch', '4'], 'The user has confirmed batch 1'],
    [[...pro, '--image-size', '4K', '--image-size', '8K'], '--image-size: name each option once'],
    [[...pro, '--image-size', '4K', '--batchCount', '4'], '--batchCount: name each option'],
    [[...pro, '--image-size', '4K', '--model=dear'], '--model: name each option'],
  ] as const) {
    await expect(order({ targetNodeId, args })).rejects.toThrow(refusal);
  }
  // Passes without --batch although the card says batch 1, so leaving that option out is fine. The
  // notice does not list it either.
  void order({ targetNodeId, args: [...pro, '--image-size', '4K'] });
  expect(await asked()).toMatchObject({ notice: { settings: ['9:16', '4K'] } });
});

it('says how many results are to be paid for', async () => {
  const { order, asked } = openCanvas();
  void order({ args: ['z-image', '--prompt', 'A blue boat', '--batch', '4'] });
  // Here the number of results is more than one and appears in the notice as ×4.
  expect(await asked()).toMatchObject({ notice: { settings: ['×4'] } });
});

it('lets the agent name cards in its own way where the prompt of a draft names them', async () => {
  const { draft, picture, order, asked, services, vevaviId } = openCanvas();
  const { nodeId: photo } = await picture();
  const nodeId = draft([photo]);
  const prompt = `Put ${promptReferenceToken(photo)} on the lake, and ${promptReferenceToken(photo)} behind it.`;
  services.vevaviNodeContentMutations.updateDraftIntent(vevaviId, { nodeId, prompt });
  const args = (words: string) => ({ targetNodeId: nodeId, args: ['z-image', '--prompt', words] });
  // 'the sea' in place of 'the lake' changes what the draft says, so this is refused. The message
  // links the name Image 1 to the id of its card.
  await expect(order(args('Put Image 1 on the sea, and Image 1 behind it.'))).rejects.toThrow(`(card ${photo})`);
  // Accepted although the wording around the names differs, 'image 1' is in lower case and a
  // sentence was added. Reaching the question is the proof.
  void order(args('Put the boat of Image 1 on the lake and image 1 behind it. No text.'));
  await asked();
});
