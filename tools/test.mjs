#!/usr/bin/env node
// Everything that must hold before a change lands: the check, the build and all tests.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildIfChanged } from './build-if-changed.mjs';
import { check } from './check.mjs';
import { fail, prepareMachine, programs, projectRoot, run } from './machine.mjs';

prepareMachine(Object.keys(programs));
check();
buildIfChanged();

const folder = mkdtempSync(join(tmpdir(), 'ambrel-test-'));
const report = join(folder, 'report.json');
const vitest = join(projectRoot, 'node_modules', 'vitest', 'vitest.mjs');
const status = run(process.execPath, [
  vitest,
  'run',
  '--reporter=dot',
  '--reporter=json',
  `--outputFile.json=${report}`,
  ...process.argv.slice(2),
]);
let result;
try {
  result = JSON.parse(readFileSync(report, 'utf8'));
} catch {
  fail('The tests ended without a result: see the lines above.');
} finally {
  rmSync(folder, { recursive: true, force: true });
}
// A file that cannot even be loaded holds no test that could fail, but it has failed.
const broken = result.testResults.filter(
  (file) => file.status === 'failed' && file.assertionResults.length === 0,
).length;
console.log(`${result.numPassedTests} passed, ${result.numFailedTests + broken} failed`);
process.exit(status);
