/*
 * Drives the supervisor through crashes, waits and a stop, and checks the delays, the pause and
 * the crash count. Most tests use a fake clock that moves on by each requested delay, so minutes
 * pass at once. The last test keeps the real timer, to show that stopping interrupts it.
 */
import { expect, test } from 'vitest';
import {
  RuntimeProcessCircuitOpenError,
  RuntimeProcessSupervisor,
  type RuntimeProcessSupervisorSettings,
} from './runtime-process-supervisor.js';

/** A supervisor whose time passes only while it sleeps, or when a test says so. */
function supervised(settings: RuntimeProcessSupervisorSettings = {}) {
  // Starts well above 0, which the supervisor takes to mean that no time is set.
  const clock = { now: 1_000_000, slept: [] as number[] };
  const supervisor = new RuntimeProcessSupervisor({
    now: () => clock.now,
    sleep: async (delayMs) => {
      clock.slept.push(delayMs);
      clock.now += delayMs;
    },
    ...settings,
  });
  // Goes through one whole life of a process; the back-off left by the previous crash is slept
  // here, before the start.
  const crash = async (uptimeMs = 0) => {
    await supervisor.waitForStartPermission();
    supervisor.recordStarted();
    clock.now += uptimeMs;
    supervisor.recordUnexpectedExit();
  };
  return { clock, supervisor, crash };
}

test('each crash makes the next start wait longer, and the fourth one refuses it', async () => {
  const { clock, supervisor, crash } = supervised();
  for (let count = 0; count < 4; count++) await crash();
  expect(clock.slept).toEqual([250, 1_000, 4_000]);

  clock.now += 999;
  const refusal = await supervisor.waitForStartPermission().catch((error) => error);
  expect(refusal).toBeInstanceOf(RuntimeProcessCircuitOpenError);
  // The pause is 30,000 ms and 999 have passed; the message rounds 29,001 up to 30 seconds.
  expect(refusal).toMatchObject({
    retryAfterMs: 29_001,
    message: 'Agent Runtime crashed repeatedly; restart is paused for 30 seconds',
    code: 'agent_runtime_restart_paused',
  });
  // Exactly at its end the pause is over and the old crashes are cleared, so the waits begin again
  // at 250.
  clock.now += 29_001;
  await crash();
  await crash();
  expect(clock.slept.slice(3)).toEqual([250]);
});

test('crashes are forgotten after a minute, or when a process ran that long', async () => {
  const { clock, supervisor, crash } = supervised();
  await crash();
  await crash();
  await crash(60_000);
  expect(supervisor.snapshot()).toMatchObject({ consecutiveCrashes: 1, nextStartAt: clock.now + 250 });

  clock.now += 60_000;
  await crash();
  // A crash exactly 60,000 ms old still counts; one millisecond more, as below, and it is dropped.
  expect(supervisor.snapshot().consecutiveCrashes).toBe(2);
  clock.now += 60_001;
  await crash();
  expect(supervisor.snapshot().consecutiveCrashes).toBe(1);
});

test('the last entry of a list of waits repeats', async () => {
  const { clock, crash } = supervised({ backoffMs: [10.7, -1, Number.NaN, 30], maxCrashesPerWindow: 9 });
  for (let count = 0; count < 6; count++) await crash();
  // The list becomes 10, 0, 0, 30. Zero waits never reach sleep, and the fifth crash reuses the
  // 30.
  expect(clock.slept).toEqual([10, 30, 30]);
});

test('stopping ends a wait at once and is final', async () => {
  const supervisor = new RuntimeProcessSupervisor({ backoffMs: [60_000] });
  supervisor.recordUnexpectedExit();
  const permission = supervisor.waitForStartPermission();
  supervisor.stop();
  await expect(permission).rejects.toThrow('Agent Runtime Host is shutting down');
  supervisor.recordUnexpectedExit();
  // The exit after the stop is not counted, and the planned start is gone.
  expect(supervisor.snapshot()).toEqual({ consecutiveCrashes: 1, stopped: true });
  expect(() => supervisor.recordStarted()).toThrow('Agent Runtime Host is shutting down');
});
