// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { assetTokenOutdated } from '../../../shared/contracts/desktop.js';
import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import { inChunks } from '../bridge/in-chunks.js';
import { commandDiagnostics } from './command-diagnostics.js';
import { invokeRuntimeCommand } from './invoke-runtime-command.js';
import { telemetryFailureCategory } from './track-telemetry.js';
import { withFreshExportTokens } from './with-fresh-export-tokens.js';

// One test stops the clock; the others need the real one, even when that test fails halfway.
afterEach(() => vi.useRealTimers());

test('the log of a failed command names ids and numbers but no text', () => {
  const command: RuntimeCommand = {
    type: 'agent.run',
    sessionId: 'session-1',
    prompt: 'a secret',
    selectedNodeIds: ['node-1'],
  };
  const snapshot = sampleSnapshot();
  // `toEqual` refuses extra fields with a value, so the prompt cannot slip in unnoticed.
  // `selectedNodeIds` is not among the counted lists and leaves no number either.
  expect(commandDiagnostics({ command, invocationId: 3, elapsedMs: 12, snapshot })).toEqual({
    commandType: 'agent.run',
    invocationId: 3,
    elapsedMs: 12,
    sessionId: 'session-1',
    activeSessionId: 'session-1',
    activeVevaviId: 'vevavi-1',
    activeVevaviDocumentRevision: 1,
  });
  const removal: RuntimeCommand = { type: 'vevavi.node.remove', sessionId: 'session-1', nodeIds: ['a', 'b'] };
  expect(commandDiagnostics({ command: removal, invocationId: 4, elapsedMs: 1 })).toMatchObject({ nodeCount: 2 });
});

test('the bare sender gives the data or throws the failure itself', async () => {
  const desktop = new FakeAmbrelDesktop();
  const removeBridge = desktop.install();
  expect(await invokeRuntimeCommand({ type: 'bootstrap' })).toEqual(sampleSnapshot());
  // A plain object and not an `Error`. `toBe` checks that this very object arrives, unwrapped, so
  // that callers can still read its category.
  const failure = { diagnostic: 'offline', error: { category: 'network_unavailable', source: 'system' } };
  desktop.answerCommand('component.updates.check', () => {
    throw failure;
  });
  await expect(invokeRuntimeCommand({ type: 'component.updates.check' })).rejects.toBe(failure);
  // The category is found inside the nested `error`. Words that are not a known category become
  // 'unknown' instead of being passed on.
  expect(telemetryFailureCategory(failure)).toBe('network_unavailable');
  expect(telemetryFailureCategory({ category: 'Not a category' })).toBe('unknown');
  expect(telemetryFailureCategory('text')).toBe('unknown');
  removeBridge();
});

test('lists are cut into what the host accepts, each value once', () => {
  // Repeats are dropped before cutting: a, b, c, d, e remain and fill chunks of two, with one left
  // over.
  expect(inChunks(['a', 'b', 'a', 'c', 'd', 'b', 'e'], 2)).toEqual([['a', 'b'], ['c', 'd'], ['e']]);
  expect(inChunks([], 2)).toEqual([]);
});

test('files are saved with a token that still counts', async () => {
  // The clock stands still at one hour, so the ages computed below are exact.
  vi.useFakeTimers({ now: 60 * 60_000 });
  const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;
  // Runs one save and returns its steps in order. Each attempt uses up one refusal and succeeds
  // when none is left; an error that gets out is added as the last step.
  const save = async (receivedAt: number, refusals: { message: string; code?: string }[]) => {
    const steps: string[] = [];
    const refresh = async () => void steps.push('refresh');
    const attempt = async () => {
      steps.push('save');
      const refusal = refusals.shift();
      if (refusal) throw Object.assign(new Error(refusal.message), refusal);
      return true;
    };
    await withFreshExportTokens({ receivedAt, refresh }, attempt).catch((error) => steps.push(error.message));
    return steps;
  };
  expect(await save(minutesAgo(1), [])).toEqual(['save']);
  // Nine minutes is too old, so the refresh comes before the first attempt; one minute is not.
  expect(await save(minutesAgo(9), [])).toEqual(['refresh', 'save']);
  // The message is arbitrary on purpose: the code alone marks the refusal as one that a refresh
  // and a second attempt can cure. The full disk below has no such code and is passed on after a
  // single attempt.
  const outdated = { message: 'Whatever the host says', code: assetTokenOutdated };
  expect(await save(minutesAgo(1), [outdated])).toEqual(['save', 'refresh', 'save']);
  expect(await save(minutesAgo(1), [{ message: 'The disk is full' }])).toEqual(['save', 'The disk is full']);
});
