/*
 * Tests the limits of a run budget under fake timers: time, turns, tool calls and retries. Events
 * go in through `observe`, and the first limit passed stays in `exceeded`.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PiRunBudget } from './pi-run-budget.js';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const call = { type: 'tool_execution_start', toolCallId: 'call', toolName: 'look', args: {} } as const;
const retry = { type: 'auto_retry_start', maxAttempts: 9, delayMs: 0, errorMessage: '' } as const;

it('lets no time pass while the user thinks, until the last question is answered', async () => {
  const budget = new PiRunBudget({ maxDurationMs: 1_000 });
  vi.advanceTimersByTime(600);
  const answers: (() => void)[] = [];
  const ask = () => budget.withoutUserWaitDuration(() => new Promise<void>((resolve) => void answers.push(resolve)));
  // Both questions are open at once, so the clock has to stand still until the second is answered,
  // not just the first.
  const questions = [ask(), ask()];
  for (const [index, question] of questions.entries()) {
    vi.advanceTimersByTime(60_000);
    answers[index]!();
    await question;
  }
  // The 120 seconds of waiting do not count: 600 + 399 is 999 ms, just under the limit, and 2 ms
  // more pass it.
  vi.advanceTimersByTime(399);
  expect(budget.exceeded).toBeUndefined();
  vi.advanceTimersByTime(2);
  expect(budget.signal().reason).toBe(budget.exceeded);
  expect(() => budget.throwIfExceeded()).toThrow('Agent execution exceeded 1000ms; Runtime stopped the task');
});

// A limit of 2.7 turns allows 2, a limit of 0 still allows one call, and `NaN` gives way to 128.
it.each([
  ['turns', { type: 'turn_start' } as const, { maxTurns: 2.7 }, 2],
  ['tool_calls', call, { maxToolCalls: 0 }, 1],
  ['tool_calls', call, { maxToolCalls: Number.NaN }, 128],
])('allows as many %s as it says', (code, event, limits, allowed) => {
  const budget = new PiRunBudget(limits);
  for (let count = 0; count < allowed; count += 1) budget.observe(event);
  expect(budget.exceeded).toBeUndefined();
  budget.observe(event);
  expect(budget.exceeded).toMatchObject({ code });
  budget.dispose();
});

it('keeps the first reason, and stops its clock for good', () => {
  const budget = new PiRunBudget({ maxDurationMs: 1_000 });
  budget.observe({ ...retry, attempt: 2 });
  expect(budget.exceeded).toBeUndefined();
  // The third attempt is too many, although the event itself speaks of 9.
  budget.observe({ ...retry, attempt: 3 });
  vi.advanceTimersByTime(2_000);
  // The time limit has passed by now as well, but the earlier reason stays.
  expect(budget.exceeded).toMatchObject({ code: 'auto_retries' });

  const finished = new PiRunBudget({ maxDurationMs: 1_000 });
  finished.dispose();
  vi.advanceTimersByTime(2_000);
  expect(finished.exceeded).toBeUndefined();
});
