#!/usr/bin/env node
// Format and lint, types, the map of the rooms, comments, and texts.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { fail, prepareMachine, projectRoot, run } from './machine.mjs';

export function check() {
  // Tools start by their script with the running Node.js, so no shell and no PATH is involved.
  const script = (path) => join(projectRoot, 'node_modules', path);
  const steps = [
    ['format and lint', [script('@biomejs/biome/bin/biome'), 'ci', '--colors=off', '--diagnostic-level=warn', '.']],
    ['types', [script('typescript/bin/tsc'), '--pretty', 'false']],
    ['rooms', ['tools/check-rooms.mjs']],
    ['comments', ['tools/check-comments.mjs']],
    ['texts', ['tools/check-texts.mjs']],
  ];
  // A failed step stops none of the later ones: if types and texts fail, the message ends in
  // `types, texts`.
  const failed = steps.filter(([, args]) => run(process.execPath, args) !== 0).map(([name]) => name);
  const remedy = failed.includes('format and lint') ? ' `npm run fix` mends what it can of format and lint.' : '';
  if (failed.length) fail(`The check failed: ${failed.join(', ')}.${remedy}`);
}

// Importing `check` runs nothing; as a command, the libraries must be there before the steps use
// them.
if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  await prepareMachine([]);
  check();
}
