/*
 * Kills a child process in the midst of its tool calls, then lets the parent finish the tasks on
 * the same database and checks both the recorded end and the real effects. The order matters:
 * tasks are added before the child starts, and its exit is awaited before the leases are expired
 * and the tasks run again. A process ended by SIGKILL cannot clean up after itself, so its leases
 * are left for the parent to expire.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { describe, expect, it, onTestFinished } from 'vitest';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { openToolRuntime, type TestCapability, type TestMoment } from './tool-runtime-fixture.js';

function setUp() {
  const { connection, path, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const file = join(folder, 'lines');
  // `fork` also opens the channel on which the child reports that it has started.
  const start = (moment = '') =>
    fork(fileURLToPath(new URL('./tool-crash-process.ts', import.meta.url)), [path, file, moment]);
  return {
    ...openToolRuntime(connection, { file }),
    start,
    // The text 'a\nb\n' splits into 'a', 'b' and an empty rest, which `slice` drops. The file may
    // not exist when no command has written yet.
    lines: () => (existsSync(file) ? readFileSync(file, 'utf8').split('\n').slice(0, -1) : []),
  };
}

/**
 * The killed attempt counts as the first, so a second one must be allowed.
 */
const twice = { retry: { maxAttempts: 2, backoffMs: 0 } };
const lost = 'Execution lease expired after the maximum number of attempts';

describe('a tool call whose process is killed', () => {
  it.each<[TestMoment, number]>([
    ['before the effect', 2],
    ['in the middle of the effect', 2],
    ['after the effect', 1],
  ])('%s has its effect exactly once', async (moment, attempt) => {
    const { add, run, port, start, notes } = setUp();
    await add('task', 'test.note', 'a text', twice);
    // The signal shows that the child reached the moment; had it missed it, it would have run to
    // its end and exited without one.
    const [, signal] = await once(start(moment), 'exit');
    expect(signal).toBe('SIGKILL');
    port.expireLeases();
    expect(await run('task')).toEqual({
      status: 'completed',
      attempt,
      output: { noted: 'a text' },
      receipt: 'completed',
    });
    expect(notes()).toHaveLength(1);
  });

  // Without a retry option the killed attempt was the only one. The first two cases end alike
  // although just one has written its line: the receipt cannot tell them apart, so it asks for
  // attention.
  it.each<[TestMoment, object, string[]]>([
    ['before the effect', { status: 'failed', error: lost, receipt: 'needs_attention' }, []],
    ['after the effect', { status: 'failed', error: lost, receipt: 'needs_attention' }, ['a line']],
    ['after the receipt', { status: 'completed', output: 'wrote a line', receipt: 'completed' }, ['a line']],
  ])('%s says what is known of it when the effect cannot be repeated', async (moment, end, written) => {
    const { add, run, port, start, lines } = setUp();
    await add('task', 'test.command', 'a line');
    await once(start(moment), 'exit');
    port.expireLeases();
    expect(await run('task')).toEqual({ ...end, attempt: 1 });
    expect(lines()).toEqual(written);
  });

  it('at any moment neither repeats nor forgets anything', async () => {
    const { add, run, port, start, notes, lines } = setUp();
    const ids = Array.from({ length: 40 }, (_, index) => `task-${index}`);
    for (const [index, id] of ids.entries()) {
      const capability: TestCapability = index % 2 ? 'test.note' : 'test.command';
      // The loop below kills eight children, with delays from 0 to 56 ms, so ten attempts leave
      // some for the parent.
      await add(id, capability, id, { retry: { maxAttempts: 10, backoffMs: 0 } });
    }
    for (let delay = 0; delay < 60; delay += 8) {
      const child = start();
      // The child sends this once it is about to run tasks, so the delay does not include its
      // start-up time.
      await once(child, 'message');
      await new Promise((resolve) => setTimeout(resolve, delay));
      child.kill('SIGKILL');
      // A child that has already exited emits no second `exit`, and waiting for one would hang.
      if (child.exitCode === null && child.signalCode === null) await once(child, 'exit');
    }
    port.expireLeases();
    const ends = new Map<string, Awaited<ReturnType<typeof run>>>();
    for (const id of ids) ends.set(id, await run(id));

    expect(notes().sort()).toEqual(
      ids
        .filter((_, index) => index % 2)
        .map((id) => `"${id}"`)
        .sort(),
    );
    const written = lines();
    // A set drops duplicates, so equal sizes mean that no command wrote its line twice.
    expect(new Set(written).size).toBe(written.length);
    for (const [index, id] of ids.entries()) {
      const end = ends.get(id)!;
      // A completed command must have left its line; notes were compared above. For a failed one
      // the line may be there or not, but the receipt must say that it needs attention.
      if (end.status === 'completed') expect(index % 2 ? true : written.includes(id)).toBe(true);
      else expect(end).toMatchObject({ status: 'failed', receipt: 'needs_attention' });
    }
  });
});
