import { join } from 'node:path';
import { applicationNode, fail, projectRoot, run } from './machine.mjs';

/** Call it once the libraries are installed. */
export function buildIfChanged() {
  if (run(applicationNode(), [join(projectRoot, 'tools', 'build-folder.mjs')])) fail('The build failed.');
}
