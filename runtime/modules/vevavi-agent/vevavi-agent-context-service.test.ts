import { rmSync } from 'node:fs';
import { describe, expect, it, vi } from 'vitest';
import type { VevaviNodeWork } from '../../../shared/contracts/agent-commands.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { openCanvasFolder } from '../../testing/canvas-folder-fixture.js';
import type { PendingVevaviExecution } from './pending-vevavi-execution.js';

/** A canvas with a folder, where a plan leads to a draft. */
function openAgentContext() {
  const canvas = openCanvasFolder();
  const { services, vevaviId, sessionId } = canvas;
  // The service reads this very array through the closure below, so a test adds pending work by
  // pushing to it after the canvas is open.
  const pending: PendingVevaviExecution[] = [];
  // The version named `offline` plays a material without a copy here. Others get an absolute path,
  // since a relative one would be dropped as unreadable.
  const resolveAccess = vi.fn((_sessionId: string, versionId: string) => {
    if (versionId === 'offline') throw new Error('Asset replica is currently unavailable');
    return { runtimeLocator: `/assets/${versionId}` };
  });
  // Of rooms that are wired after the canvas.
  Object.assign(services, {
    materialLibrary: { resolveAccess },
    piAmbrelExecutionObservations: { resolvePendingVevaviExecutions: () => pending },
  });
  const agentContext = services.vevaviAgentContext;
  const plan = canvas.addText('Plan', 'Three scenes');
  // Naming the plan as source also draws the edge from plan to draft, on which the tests of
  // references rely.
  const draft = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, sourceNodeIds: [plan] });
  /** A card as an import from another canvas makes it: its items have no file here. */
  const addCard = (items: ArtifactItem[], data = {}) =>
    services.vevaviNodeCreations.addNode({
      sessionOrVevaviId: vevaviId,
      kind: 'collection',
      data: { title: ' ', items, ...data },
    });
  return { ...canvas, agentContext, pending, resolveAccess, plan, draft, addCard, sessionId };
}

describe('work on a card', () => {
  // The rows of the table are built before any canvas exists, so they say `plan` and `draft` where
  // the real ids will stand.
  const first = { token: '[^1]', nodeId: 'plan' };
  it.each<[string, Partial<VevaviNodeWork>]>([
    ['Target Node does not exist', { targetNodeId: 'gone' }],
    ['Target node is not a Draft Node', { targetNodeId: 'plan' }],
    ['Draft Node has no content to revise', { action: 'revise' }],
    [
      'Node generation type does not match the quick-generation configuration',
      { requestedKind: 'video', generation: { kind: 'image' } },
    ],
    ['Expected Node content type is invalid', { requestedKind: 'film' as 'video' }],
    ['Node quick-generation configuration is invalid', { generation: { kind: 'video', durationSeconds: 121 } }],
    ['Node references cannot be duplicated', { references: [first, { ...first, token: '[^2]' }] }],
    ['Node references cannot be duplicated', { references: [first, { ...first, nodeId: 'draft' }] }],
    [
      'Reference [^2] is not an incoming edge of the target Node',
      { references: [first, { token: '[^2]', nodeId: 'draft' }] },
    ],
  ])('is refused: %s', (message, work) => {
    const { agentContext, sessionId, plan, draft } = openAgentContext();
    // Turns the two names into ids of this canvas. Anything else, such as `gone`, passes unchanged
    // and so stays an id that no card has.
    const idOf = (name: string) => ({ plan, draft })[name] ?? name;
    const request: VevaviNodeWork = { targetNodeId: 'draft', action: 'fill', references: [], ...work };
    const named = {
      ...request,
      targetNodeId: idOf(request.targetNodeId),
      references: request.references.map(({ token, nodeId }) => ({ token, nodeId: idOf(nodeId) })),
    };
    // Given an Error, `toThrow` compares the whole message; a plain string would also match a part
    // of it.
    expect(() => agentContext.validateNodeWork(sessionId, named)).toThrow(new Error(message));
  });

  it('cannot begin from the card of earlier work', () => {
    const { agentContext, services, sessionId, vevaviId, draft } = openAgentContext();
    const data = { title: 'Run' };
    services.vevaviDocumentIdentity.insertNode({ vevaviId, id: 'run', kind: 'operation', x: 0, y: 0, data });
    // With this edge the run is a proper incoming source of the draft, so the refusal can only
    // come from its being the card of earlier work.
    services.vevaviDocumentIdentity.insertEdge(vevaviId, 'run', draft);
    const references = [{ token: '[^1]', nodeId: 'run' }];
    expect(() => agentContext.validateNodeWork(sessionId, { targetNodeId: draft, action: 'fill', references })).toThrow(
      'Artifact sources cannot use Tool execution-history nodes: run',
    );
  });

  it('is prepared with the intent on the draft, once', () => {
    const { agentContext, sessionId, plan, draft, node, pending, deltas } = openAgentContext();
    pending.push({
      source: 'provider_runtime',
      executionId: 'e',
      targetNodeId: draft,
      provider: 'p',
      capability: 'c',
      updatedAt: 'now',
      phase: 'polling',
      recoverable: false,
      requiresAttention: false,
    });
    const request: VevaviNodeWork = {
      targetNodeId: draft,
      action: 'fill',
      requestedKind: 'image',
      displayPrompt: ' A fox ',
      generation: { kind: 'image', aspectRatio: '16:9' },
      references: [{ token: '[^1]', nodeId: plan }],
    };
    // The prompt for the model differs from what the user sees. The draft must keep the latter,
    // trimmed from ` A fox ` to `A fox`.
    const prepared = agentContext.prepareNodeWork({ sessionId, request, prompt: 'Draw what the plan says' });
    expect(node(draft).data.draft).toMatchObject({ prompt: 'A fox', requestedKind: 'image' });
    // The strict comparison also fails on keys that are merely undefined. It shows that the draft
    // within the target context gives kind and settings but leaves out the prompt, which stands
    // beside it as `displayPrompt`.
    expect(prepared).toStrictEqual({
      ...request,
      displayPrompt: 'A fox',
      targetContext: {
        nodeId: draft,
        title: node(draft).data.title || 'Untitled Node',
        kind: 'instruction',
        state: 'draft',
        frame: expect.objectContaining({ width: 151, height: 151 }),
        draft: { requestedKind: 'image', generation: { kind: 'image', aspectRatio: '16:9' } },
        currentContent: { itemCount: 0, omittedAssetCount: 0, assets: [] },
      },
      referenceAssets: [
        {
          token: '[^1]',
          nodeId: plan,
          title: 'Plan',
          kind: 'instruction',
          frame: expect.objectContaining({ width: 220 }),
          description: 'Three scenes',
          itemCount: 0,
          omittedAssetCount: 0,
          assets: [],
        },
      ],
      pendingExecutions: pending,
    });
    // Equality ignores the order of keys, so that is checked apart. The entry was pushed with
    // `updatedAt` before `phase`, yet it comes back last: the entries are written anew in a fixed
    // order.
    expect(Object.keys(prepared.pendingExecutions[0]!).slice(-3)).toEqual([
      'recoverable',
      'requiresAttention',
      'updatedAt',
    ]);

    // The same intent a second time must not publish another change, even though the prompt for
    // the model is now empty.
    const published = deltas.length;
    agentContext.prepareNodeWork({ sessionId, request, prompt: '' });
    expect(deltas).toHaveLength(published);
  });

  it('ends with a text made from the sources', () => {
    const { agentContext, sessionId, plan, draft, node, files } = openAgentContext();
    const fill = { targetNodeId: draft, text: 'Scene one', title: 'Scenes', sourceNodeIds: [plan] };
    expect(agentContext.fillText(sessionId, fill)).toEqual({ nodeId: draft, status: 'filled' });
    // The title becomes the name of the file, and the text gets a line break at its end.
    expect(files()['Scenes.md']).toBe('Scene one\n');

    const { currentContent, ...target } = agentContext.resolveTarget(sessionId, draft);
    expect(target).toMatchObject({ title: 'Scenes', state: 'ready', contentKind: 'text', description: 'Scene one' });
    expect(currentContent).toMatchObject({ revisionId: node(draft).file!.currentRevisionId, revisionNumber: 1 });
    // A source is checked like a reference, with a token made from its place in the list. The
    // draft has no edge to itself, so the first one, `[^1]`, is refused.
    expect(() => agentContext.fillText(sessionId, { ...fill, sourceNodeIds: [draft] })).toThrow(
      'Reference [^1] is not an incoming edge of the target Node',
    );
  });
});

describe('the assets of a card', () => {
  // Without a version the item has no `assetRef` and a blank name, which is how the fallback
  // `Untitled asset` comes about.
  const item = (versionId?: string, more: Partial<ArtifactItem> = {}): ArtifactItem => ({
    id: `${versionId}`,
    name: versionId ?? ' ',
    kind: 'image',
    ...(versionId && { assetRef: { assetId: 'asset', versionId, shape: 'file' } }),
    ...more,
  });
  const reference = (nodeId: string) => [{ token: '[^1]', nodeId }];

  it('are the file behind it, or nothing', () => {
    const { agentContext, sessionId, importFile, pathOf, node, resolveAccess } = openAgentContext();
    const nodeId = importFile('sky.png', 'picture');
    const assetVersionId = node(nodeId).data.items![0]!.assetRef!.versionId;
    const projectFile = {
      cwdId: expect.any(String),
      projectRelativePath: expect.stringMatching(/^Vevavies\/.*\/sky\.png$/),
    };
    expect(agentContext.resolveReferences(sessionId, reference(nodeId))[0]!.assets).toEqual([
      { name: 'sky.png', kind: 'image', availability: 'project_file', assetVersionId, projectFile },
    ]);

    // With the file gone the single item turns unavailable, though its version is still known. The
    // library is never asked, because a copy from elsewhere must not pass for the file of the
    // card.
    rmSync(pathOf('sky.png'));
    expect(agentContext.resolveReferences(sessionId, reference(nodeId))[0]!.assets).toEqual([
      { name: 'sky.png', kind: 'image', availability: 'unavailable', assetVersionId },
    ]);
    expect(resolveAccess).not.toHaveBeenCalled();
  });

  it('are looked up one by one where it has several', () => {
    const { agentContext, sessionId, addCard, resolveAccess } = openAgentContext();
    const projectFile = { cwdId: 'folder', projectRelativePath: 'assets/a.png' };
    // Five special items and 68 plain ones make 73. The first 50 are told and 23 are counted as
    // omitted.
    const nodeId = addCard([
      item('sky', { width: 1024.5, height: 768 }),
      item('sky', { name: 'x'.repeat(200) }),
      item('offline'),
      item('kept', { projectFile }),
      item(),
      ...Array.from({ length: 68 }, () => item('sky')),
    ]);
    const [context] = agentContext.resolveReferences(sessionId, reference(nodeId));
    expect(context).toMatchObject({ title: 'Untitled Node', itemCount: 73, omittedAssetCount: 23 });
    expect(context!.assets).toHaveLength(50);
    const sky = { kind: 'image', availability: 'asset', assetVersionId: 'sky', absolutePath: '/assets/sky' };
    // The width of 1024.5 is left out because it is not whole, while the height stays. The long
    // name is cut to 160 characters, and `kept` needs no lookup because it brings its own project
    // file.
    expect(context!.assets.slice(0, 5)).toStrictEqual([
      { name: 'sky', ...sky, height: 768 },
      { name: 'x'.repeat(160), ...sky },
      { name: 'offline', kind: 'image', availability: 'unavailable', assetVersionId: 'offline' },
      { name: 'kept', kind: 'image', availability: 'project_file', assetVersionId: 'kept', projectFile },
      { name: 'Untitled asset', kind: 'image', availability: 'unavailable' },
    ]);
    // Of the first 50 items 47 share the version `sky`, which is looked up once. The failure of
    // `offline` is remembered in the same way, so two calls are enough.
    expect(resolveAccess).toHaveBeenCalledTimes(2);
  });

  it('are not given for a card in the trash', () => {
    const { agentContext, services, sessionId, plan } = openAgentContext();
    services.vevaviNodeTrash.remove(sessionId, [plan]);
    // A card in the trash still exists, so its message differs from that for an id the canvas has
    // never had.
    expect(() => agentContext.resolveReferences(sessionId, reference(plan))).toThrow(
      'Source Node for reference [^1] is unavailable',
    );
    expect(() => agentContext.resolveReferences(sessionId, reference('gone'))).toThrow('Vevavi nodes do not exist');
  });
});

it('tells of a group with what it frames, each card once', () => {
  const { agentContext, services, sessionId, vevaviId, plan, addCard } = openAgentContext();
  const others = Array.from({ length: 42 }, () => addCard([]));
  const { groupId } = services.vevaviGrouping.createGroup(vevaviId, { title: 'Film', nodeIds: [plan, ...others] });
  const references = [groupId, plan].map((nodeId, index) => ({ token: `[^${index + 1}]`, nodeId }));
  const told = agentContext.resolveReferences(sessionId, references);
  // The group has 43 members, of which the plan is told under its own reference. The group, 38 of
  // the other 42 members and the plan make 40 entries, which leaves 4 omitted.
  expect(told).toHaveLength(40);
  expect(told[0]).toMatchObject({ token: '[^1]', nodeId: groupId, kind: 'group', omittedMemberCount: 4 });
  expect(told[1]).toMatchObject({ token: '[^1]', groupId, kind: 'collection', assets: [] });
  expect(told.at(-1)).toMatchObject({ token: '[^2]', nodeId: plan, description: 'Three scenes' });
});

it('shows the canvas of a conversation, groups included', () => {
  const { agentContext, services, sessionId, vevaviId, plan, draft } = openAgentContext();
  services.vevaviGrouping.createGroup(sessionId, { title: 'Film', nodeIds: [plan, draft] });
  // Asking for one card narrows only the list of nodes: the group still names both members, and
  // the edge to the draft is kept.
  const inspection = agentContext.inspect(sessionId, { nodeIds: [plan] });
  expect(inspection.nodes.map(({ id, prompt }) => [id, prompt])).toEqual([[plan, 'Three scenes']]);
  expect(inspection.groups).toMatchObject([{ title: 'Film', memberNodeIds: [plan, draft] }]);
  expect(inspection.edges).toMatchObject([{ source: plan, target: draft }]);
  // Creating a group accepts the id of the canvas or of the conversation, but an inspection takes
  // that of the conversation alone.
  expect(() => agentContext.inspect(vevaviId)).toThrow('Session does not exist');
  expect(() => agentContext.inspect(sessionId, { nodeIds: ['gone'] })).toThrow('Vevavi nodes do not exist');
});

it('shows the agent what the user has written on a card, beyond its first lines', () => {
  const { agentContext, sessionId, draft, plan } = openAgentContext();
  // This makes 1,095 characters: more than the 600 that a short description may have, and well
  // within the 4,000 kept of a prompt. The last sentence would be missing if the text were cut
  // like a description.
  const text = `${'One scene after the other. '.repeat(40)}The boat sinks.`;
  agentContext.fillText(sessionId, { targetNodeId: draft, text, sourceNodeIds: [plan] });
  const [card] = agentContext.inspect(sessionId, { nodeIds: [draft] }).nodes;
  expect(card).toMatchObject({ prompt: text, currentRevision: { origin: 'user' } });
});
