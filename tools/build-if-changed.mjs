import { realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { applicationNode, fail, projectRoot, run } from './machine.mjs';

/** Gives the folder of the build. Call it once the libraries are installed. */
export function buildIfChanged() {
  if (run(applicationNode(), [join(projectRoot, 'tools', 'build-folder.mjs')])) fail('The build failed.');
  return dirname(realpathSync(join(projectRoot, 'out')));
}
