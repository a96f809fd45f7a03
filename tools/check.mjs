#!/usr/bin/env node
// Format and lint, types, the map of the rooms, and comments.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { fail, prepareMachine, projectRoot, run } from './machine.mjs';

export function check() {
  const bin = (name) => join(projectRoot, 'node_modules', '.bin', name);
  const steps = [
    ['format and lint', bin('biome'), ['ci', '--colors=off', '--diagnostic-level=warn', '.']],
    ['types', bin('tsc'), ['--pretty', 'false']],
    ['rooms', process.execPath, ['tools/check-rooms.mjs']],
    ['comments', process.execPath, ['tools/check-comments.mjs']],
  ];
  const failed = steps.filter(([, command, args]) => run(command, args) !== 0).map(([name]) => name);
  const remedy = failed.includes('format and lint') ? ' `npm run fix` mends what it can of format and lint.' : '';
  if (failed.length) fail(`The check failed: ${failed.join(', ')}.${remedy}`);
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  await prepareMachine([]);
  check();
}
