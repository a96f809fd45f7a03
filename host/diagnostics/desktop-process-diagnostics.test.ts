/*
 * Runs the diagnostics in a real child process, takes its console away, lets it fail and reads the
 * log that it left. The two sides keep step by messages: the child reports once its handlers are
 * installed, then prints nothing until it is told to go. The log folder travels as the child's one
 * argument, so both sides look at the same file.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';

test('the log tells how a process ended whose console had gone away', async () => {
  const logsRoot = temporaryFolder();
  const program = fork(new URL('./testing/failing-program.ts', import.meta.url), [logsRoot], { silent: true });
  await once(program, 'message');
  // `silent` makes pipes of the child's output, and their reading ends are destroyed before `go`,
  // so its very first line already meets a broken pipe.
  program.stdout?.destroy();
  program.stderr?.destroy();
  program.send('go');
  const [code] = await once(program, 'exit');

  // The handler for uncaught exceptions merely observes, so the throw must still end the process
  // with a failure code.
  expect(code).not.toBe(0);
  const log = readFileSync(join(logsRoot, 'ambrel.log'), 'utf8').split('\n');
  // Node.js prints the warning itself; that line is no concern of ours.
  const lines = log.filter((line) => line && !line.includes('Warning: careful (')).map((line) => line.slice(25));
  // The whole list is compared, so a record about the broken pipe itself would fail the test too.
  expect(lines).toEqual([
    expect.stringMatching(/^INFO {2}\[main] application\.session-start \{"version":"0\.1\.24".*"market":"cn"/),
    'INFO  [main] first ["password=[REDACTED]"]',
    expect.stringMatching(/^ERROR \[main] console \[\{"name":"Error","message":"second"/),
    'WARN  [main] third',
    expect.stringMatching(/^WARN {2}\[main] process\.warning \{"name":"Warning","message":"careful"/),
    expect.stringMatching(/^ERROR \[main] process\.unhandled-rejection \{"reason":.*"nobody waits"/),
    expect.stringMatching(/^ERROR \[main] process\.uncaught-exception \{"origin":"uncaughtException".*"the end"/),
  ]);
});
