#!/usr/bin/env node
// Everything that must hold before a change lands: the check, the build and all tests, the journeys through the whole
// application last.
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { buildIfChanged } from './build-if-changed.mjs';
import { check } from './check.mjs';
import { applicationNode, fail, prepareMachine, programs, projectRoot, run } from './machine.mjs';
import { stageRuntimes } from './stage-runtimes.mjs';

await prepareMachine(Object.keys(programs));
check();
stageRuntimes(buildIfChanged());

const words = process.argv.slice(2);
const folder = join(projectRoot, 'node_modules', '.cache', 'test-reports');
mkdirSync(folder, { recursive: true });

const results = ['vitest.config.ts', 'journeys/vitest.config.ts'].map(runTests);
const [passed, failed] = ['passed', 'failed'].map((name) => results.reduce((sum, result) => sum + result[name], 0));
if (passed + failed === 0) fail('No test has this name.');
console.log(`${passed} passed, ${failed} failed`);
process.exit(Math.max(...results.map(({ status }) => status)));

function runTests(config, index) {
  const report = join(folder, `${['tests', 'journeys'][index]}.json`);
  rmSync(report, { force: true });
  const status = run(applicationNode(), [
    join(projectRoot, 'node_modules', 'vitest', 'vitest.mjs'),
    'run',
    `--config=${config}`,
    '--reporter=dot',
    '--reporter=json',
    `--outputFile.json=${report}`,
    // Whoever names some tests may mean those of one kind only.
    ...(words.length ? ['--passWithNoTests', ...words] : []),
  ]);
  try {
    const { testResults, numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, 'utf8'));
    // A file that cannot even be loaded holds no test that could fail, but it has failed.
    const broken = testResults.filter((file) => file.status === 'failed' && file.assertionResults.length === 0);
    return { status, passed: numPassedTests, failed: numFailedTests + broken.length };
  } catch {
    return fail('The tests ended without a result: see the lines above.');
  }
}
