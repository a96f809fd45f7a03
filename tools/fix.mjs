#!/usr/bin/env node
// Mends what the check finds in format and lint, as far as it can be mended by a program. Words are paths.
import { join } from 'node:path';
import { prepareMachine, projectRoot, run } from './machine.mjs';

await prepareMachine([]);
const paths = process.argv.slice(2);
const biome = join(projectRoot, 'node_modules', '@biomejs', 'biome', 'bin', 'biome');
process.exit(run(process.execPath, [biome, 'check', '--write', ...(paths.length ? paths : ['.'])]));
