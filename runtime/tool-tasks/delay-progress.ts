import { startUnreferencedTimer } from '../kernel/unreferenced-timer.js';
import type { DurableTaskExecutionContext } from '../modules/durable-task/durable-task-executor.js';

type ReportProgress = DurableTaskExecutionContext['reportProgress'];

const delayMs = 200;

/**
 * Most tools are done before anybody could look, and each report would cost as much as a step of the work. So the last one
 * is stored after a moment, if the tool still runs then.
 */
export function delayProgress(reportProgress: ReportProgress): { report: ReportProgress; stop(): void } {
  let latest: Parameters<ReportProgress> | undefined;
  let stopTimer = () => {};
  const store = () => {
    const progress = latest!;
    latest = undefined;
    // The lease is renewed in the same way, and a store that fails there ends the attempt.
    reportProgress(...progress).catch(() => {});
  };
  return {
    report: async (...progress) => {
      if (!latest) stopTimer = startUnreferencedTimer(delayMs, store);
      latest = progress;
    },
    stop: () => stopTimer(),
  };
}
