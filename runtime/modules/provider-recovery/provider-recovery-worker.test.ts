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
    objectManifests: { claimQuarantine: () => [], completeQuarantine: () => {} },
    reconcileProviderExecutions,
    intervalMs: 5,
  });
  onTestFinished(() => worker.stop());
  expect(reconcileProviderExecutions).toHaveBeenCalledTimes(1);

  await vi.waitFor(() => expect(reconcileProviderExecutions).toHaveBeenCalledTimes(2));
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(reconcileProviderExecutions).toHaveBeenCalledTimes(2);
  end();
  await vi.waitFor(() => expect(reconcileProviderExecutions.mock.calls.length).toBeGreaterThan(2));
});
