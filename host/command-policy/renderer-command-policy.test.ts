/*
 * Tests the check that commands from pages pass before they reach the runtime. One helper turns
 * each check into a refusal message or undefined, and the tests compare that result for permitted
 * types, for sessions and for the limits of fields. The limits stand in a table: each row starts
 * from a command that passes and lays small changes over it. A last test covers the viewport,
 * which has its own function.
 */
import { describe, expect, test } from 'vitest';
import {
  parseRendererCommand,
  parseRendererVevaviViewportPersistence,
  rendererCommandTypes,
  type ShownSessions,
} from './renderer-command-policy.js';

/**
 * The session that counts as active unless a test says otherwise. `S` is spread into commands to
 * name it.
 */
const active = 'session-1';
const S = { sessionId: active };
/**
 * The ids differ from one another, as some commands refuse duplicates. Where only the count
 * matters, the result is mapped to something else.
 */
const many = (count: number) => Array.from({ length: count }, (_, index) => `id-${index}`);
/**
 * For lengths just at or just over a limit.
 */
const long = (length: number) => 'x'.repeat(length);

/**
 * Builds the state of the host. The active session always counts as shown, and `left` adds
 * sessions that are shown but no longer active. Without arguments there is no session at all.
 */
const showing = (activeAssetGrantSessionId?: string, ...left: string[]): ShownSessions => ({
  activeAssetGrantSessionId,
  shownSessionIds: new Set([...left, ...(activeAssetGrantSessionId ? [activeAssetGrantSessionId] : [])]),
});

/** The message of the refusal; nothing when the command passes. */
function refusal(command: unknown, sessions = showing(active)): string | undefined {
  try {
    // `toBe` asks for the same object, so a check that returns a changed copy fails.
    expect(parseRendererCommand(command, sessions)).toBe(command);
    return undefined;
  } catch (error) {
    // Only a plain `Error` counts as a refusal. A failed expectation or a `TypeError` has another
    // name and is thrown on, so that a bug is not taken for a refusal.
    if ((error as Error).name !== 'Error') throw error;
    return (error as Error).message;
  }
}

describe('commands that pages may send', () => {
  test('are 73, and no others pass', () => {
    // Adding or dropping a permitted type has to change this number too.
    expect(rendererCommandTypes.size).toBe(73);
    const refused = 'Renderer is not authorized to invoke Runtime Command: ';
    // These are refused even though they name the active session. The host itself sends some of
    // them, such as the fragment commands behind copying and pasting.
    const hostOnly = ['project.create', 'project.delete', 'asset.addMany', 'model.catalog.refresh'];
    hostOnly.push('vevavi.fragment.copy', 'vevavi.fragment.paste', 'vevavi.transfer.import', 'vevavi.viewport.persist');
    for (const type of hostOnly) expect(refusal({ type, ...S })).toBe(refused + type);
    // Plain objects inherit both names, so a careless lookup in a table of rules would find
    // something for them.
    for (const type of ['constructor', '__proto__']) expect(refusal({ type })).toBe(refused + type);
    // Types of the wrong form are not repeated in the message. The array matters because as a
    // string it would read "bootstrap", which is permitted.
    for (const type of ['a b', long(81), '', 7, null, ['bootstrap']]) {
      expect(refusal({ type })).toBe(`${refused}<invalid-type>`);
    }
    // Here there is no `type` to speak of, so the message is a general one; `{ type: null }` above
    // gets the other.
    for (const command of [null, 'bootstrap', [], {}])
      expect(refusal(command)).toBe('Invalid Renderer Runtime Command');
  });

  test('reach the runtime as they were sent', () => {
    const draftGeneration = { kind: 'image', model: 'any' };
    // The empty title passes because `draft` is true. In the table below, a blank title without it
    // is refused.
    const command = { type: 'vevavi.node.create', ...S, kind: 'instruction', title: '', draft: true, draftGeneration };
    expect(parseRendererCommand(command, showing(active))).toEqual({ ...command });
  });

  test('act on no session that the page was not shown', () => {
    // For each type, the message expected on refusal and the fields that it needs besides the
    // session. The fields are valid, so only the session can be the reason for a refusal.
    const fits = {
      'vevavi.undo': ['Vevavi Session is not active', {}],
      'vevavi.node.splitItems': ['Vevavi Session is not active', { nodeId: 'n' }],
      'skill.package.check': ['Skill Package update Session is not the active Session', {}],
      'session.model.set': ['Invalid Agent model parameters', { model: 'm' }],
      'music.track.use': ['Invalid music asset parameters', { trackId: 't', targetNodeId: 'n' }],
      'shell.run': ['Invalid Shell command parameters', { command: 'ls' }],
      'agent.run': ['Invalid Agent request parameters', { prompt: 'Hi' }],
      'material.library.project': ['Invalid Material Library projection parameters', { versionId: 'v' }],
    } as const;
    // Each type is tried three times: with the active session, with one never shown, and with no
    // session on either side.
    for (const [type, [message, fields]] of Object.entries(fits)) {
      expect(refusal({ type, ...fields, sessionId: active }), type).toBeUndefined();
      expect(refusal({ type, ...fields, sessionId: 'other' }), type).toBe(message);
      expect(refusal({ type, ...fields }, showing()), type).toBe(message);
    }
    // With no session at all, a command without one must not count as naming it.
    expect(() => parseRendererCommand({ type: 'vevavi.undo' }, showing())).toThrow('Vevavi Session is not active');
    // Renaming names no session, and the session to be activated is by its nature not active yet,
    // so neither is held to the active one.
    expect(refusal({ type: 'vevavi.rename', vevaviId: 'v', title: 'New' })).toBeUndefined();
    expect(refusal({ type: 'session.setActive', sessionId: 'other' })).toBeUndefined();
  });

  test('belong to the canvas on which they were made, though another one is open by now', () => {
    // "next" is active now, while `session-1` is still among those shown.
    const sessions = showing('next', active);
    for (const command of [
      { type: 'vevavi.undo' },
      { type: 'vevavi.nodes.move', positions: [{ nodeId: 'n', x: 0, y: 0 }] },
      { type: 'material.library.projectMany', versionIds: ['v'] },
      { type: 'music.track.use', trackId: 't', targetNodeId: 'n' },
    ]) {
      // The library and music rules are marked `activeSession` just as `agent.run` is, yet they
      // accept a session that is only shown.
      expect(refusal({ ...command, ...S }, sessions), command.type).toBeUndefined();
    }
    // This would take the user back there.
    expect(refusal({ type: 'agent.run', ...S, prompt: 'Hi' }, sessions)).toBe('Invalid Agent request parameters');
  });
});

/** One command of each type that passes, then changes that do, and changes that are refused. */
type Case = [type: string, valid: object, message: string, passing: object[], refused: object[]];

/**
 * The smallest crop, one pixel at the corner.
 */
const piece = { left: 0, top: 0, width: 1, height: 1 };
/**
 * `width` is the change that makes this a transformation at all. Cases that set it to undefined
 * test whether another field can take its place.
 */
const transform = {
  ...S,
  sourceNodeId: 'n',
  versionId: 'v',
  width: 10,
  fit: 'cover',
  format: 'png',
  quality: 80,
  withoutEnlargement: false,
};
/**
 * `batch` is a string here because parameter values are compared strictly; the number 2 is among
 * the refused changes.
 */
const direct = { ...S, modelId: 'qwen-image-edit', prompt: 'Red', parameters: { batch: '2' }, sourceNodeIds: ['n'] };
/**
 * With the automatic mask no mask ids may be given, so adding just one is refused. The mixed case
 * of the color shows that either case passes.
 */
const removal = {
  ...S,
  targetNodeId: 'a',
  sourceNodeId: 'b',
  sourceVersionId: 'c',
  maskType: 'autoSubjectSegment',
  background: { type: 'hex', value: '#aBc012' },
  batch: 1,
};
/**
 * Sits on the limits already: the least width, the greatest height and the greatest batch.
 */
const expansion = {
  ...S,
  targetNodeId: 'a',
  sourceNodeId: 'b',
  sourceVersionId: 'c',
  width: 1,
  height: 4_096,
  batch: 16,
};
/**
 * The least that passes as `nodeWork`; `references` may be empty but not left out.
 */
const work = { targetNodeId: 'n', action: 'fill', references: [] };
/**
 * Replaces the whole `nodeWork` with one that cites a single card, so only the form of the token
 * decides.
 */
const reference = (token: string) => ({ nodeWork: { ...work, references: [{ token, nodeId: 'n' }] } });
/**
 * "ab" 32 times makes the 64 lower-case hex digits that an approval id needs. The same in capitals
 * is refused.
 */
const approval = { sessionId: 's', runId: 'r', approvalId: 'ab'.repeat(32), expectedRevision: 1, decision: 'deny' };
/**
 * `x` and `y` are unknown, so that values of any type can be tried.
 */
const point = (x: unknown, y: unknown = 0) => ({ placement: { type: 'point', point: { x, y } } });
/**
 * Only the width varies. It serves whole as a placement, while the sight report takes just its
 * `visibleBounds`.
 */
const bounds = (width: number) => ({ type: 'viewport', visibleBounds: { x: 0, y: 0, width, height: 1 } });

/**
 * Changes are spread over the valid command, so undefined takes a field away while null stays as a
 * value; both can be refused. Types with two steps have a row for each message: a `vevaviId` of
 * 150 characters passes the first step of `session.create` and fails the second. Many changes sit
 * right at a limit. A crop from top 65,535 with height 1 ends at 65,536 and passes, while one from
 * left 1 with width 65,536 ends one further and does not.
 */
const cases: Case[] = [
  ['app.locale.set', { locale: 'zh-CN' }, 'Invalid app locale', [], [{ locale: 'fr-FR' }]],
  [
    'skill.create',
    { ...S, name: ' my-skill2 ', description: 'd', instructions: 'i' },
    'Invalid custom Skill parameters',
    [{ name: 'a' }, { name: long(64) }],
    [
      { name: 'My' },
      { name: 'a-' },
      { name: long(65) },
      { name: '' },
      { description: ' ' },
      { instructions: long(20_001) },
    ],
  ],
  [
    'session.create',
    { vevaviId: long(128) },
    'Invalid Agent Session creation parameters',
    [{ title: long(80) }, { model: 'm' }],
    [{ vevaviId: long(201) }, { title: ' ' }, { title: long(81) }, { title: null }, { model: '' }],
  ],
  ['session.create', { vevaviId: 'v' }, 'Invalid Session creation parameters', [], [{ vevaviId: long(150) }]],
  [
    'session.approvalMode.set',
    { sessionId: 's', mode: 'smart' },
    'Invalid Agent execution mode parameters',
    [{ mode: 'allow_all' }],
    [{ mode: 'deny' }, { sessionId: '' }],
  ],
  [
    'approval.respond',
    approval,
    'Invalid approval response parameters',
    [{ decision: 'allow_session' }],
    [{ approvalId: 'AB'.repeat(32) }, { expectedRevision: 0 }, { expectedRevision: 1.5 }, { decision: 'maybe' }],
  ],
  [
    'project.rename',
    { projectId: 'p', name: 'n' },
    'Invalid Project rename parameters',
    [],
    [{ name: ' ' }, { projectId: ' ' }],
  ],
  ['vevavi.create', { projectId: 'p' }, 'Invalid Vevavi creation parameters', [{ title: ' ' }], [{ title: long(121) }]],
  ['vevavi.rename', { vevaviId: 'v', title: 't' }, 'Invalid Vevavi rename parameters', [], [{ title: ' ' }]],
  ['vevavi.setPinned', { vevaviId: 'v', pinned: true }, 'Invalid Vevavi parameters', [], [{ vevaviId: long(129) }]],
  ['vevavi.setPinned', { vevaviId: 'v', pinned: true }, 'Invalid Vevavi pin parameters', [], [{ pinned: 1 }]],
  [
    'image.transform.run',
    transform,
    'Invalid image transformation parameters',
    [
      { width: undefined, rotate: 90 },
      { width: undefined, crop: { left: 0, top: 65_535, width: 65_536, height: 1 } },
      { width: 16_384, kernel: 'cubic' },
      { width: undefined, pieces: many(16).map(() => piece) },
    ],
    [
      { sessionId: 'never shown' },
      { sessionId: undefined },
      { width: undefined, rotate: 0, flipVertical: false },
      { width: 16_385 },
      { quality: undefined },
      { crop: { left: 1, top: 0, width: 65_536, height: 1 } },
      { crop: { left: 0, top: 0, width: 1, height: 1, more: 1 } },
      { crop: null },
      { crop: piece, pieces: [piece] },
      { pieces: many(17).map(() => piece) },
      { pieces: [] },
    ],
  ],
  [
    'vevavi.node.create',
    { ...S, kind: 'instruction', title: 't' },
    'Invalid Vevavi node editing parameters',
    [
      { title: '', draft: true },
      { sourceNodeIds: many(40), description: '' },
      { generation: { kind: 'image', aspectRatio: '21:9', branchCount: 4, imageSize: '4K' } },
      { draftApiTool: { kind: 'expand-image', sourceVersionId: 'v' } },
    ],
    [
      { title: ' ' },
      { title: long(121), draft: true },
      { kind: 'source' },
      { sourceNodeIds: many(41) },
      { generation: { kind: 'image', aspectRatio: '21:9', branchCount: 5 } },
      { draftApiTool: { kind: 'expand-image', sourceVersionId: 'v', path: '/etc' } },
    ],
  ],
  [
    'vevavi.node.update',
    { ...S, nodeId: 'n', title: '' },
    'Invalid Vevavi node position',
    [{ position: { x: 1e9, y: 0 } }],
    [{ position: { x: 1 } }, { position: { x: Number.POSITIVE_INFINITY, y: 0 } }, { position: null }],
  ],
  [
    'vevavi.node.fillText',
    { ...S, nodeId: 'n', text: 't', sourceNodeIds: [] },
    'Invalid text node content',
    [],
    [{ sourceNodeIds: undefined }, { text: '\n' }],
  ],
  ['vevavi.node.remove', { ...S, nodeIds: many(100) }, 'Invalid Vevavi node removal parameters', [], [{ nodeIds: [] }]],
  [
    'vevavi.node.resize',
    { ...S, nodeId: 'n', width: 64, height: 1_200 },
    'Invalid Vevavi node dimensions',
    [{ width: 1_600 }, { height: 44 }],
    [{ width: 63.9 }, { height: 43 }, { height: 1_201 }, { width: Number.NaN }],
  ],
  [
    'vevavi.group.resize',
    { ...S, nodeId: 'n', width: 10_000, height: 160 },
    'Invalid Vevavi node dimensions',
    [],
    [{ width: 299 }],
  ],
  [
    'vevavi.nodes.move',
    { ...S, positions: [{ nodeId: 'n', x: -100_000, y: 0 }] },
    'Invalid Vevavi node batch-move parameters',
    [{ expectedRevision: 0 }],
    [{ positions: [{ nodeId: 'n', x: 100_001, y: 0 }] }, { positions: [] }, { expectedRevision: -1 }],
  ],
  ['vevavi.moveNode', S, 'Invalid Vevavi node move revision', [{ expectedRevision: 3 }], [{ expectedRevision: '3' }]],
  [
    'vevavi.edge.connect',
    { ...S, relations: [{ source: 'a', target: 'b' }] },
    'Invalid Vevavi edge parameters',
    [],
    [{ relations: [{ source: 'a' }] }, { relations: [null] }],
  ],
  [
    'vevavi.nodeGeometry.report',
    { ...S, measurements: [] },
    'Invalid Vevavi node geometry report',
    [{ measurements: [{ nodeId: 'n', geometryKey: 'k', width: 24, height: 8_192 }] }],
    [{ measurements: [{ nodeId: 'n', geometryKey: 'k', width: 23, height: 24 }] }],
  ],
  [
    'vevavi.sight.report',
    { ...S, visibleBounds: bounds(1).visibleBounds, zoom: 0.05 },
    'Invalid Vevavi sight report',
    [{ zoom: 3 }, { hand: bounds(1).visibleBounds }, { stage: { bounds: bounds(1).visibleBounds, bars: [] } }],
    [{ zoom: 0 }, { visibleBounds: bounds(0).visibleBounds }, { hand: bounds(0).visibleBounds }],
  ],
  [
    'vevavi.clipboard.copy',
    { ...S, nodeIds: ['n'] },
    'Invalid Vevavi node copy parameters',
    [],
    [{ clipboardId: 'c' }],
  ],
  [
    'vevavi.clipboard.paste',
    { ...S, ...point(10_000_000) },
    'Invalid Vevavi node paste parameters',
    [{ placement: bounds(0.5) }],
    [point(10_000_001), { placement: bounds(0) }, { placement: { ...bounds(1), type: 'page' } }, { clipboardId: null }],
  ],
  [
    'vevavi.directGenerateImage',
    direct,
    'Invalid direct image generation parameters',
    [{ parameters: {} }, { referenceNodeIds: [] }],
    [
      { modelId: 'unknown' },
      { prompt: ' ' },
      { prompt: long(7_501) },
      { parameters: undefined },
      { parameters: { batch: 2 } },
      { parameters: { batch: '99' } },
      { parameters: { output: '/etc/passwd' } },
      { sourceNodeIds: many(6) },
    ],
  ],
  [
    'vevavi.directRemoveBackground',
    removal,
    'Invalid background removal parameters',
    [
      { background: { type: 'preset', id: 1 } },
      { maskType: 'custom', customMaskNodeId: 'n', customMaskVersionId: 'v' },
    ],
    [
      { customMaskNodeId: 'n' },
      { maskType: 'custom', customMaskNodeId: 'n' },
      { background: { type: 'hex', value: '#fff' } },
      { background: { type: 'preset', id: 1, value: '#ffffff' } },
      { batch: 17 },
    ],
  ],
  [
    'vevavi.directExpandImage',
    expansion,
    'Invalid image expansion parameters',
    [{ fillLeft: 0, fillTop: 4_095 }],
    [{ fillLeft: 0 }, { width: 4_097 }],
  ],
  [
    'shell.run',
    { ...S, command: 'ls' },
    'Invalid Shell command parameters',
    [{ cwdId: '', timeoutMs: 120_000, access: 'write' }],
    [{ timeoutMs: 999 }, { access: 'all' }, { command: long(12_001) }],
  ],
  ['shell.cancel', { ...S, runId: '' }, 'Invalid Shell cancellation parameters', [], [{ runId: undefined }]],
  [
    'agent.run',
    { ...S, prompt: 'Hi' },
    'Invalid Agent request parameters',
    [reference('[^12]'), reference('[引用1]'), { thinkingLevel: 'max', selectedNodeIds: [] }],
    [
      reference('[^]'),
      reference('[^1a]'),
      reference('[^1] '),
      { thinkingLevel: 'most' },
      { selectedNodeIds: many(41) },
    ],
  ],
  [
    'agent.command',
    { ...S, command: '/do', nodeWork: { ...work, generation: { kind: 'video', durationSeconds: 120 } } },
    'Invalid Agent Session command parameters',
    [],
    [
      { model: ' ' },
      { nodeWork: { ...work, generation: { kind: 'audio' } } },
      { nodeWork: { ...work, references: undefined } },
    ],
  ],
  ['agent.input', { ...S, runId: 'r', content: 'c' }, 'Invalid Agent follow-up input parameters', [], [{ runId: '' }]],
  [
    'material.library.projectMany',
    { ...S, versionIds: many(40) },
    'Invalid Material Library projection parameters',
    [{ position: { x: 1, y: 2 } }],
    [{ versionIds: ['a', 'a'] }, { versionIds: many(41) }, { position: { x: 1, y: 2, z: 3 } }],
  ],
  [
    'material.library.collection.members.add',
    { ...S, collectionId: 'c', assetIds: many(1_000) },
    'Invalid asset collection membership parameters',
    [],
    [{ assetIds: many(1_001) }, { assetIds: [] }],
  ],
  [
    'material.library.favorite.set',
    { ...S, scopeId: 's', assetId: 'a', favorite: false },
    'Invalid Material Library favorite parameters',
    [],
    [{ favorite: undefined }],
  ],
];

// Each row becomes a test of its own, named after the command type.
test.each(cases)('%s keeps to its limits', (type, valid, message, passing, refused) => {
  // The empty change tries the valid command itself. Without that, a mistake in it could make the
  // refused changes below fail for the wrong reason.
  for (const change of [{}, ...passing])
    expect(refusal({ type, ...valid, ...change }), JSON.stringify(change)).toBeUndefined();
  // The exact message is compared, so a refusal by another step does not count. In the label,
  // `JSON.stringify` leaves out undefined fields and prints infinity and NaN as null.
  for (const change of refused) expect(refusal({ type, ...valid, ...change }), JSON.stringify(change)).toBe(message);
});

test('a viewport is stored for a shown session only, and without anything else', () => {
  // Both `y` and `zoom` are valid here, and `zoom` is at its upper limit: 3.01 is refused below.
  const viewport = { x: 1, y: -10_000_000, zoom: 3 };
  // Takes unknown values, as they would come from a page, always with `session-1` as the only
  // session shown.
  const persist = (sessionId: unknown, value: unknown) =>
    parseRendererVevaviViewportPersistence(sessionId, value, showing(active));
  // Unlike commands, which come back as the same object, the viewport is rebuilt and the extra
  // field is gone.
  expect(persist(active, { ...viewport, more: 1 })).toEqual({ sessionId: active, viewport });
  // An empty id is reported as invalid, and a well-formed one that is not shown as not active.
  expect(() => persist('', viewport)).toThrow('Invalid Vevavi Session');
  expect(() => persist('other', viewport)).toThrow('Vevavi Session is not active');
  expect(() => persist(active, { ...viewport, zoom: 3.01 })).toThrow('Vevavi viewport is invalid');
});
