/*
 * Tests the tool catalog, the package registry with its policy, and the effect broker through
 * their public methods. Small helpers supply valid defaults, so a case states only what it
 * changes. Catalogs, registries and brokers are built inside the cases, which keeps one case's
 * registrations out of the next. Many expectations match error messages, so rewording a message in
 * the tested code breaks them.
 */
import { describe, expect, it } from 'vitest';
import type { BoundToolDescriptor } from './bound-tool.js';
import { type HostCapabilityPackage, HostCapabilityPackageRegistry } from './capability-package.js';
import { ToolCatalog, ToolCatalogConflictError } from './catalog.js';
import { ToolEffectBroker } from './effect-broker.js';
import { LocalToolPolicy } from './local-tool-policy.js';
import type { ToolAdapter, ToolDefinition } from './tool-adapter.js';
import type { ToolEffectExecution, ToolEffectHandler } from './tool-effects.js';
import { testAdapter, testDefinition } from './tool-runtime-fixture.js';

const look = 'test.look';
/**
 * The members are spread last, so a case can replace any default, even the id.
 */
const adapter = (id: string, members: Partial<ToolAdapter> = {}) => testAdapter(look, { id, ...members });
const context = { capability: look, sessionId: 'session', input: null };
const unavailable = (reason?: string) => ({ availability: () => ({ available: false, reason }) });

describe('the catalog', () => {
  it('offers the newest version of each tool to the model', () => {
    // Version 2 goes in before version 1, which shows that the newest is found by number and not
    // by the order of registration.
    const catalog = new ToolCatalog()
      .registerDefinition(testDefinition(look, 2))
      .registerDefinition(testDefinition(look, 1))
      .registerDefinition(testDefinition('test.b'));
    expect(catalog.getDefinition(look).spec.specVersion).toBe(2);
    expect(catalog.getDefinition(look, 1).spec.specVersion).toBe(1);
    // Three definitions give two entries, one per capability. They are sorted by name, so test.b
    // comes first although it was registered last.
    expect(catalog.listModelSpecs().map(({ capability, specVersion }) => [capability, specVersion])).toEqual([
      ['test.b', 1],
      [look, 2],
    ]);
    // A named version that is missing is an error, with no fallback to the current version 2.
    expect(() => catalog.getDefinition(look, 3)).toThrow('Tool capability is not registered: test.look v3');
    // The third argument sets the model name. A new capability may not take test_look, which
    // test.look already holds.
    expect(() => catalog.registerDefinition(testDefinition('test.c', 1, 'test_look'))).toThrow(
      new ToolCatalogConflictError('Model Tool name test_look is already used by test.look'),
    );
    expect(() => catalog.registerDefinition(testDefinition(look, 2))).toThrow('already registered: test.look@2');
  });

  it('takes the available adapter of the highest priority, then the first by name', () => {
    // Builds a fresh catalog for each call and registers the adapters in the order given.
    const resolve = (...adapters: ToolAdapter[]) => {
      const catalog = new ToolCatalog().registerDefinition(testDefinition(look));
      for (const given of adapters) catalog.registerAdapter(given);
      return catalog.resolveAdapter(look, context).id;
    };
    // Registered as b, then a: the name decides, not the order.
    expect(resolve(adapter('b'), adapter('a'))).toBe('a');
    // An adapter without a priority counts as 0, so 5 wins over the earlier name.
    expect(resolve(adapter('a'), adapter('b', { priority: 5 }))).toBe('b');
    // A higher priority does not help an adapter that is unavailable.
    expect(resolve(adapter('a'), adapter('b', { priority: 5, ...unavailable() }))).toBe('a');
    // Only a gives a reason, so the message leaves b out.
    expect(() => resolve(adapter('a', unavailable('no folder')), adapter('b', unavailable()))).toThrow(
      'Tool test.look has no available Adapter: a@1: no folder',
    );
    // The definition has version 1 and the adapter offers only version 2, so no candidate remains
    // to be asked.
    expect(() => resolve(adapter('a', { offers: [{ capability: look, specVersions: [2] }] }))).toThrow(
      'Tool test.look has no registered Adapter',
    );
  });

  it('finds the adapter of a stored call only while it is the same', () => {
    const catalog = new ToolCatalog().registerDefinition(testDefinition(look));
    // The refusal comes before anything is stored, so the same id and version can be registered
    // just below.
    expect(() => catalog.registerAdapter(adapter('a', { digest: 'short' }))).toThrow('digest must be SHA-256');
    const given = adapter('a');
    catalog.registerAdapter(given);
    // Stands for the route kept with a call. It takes the digest before the adapter object is
    // changed on the next line.
    const route = { id: 'a', version: '1', digest: given.digest, capability: look, specVersion: 1 };
    given.digest = 'f'.repeat(64); // too late
    expect(catalog.requireAdapter(route).id).toBe('a');
    // The changed digest is well formed, but the catalog compares with the one it copied at
    // registration.
    expect(() => catalog.requireAdapter({ ...route, digest: given.digest })).toThrow('Tool Adapter a@1 digest changed');
    expect(() => catalog.requireAdapter({ ...route, version: '2' })).toThrow('Tool Adapter is unavailable: a@2');
  });
});

describe('a package', () => {
  // The cast allows a partial descriptor: these three fields are the ones that registration
  // compares. The version is fixed at 1, like that of the definitions used here.
  const binding = ({ spec }: ToolDefinition) =>
    ({ capability: spec.capability, specVersion: 1, modelToolName: spec.model.name }) as BoundToolDescriptor;
  // Valid as it stands. The adapter id contains the package id, so two packages do not collide by
  // adapter route. The bindings follow the default definition, so a case that replaces the
  // definitions must also replace the bindings if it is to pass the package's own checks.
  function testPackage(id: string, members: Partial<HostCapabilityPackage> = {}): HostCapabilityPackage {
    const adapters = [adapter(`adapter.${id}`)];
    const policy = new LocalToolPolicy(adapters);
    const definitions = [testDefinition(look)];
    return {
      id,
      version: '1',
      definitions,
      adapters,
      effectHandlers: [],
      bindings: definitions.map(binding),
      policy,
      ...members,
    };
  }
  // Another capability under the model name of test.look, so that it can clash with package a by
  // that name alone.
  const note = testDefinition('test.note', 1, 'test_look');

  // The first five packages fail the checks on a package alone. The last three pass those and
  // clash with package a, which is already registered.
  it.each<[string, HostCapabilityPackage]>([
    ['Host Capability Package id/version is invalid', testPackage('A')],
    ['Host Capability Package b has no definition', testPackage('b', { definitions: [] })],
    ['Package b definition/binding is incomplete: test.look@1', testPackage('b', { bindings: [] })],
    [
      'Package b definition has no adapter: test.note@1',
      testPackage('b', { definitions: [testDefinition(look), testDefinition('test.note')] }),
    ],
    [
      'Package b adapter offer has no definition in the same package: test.look@1',
      testPackage('b', { definitions: [note] }),
    ],
    ['Duplicate Host Capability Package identity', testPackage('a')],
    ['Duplicate Host Capability capability/version', testPackage('b')],
    [
      'Duplicate Host Capability model Tool name',
      testPackage('b', { definitions: [note], bindings: [binding(note)], adapters: [testAdapter('test.note')] }),
    ],
  ])('is taken whole or not at all: %s', (message, refused) => {
    const registry = new HostCapabilityPackageRegistry().register(testPackage('a'));
    expect(() => registry.register(refused)).toThrow(new ToolCatalogConflictError(message));
    // The second half of the promise: after the refusal, package a is still there and nothing of
    // the refused one is.
    expect(registry.listPackages()).toHaveLength(1);
    expect(registry.createCatalog().listCapabilities()).toEqual([look]);
  });

  it('judges its own tools, by adapter and digest', () => {
    const registered = testPackage('a');
    const policy = new HostCapabilityPackageRegistry().register(registered).createPolicy();
    const judge = (spec: ToolDefinition['spec'], digest: string) =>
      policy.evaluate({
        spec,
        adapter: { id: 'adapter.a', version: '1', digest },
        manifest: registered.adapters[0]!.plan({ ...context, specVersion: 1 }),
      });
    const { digest } = registered.adapters[0]!;
    expect(judge(testDefinition(look).spec, digest).decision).toBe('allow');
    expect(judge(testDefinition(look).spec, 'other').decision).toBe('deny');
    // This tool shares only its model name with the registered one. The policy is looked up by
    // capability and version, so the registry's own denial answers and not the package's policy.
    expect(judge(note.spec, digest)).toEqual({
      decision: 'deny',
      policyVersion: 'ambrel.host-capability-package.v1',
      reason: 'Capability Package policy is not registered: test.note@1',
    });
  });
});

describe('the effect broker', () => {
  const execution = {
    effect: { ordinal: 1, type: 'vevavi.mutate', sessionIds: [] },
    receiptId: 'receipt',
    signal: new AbortController().signal,
  } as unknown as ToolEffectExecution;
  // Without an argument the handler has no supports member at all, which the broker treats
  // differently from one that returns false.
  const handler = (supports?: boolean): ToolEffectHandler => ({
    type: 'vevavi.mutate',
    ...(supports !== undefined && { supports: () => supports }),
    execute: ({ effectId }) => ({ value: [effectId, supports ?? 'sole'] }),
  });

  it('finds the one handler for an effect, and names the effect alike each time', async () => {
    // Keeps the second element of the value, which tells which handler ran, and drops the effect
    // id.
    const run = async (...handlers: ToolEffectHandler[]) =>
      ((await new ToolEffectBroker(handlers).execute(execution)).value as unknown[])[1];
    expect(await run(handler())).toBe('sole');
    // A handler that claims the effect wins over one that makes no statement.
    expect(await run(handler(), handler(true))).toBe(true);
    await expect(run(handler(true), handler(true))).rejects.toThrow('route for vevavi.mutate is ambiguous');
    // Next to a handler that declines, the one without supports does not step in as a fallback.
    await expect(run(handler(), handler(false))).rejects.toThrow('does not support vevavi.mutate');
    const broker = new ToolEffectBroker([handler()]);
    // The value contains the effect id, so equal results mean that the id does not depend on the
    // attempt.
    expect(await broker.execute({ ...execution, attempt: 2 })).toEqual(await broker.execute(execution));
  });

  it('begins nothing that was aborted', async () => {
    // The signal is aborted before the broker is called, and its reason must come out as the
    // rejection.
    const aborted = { ...execution, signal: AbortSignal.abort(new Error('Stopped')) };
    await expect(new ToolEffectBroker([handler()]).execute(aborted)).rejects.toThrow('Stopped');
  });
});
