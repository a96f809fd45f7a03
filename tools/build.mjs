#!/usr/bin/env node
// Builds the programs into out/ and the pages into dist/.
import { buildIfChanged } from './build-if-changed.mjs';
import { prepareMachine } from './machine.mjs';
import { stageRuntimes } from './stage-runtimes.mjs';

prepareMachine([]);
buildIfChanged();
stageRuntimes();
