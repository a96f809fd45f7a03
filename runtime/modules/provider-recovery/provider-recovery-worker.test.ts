/*
 * Drives the worker with a recovery of orders that first fails, then hangs until it is released,
 * then succeeds, and counts its calls.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import { startProviderRecoveryWorker } from './provider-recovery-worker.js';

it('lets one pass end before the next, and goes on after one that fails', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  let end = () => {};
  const reconcileProviderExecutions = vi
    .fn(async () => {})
    .mockRejectedValueOnce(new Error('The database is locked'))
    .mockReturnValueOnce(
      new Promise((resolve) => {
        end = resolve;
      }),
    );
  const worker = await startProviderRecoveryWorker({
    artifactRoot: temporaryFolder(),
    artifactManifests: { claimQuarantine: () => [], completeQuarantine: () => {} },
    reconcileProviderExecutions,
    intervalMs: 5,
  });
  onTestFinished(() => worker.stop());
  // The mock adds each call to this array, so the later checks see passes that start after this
  // line.
  const passes = reconcileProviderExecutions.mock.calls;
  expect(passes).toHaveLength(1);

  await vi.waitFor(() => expect(passes).toHaveLength(2), 10_000);
  // About ten ticks of 5 ms go by while the second pass hangs; they must be skipped, so the count
  // stays at 2.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(passes).toHaveLength(2);
  end();
  await vi.waitFor(() => expect(passes.length).toBeGreaterThan(2), 10_000);
});
