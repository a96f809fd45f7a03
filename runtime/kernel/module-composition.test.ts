import { describe, expect, it } from 'vitest';
import { composeRuntimeModules, orderRuntimeModules, type RuntimeModule } from './module-composition.js';
import { runtimeModuleContracts, runtimeModuleManifests } from './module-contracts.js';
import { defineRuntimeModuleManifest } from './module-manifest.js';
import { TaskScope } from './task-scope.js';

const manifest = (id: string, ...dependencies: string[]) => ({ id, version: 1, dependencies });

describe('a module manifest', () => {
  it('is trimmed, with each dependency once', () => {
    expect(defineRuntimeModuleManifest(manifest(' assets ', 'kernel', ' workspace', 'kernel '))).toEqual(
      manifest('assets', 'kernel', 'workspace'),
    );
  });

  it.each([
    [manifest(' '), 'Runtime module id must not be empty'],
    [manifest(' Assets'), 'Runtime module id  Assets must use lowercase kebab-case'],
    [{ ...manifest('assets'), version: 0 }, 'Runtime module assets version must be a positive integer'],
    [manifest('assets', '3d'), 'Runtime module id 3d must use lowercase kebab-case'],
    [manifest('assets', 'assets'), 'Runtime module assets cannot depend on itself'],
  ])('is refused: %o', (wrong, message) => {
    expect(() => defineRuntimeModuleManifest(wrong)).toThrow(message);
  });
});

describe('the order of modules', () => {
  const order = (...manifests: ReturnType<typeof manifest>[]) =>
    orderRuntimeModules(manifests.map((each) => ({ manifest: each })));

  it('puts dependencies first, for our own modules too', () => {
    expect(orderRuntimeModules(runtimeModuleManifests.map((each) => ({ manifest: each })))).toEqual([
      'kernel',
      'workspace',
      'artifact',
      'vevavi',
      'conversation',
      'identity-entitlement',
      'capability-security',
      'durable-task',
      'agent-execution',
      'skill-runtime',
      'app-migration',
      'read-models',
    ]);
  });

  it('has no place for doubles, strangers and cycles', () => {
    expect(() => order(manifest('a'), manifest('a '))).toThrow('Runtime module a is registered more than once');
    expect(() => order(manifest('a', 'b'), manifest('b', 'a'), manifest('c', 'd'))).toThrow(
      'Runtime module c is missing dependency d',
    );
    expect(() => order(manifest('a', 'b'), manifest('b', 'a'))).toThrow(
      'Runtime module has a dependency cycle: a -> b -> a',
    );
  });
});

it('lets modules subscribe only to events that somebody publishes', () => {
  const published = runtimeModuleContracts.flatMap((contract) => contract.integrationEvents);
  const subscribed = runtimeModuleContracts.flatMap((contract) => contract.subscribedIntegrationEvents ?? []);
  expect(published).toEqual(expect.arrayContaining(subscribed));
});

describe('a composition', () => {
  function modulesWithLog(failing: { activate?: string; dispose?: string } = {}) {
    const log: string[] = [];
    const module = (id: string, ...dependencies: string[]): RuntimeModule => ({
      manifest: manifest(id, ...dependencies),
      activate: async () => {
        if (id === failing.activate) throw new Error(`${id} does not start`);
        log.push(`+${id}`);
        return {
          dispose: async () => {
            log.push(`-${id}`);
            if (id === failing.dispose) throw new Error(`${id} does not stop`);
          },
        };
      },
    });
    return { log, modules: [module('c', 'b'), module('b', 'a'), module('a')] };
  }

  it('ends in the reverse order, once, whoever ends it', async () => {
    const { log, modules } = modulesWithLog();
    const scope = new TaskScope({ owner: 'scope' });
    const composition = await composeRuntimeModules(modules, scope);
    expect(composition.orderedModuleIds).toEqual(['a', 'b', 'c']);
    await scope.drain();
    await composition.dispose();
    expect(log).toEqual(['+a', '+b', '+c', '-c', '-b', '-a']);
  });

  it('leaves no module active when one does not start', async () => {
    const { log, modules } = modulesWithLog({ activate: 'b' });
    await expect(composeRuntimeModules(modules, new TaskScope({ owner: 'scope' }))).rejects.toThrow('b does not start');
    expect(log).toEqual(['+a', '-a']);
  });

  it('tells of both failures when it cannot undo either', async () => {
    const { modules } = modulesWithLog({ activate: 'b', dispose: 'a' });
    const failure = await composeRuntimeModules(modules, new TaskScope({ owner: 'scope' })).catch((error) => error);
    expect(failure).toMatchObject({
      message: 'Runtime module composition and rollback failed',
      errors: [new Error('b does not start'), { errors: [new Error('a does not stop')] }],
    });
  });

  it('does not outlive a scope that closed while it started', async () => {
    const { log, modules } = modulesWithLog();
    const scope = new TaskScope({ owner: 'scope' });
    modules[0]!.activate = () => scope.stopAccepting();
    await expect(composeRuntimeModules(modules, scope)).rejects.toThrow('no longer accepting new resources');
    expect(log).toEqual(['+a', '+b', '-b', '-a']);
  });
});
