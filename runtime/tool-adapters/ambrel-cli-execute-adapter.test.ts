/*
 * Pins down the rules around a paid command line call, from its input to its result. Input is
 * normalised, planned by the adapter into a manifest, and that manifest is judged by the policy;
 * output is normalised before the model gets it. The last two tests cover the routing helpers,
 * which sort arguments into modes and routes and recognise repeated failures. Most cases change
 * one detail of a valid value, so `call`, `fallback` and `delivered` must stay valid themselves.
 */
import { expect, it } from 'vitest';
import {
  ambrelCliModelRoute,
  ambrelTerminalErrorFingerprint,
  inferAmbrelCliMode,
} from '../ambrel-cli/ambrel-cli-routing.js';
import type { ToolManifest } from '../tool-runtime/tool-effects.js';
import {
  AmbrelCliExecutePolicy,
  ambrelCliExecuteToolDefinition,
  createAmbrelCliExecuteAdapter,
  normalizeAmbrelCliExecuteInput,
  normalizeAmbrelCliExecuteOutput,
} from './ambrel-cli-execute-adapter.js';

const call = { mode: 'execute', args: ['kling', '--model', 'pro'] };
const fallback = {
  fromModel: 'kling',
  toModel: 'veo-ai',
  reason: 'It failed three times',
  preservedCapabilities: [],
  lostCapabilities: ['sound'],
  changedCapabilities: [],
  costDirection: 'higher',
  costSummary: 'Twice as much',
  userConfirmed: true,
};

it('freezes what the user approves', () => {
  const input = normalizeAmbrelCliExecuteInput({ ...call, timeoutMs: '60000', fallback });
  expect(input).toEqual({
    ...call,
    cwdId: 'session',
    assetVersionIds: [],
    sourceNodeIds: [],
    timeoutMs: 60_000,
    fallback,
  });
  // Normalising a second time must change nothing, so input that was stored in its normal form can
  // be read through the same function.
  expect(normalizeAmbrelCliExecuteInput(input)).toEqual(input);
});

// Each row is laid over the valid `call`. Rows with two faults fix which one is reported: an
// undeclared field before the wrong mode, the unchanged model before the missing confirmation. The
// row of 2,000 Chinese characters takes 6,000 bytes in UTF-8, so it covers a total counted in
// bytes.
it.each<[object, string]>([
  [{ mode: 'inspect' }, 'only accepts execute mode'],
  [{ mode: 'inspect', extra: 1 }, 'contains undeclared fields'],
  [{ args: [] }, 'ambrel_cli args are invalid'],
  [{ args: Array(129).fill('a') }, 'ambrel_cli args is invalid'],
  [{ args: ['a'.repeat(2_048), 'b'.repeat(2_048)] }, 'exceed the total length limit'],
  [{ args: ['纸'.repeat(2_000)] }, 'exceed the total length limit'],
  [{ timeoutMs: 999 }, 'ambrel_cli timeoutMs is invalid'],
  [{ title: '' }, 'ambrel_cli title is invalid'],
  [{ cwdId: null }, 'ambrel_cli cwdId is invalid'],
  [{ fallback: { ...fallback, toModel: 'kling', userConfirmed: false } }, 'must switch to a different model'],
  [{ fallback: { ...fallback, userConfirmed: 'yes' } }, 'missing user confirmation'],
])('refuses %j', (changes, message) => {
  expect(() => normalizeAmbrelCliExecuteInput({ ...call, ...changes })).toThrow(message);
});

const delivered = {
  status: 'delivered',
  executionId: 'run',
  nodeId: 'card',
  nodeIds: ['card'],
  artifactCount: 1,
  artifactVersionIds: ['version'],
  projectFiles: [{ cwdId: 'project', projectRelativePath: 'outputs/boat.png' }],
};

it('gives the model what was delivered, and nothing of this machine', () => {
  // `powerConsumption` comes out under the name `powerPointsConsumption`, with the same value.
  const output = normalizeAmbrelCliExecuteOutput({ ...delivered, powerConsumption: 12 });
  expect(output).toEqual({ ...delivered, powerPointsConsumption: 12 });
  const file = (projectRelativePath: string) => ({ projectFiles: [{ cwdId: 'project', projectRelativePath }] });
  // The first three break an agreement between fields: a card outside `nodeIds`, a count that
  // differs from the one version listed, and two unequal power figures. The paths must be relative
  // and stay inside the project. The changes serve as the message, so a failure names its case.
  for (const changes of [
    { nodeId: 'other' },
    { artifactCount: 2 },
    { powerConsumption: 12, powerPointsConsumption: 13 },
    { localFile: 1 },
    file('../x.png'),
    file('/x.png'),
    file('D:\\x.png'),
    file('renders/absolutePath.png'),
  ]) {
    expect(() => normalizeAmbrelCliExecuteOutput({ ...delivered, ...changes }), JSON.stringify(changes)).toThrow();
  }
});

it('admits exactly the plan of a paid call', () => {
  const adapter = createAmbrelCliExecuteAdapter();
  const { spec } = ambrelCliExecuteToolDefinition;
  const input = normalizeAmbrelCliExecuteInput({ ...call, assetVersionIds: ['b', 'a'] });
  const context = { capability: spec.capability, specVersion: 1, sessionId: 'session', vevaviId: 'canvas', input };
  expect(adapter.availability(context)).toEqual({ available: true });
  expect(adapter.availability({ ...context, vevaviId: undefined })).toEqual({ available: false });
  const manifest = adapter.plan(context);
  expect(manifest.resourceKeys).toHaveLength(5);
  // Sorts a copy, because `sort` works in place and would otherwise compare the array with itself.
  expect(manifest.resourceKeys).toEqual([...manifest.resourceKeys].sort());

  const policy = new AmbrelCliExecutePolicy(adapter);
  const decide = (changed: ToolManifest, route = adapter) =>
    policy.evaluate({ spec, adapter: route, manifest: changed }).decision;
  expect(decide(manifest)).toBe('allow');
  // The manifest is unchanged here; an adapter with another digest is enough for a refusal.
  expect(decide(manifest, { ...adapter, digest: 'other' })).toBe('deny');
  // Finds the effect by its `ordinal`, not by its place in the array.
  const change = (ordinal: number, changes: object) => ({
    ...manifest,
    effects: manifest.effects.map((effect) => (effect.ordinal === ordinal ? { ...effect, ...changes } : effect)),
  });
  // Not every difference is refused: effect 0 may come without handles, while the changed limit
  // and sessions below are denied.
  expect(decide(change(0, { handles: [] }) as ToolManifest)).toBe('allow');
  expect(decide(change(5, { upperBound: 10 }) as ToolManifest)).toBe('deny');
  expect(decide(change(8, { sessionIds: ['canvas', 'other'] }) as ToolManifest)).toBe('deny');
  expect(decide({ ...manifest, requiredGates: ['provider.idempotency', 'user.approval', 'artifact.integrity'] })).toBe(
    'deny',
  );
});

// Help counts as inspection only where nothing follows it. The model flag is read in any case and
// its value trimmed, but it must be an argument of its own: `--model=m1` and a flag without a
// value leave the bare route.
it.each([
  [['--help'], 'inspect', '--help'],
  [['z-image', '--help'], 'inspect', 'z-image'],
  [['status', 'x', 'y'], 'inspect', 'status'],
  [['--help', 'x'], 'execute', '--help'],
  [['z-image', '--MODEL', ' m1 '], 'execute', 'z-image:m1'],
  [['z-image', '--model'], 'execute', 'z-image'],
  [['z-image', '--model=m1'], 'execute', 'z-image'],
  [[], 'execute', 'unknown'],
])('takes %j for %s on the route %s', (args, mode, route) => {
  expect([inferAmbrelCliMode(args), ambrelCliModelRoute(args)]).toEqual([mode, route]);
});

it('knows a failure again by its words, not by its numbers', () => {
  const fingerprint = (message: string) => ambrelTerminalErrorFingerprint({ providerStatus: 'failed' }, message);
  const first = fingerprint('Refused: https://a.example/1 execution id: abc at 1234567890');
  expect(fingerprint('refused: https://b.example/2  execution id: xyz at 9876543210')).toBe(first);
  // Ten-digit numbers are left out of the fingerprint, as the match above shows, but this one has
  // nine digits and still counts.
  expect(fingerprint('Refused: https://a.example/1 execution id: abc at 123456789')).not.toBe(first);
});
