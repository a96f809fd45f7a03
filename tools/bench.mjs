#!/usr/bin/env node
// Runs the benchmarks in bench/ and prints a table, or with --json one JSON line for each. Words choose by file name.
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { buildIfChanged } from './build-if-changed.mjs';
import { applicationNode, fail, prepareMachine, projectRoot, run } from './machine.mjs';

if (process.argv.includes('--help')) {
  console.log(
    'npm run bench -- [--json] [words]\n\nRuns the benchmarks whose file names in bench/ hold one of the words, or all.',
  );
  process.exit();
}
const json = process.argv.includes('--json');
/**
 * What does not begin with two dashes is a word to look for: `--json canvas` leaves `canvas`.
 */
const words = process.argv.slice(2).filter((argument) => !argument.startsWith('--'));
if (json) console.log = console.error; // standard output holds results only
await prepareMachine(['browser']);
buildIfChanged();

const vite = join(projectRoot, 'node_modules', 'vite', 'bin', 'vite.js');
/**
 * Replacing `console.log` reaches this process alone, so with `--json` the output of the build is
 * sent to descriptor 2 as well.
 */
const stdio = ['ignore', json ? 2 : 'inherit', 'inherit'];
if (run(applicationNode(), [vite, 'build', '-c', 'tools/bench.config.ts', '--logLevel', 'warn'], { stdio })) {
  fail('The benchmarks could not be built.');
}
const built = join(projectRoot, 'node_modules', '.cache', 'bench');
/**
 * A source without a built program is passed over. `run` is no benchmark either: it is the program
 * that starts the others.
 */
const names = readdirSync(join(projectRoot, 'bench'))
  .filter((name) => name.endsWith('.ts') && existsSync(join(built, name.replace('.ts', '.js'))))
  .map((name) => name.slice(0, -3))
  .filter((name) => !['benchmark', 'run'].includes(name))
  .filter((name) => !words.length || words.some((word) => name.includes(word)));

/** The runtime, which most of them measure in this process, runs with the same. */
const nodeSwitches = ['--min-semi-space-size=32'];

let failed = 0;
for (const name of names) {
  const command = [...nodeSwitches, join(built, 'run.js'), join(built, `${name}.js`)];
  // One benchmark runs at a time, so that they don't compete for the machine. Its errors go
  // straight to the terminal, while its output is kept for reading.
  const { stdout, status } = spawnSync(applicationNode(), command, {
    cwd: projectRoot,
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The result is the last line, so a benchmark may print other things before it. No output gives
  // an empty string, which counts as a failure below.
  const line = stdout.trim().split('\n').at(-1) ?? '';
  if (status !== 0 || !line.startsWith('{')) {
    console.error(`${name}: the benchmark itself failed`);
    failed += 1;
    continue;
  }
  const result = JSON.parse(line);
  if (!result.holds) failed += 1;
  // Written directly, because `console.log` leads to standard error in this mode.
  if (json) process.stdout.write(`${line}\n`);
  else {
    const verdict = result.holds ? 'holds' : 'DOES NOT HOLD';
    console.log(
      `${result.name.padEnd(64)} ${String(result.ratio).padStart(8)}  target ${String(result.target).padEnd(5)} ${verdict}`,
    );
  }
}
// One failed run or one missed target is enough for exit code 1, but the remaining benchmarks
// still run.
process.exit(failed ? 1 : 0);
