/*
 * Follows card marks such as [^1] from the agent's text to the stored prompt of a draft, through
 * the tools that create and update cards. The cards build on each other: two text cards become the
 * sources of two image drafts, and a later batch changes all but one of them.
 */
import { expect, it } from 'vitest';
import { promptReferenceToken } from '../../../shared/generation/prompt-references.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createVevaviTools } from './vevavi-tools.js';

it('names cards in the prompt of a draft for good, and changes prompt and settings of drafts in one step', async () => {
  const { call, card, services, vevaviId, context } = openAgentTools(createVevaviTools);
  const [jar, ferry] = [
    (await call('vevavi_create_node', { text: 'Jar' })).nodeId as string,
    (await call('vevavi_create_node', { text: 'Ferry' })).nodeId as string,
  ];
  const draft = { requestedKind: 'image', prompt: 'Put [^2] on [^1]' };
  // Without reference assets the marks count places among the sources: [^1] is the ferry and [^2]
  // the jar.
  const created = await call('vevavi_create_node', { ...draft, sourceNodeIds: [ferry, jar] });
  const [jarToken, ferryToken] = [jar, ferry].map(promptReferenceToken);
  expect(card(created.nodeId)).toMatchObject({
    sources: [ferry, jar],
    data: { draft: { prompt: `Put ${jarToken} on ${ferryToken}` } },
  });

  // In the message, the user has selected the jar first.
  Object.assign(context, { referenceAssets: [jar, ferry].map((nodeId, at) => ({ token: `[^${at + 1}]`, nodeId })) });
  // The sources are the same, but now the marks of the message win over their order: [^1] is the
  // jar and [^2] the ferry, so the prompt is reversed.
  const { nodeId } = await call('vevavi_create_node', { ...draft, sourceNodeIds: [ferry, jar] });
  expect(card(nodeId).data.draft?.prompt).toBe(`Put ${ferryToken} on ${jarToken}`);
  // [^2] still means the ferry, which is not among the sources here, so the call must fail.
  await expect(call('vevavi_create_node', { ...draft, sourceNodeIds: [jar] })).rejects.toThrow('names [^2]');

  const generation = { kind: 'image', aspectRatio: '16:9' };
  const before = services.vevaviStateReads.getVevavi(vevaviId).vevaviHistory.entries.length;
  await call('vevavi_update_nodes', {
    updates: [
      { nodeId, text: `Only (card ${jar})`, generation },
      { nodeId: created.nodeId, generation },
      { nodeId: jar, text: 'A note[^1]' },
    ],
  });
  // The ratio is expected to move into the parameters, beside a model that the call did not name.
  // toEqual treats an undefined aspectRatio like a missing one.
  const settings = {
    ...generation,
    aspectRatio: undefined,
    model: 'gpt-image-2',
    parameters: { 'aspect-ratio': '16:9' },
  };
  expect(card(nodeId).data.draft).toEqual({ requestedKind: 'image', prompt: `Only ${jarToken}`, generation: settings });
  expect(card(created.nodeId).data.draft).toMatchObject({ prompt: `Put ${jarToken} on ${ferryToken}` });
  // The jar is no image or video draft, so its text becomes the description and the mark stays as
  // written.
  expect(card(jar).data.description).toBe('A note[^1]');
  // Three updates in one call leave one history entry.
  expect(services.vevaviStateReads.getVevavi(vevaviId).vevaviHistory.entries).toHaveLength(before + 1);
  await expect(call('vevavi_update_nodes', { updates: [{ nodeId: jar, generation }] })).rejects.toThrow(
    'still to be made',
  );
});
