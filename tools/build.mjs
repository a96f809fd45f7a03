#!/usr/bin/env node
// Builds the application; out/ leads to its programs.
import { buildIfChanged } from './build-if-changed.mjs';
import { prepareMachine } from './machine.mjs';
import { stageRuntimes } from './stage-runtimes.mjs';

await prepareMachine([]);
stageRuntimes(buildIfChanged());
