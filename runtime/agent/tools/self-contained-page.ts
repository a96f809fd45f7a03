import { readFileSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join, posix } from 'node:path';
import { decodeText } from '../../../platform/decode-text.js';
import { openInPlace } from '../../../platform/open-in-place.js';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { findProjectFile, normalizeProjectFilePath } from '../../modules/artifact-delivery/project-file.js';
import { withOpenFile } from '../../project-folder/identify-file.js';
import { deliverArtifactToProject } from '../../project-folder/project-artifact-delivery.js';
import { canonicalProjectRoot } from '../../project-folder/project-paths.js';
import { makePageSelfContained, type PageFile } from '../../providers/make-page-self-contained.js';

/**
 * The path in the project of a page as others can open it. That is the page itself, or a copy among the outputs: the agent
 * goes on with its own, which names its pictures by short paths.
 */
export async function selfContainedPage(projectFolder: string, path: string, name: string): Promise<string> {
  const projectRoot = canonicalProjectRoot(projectFolder);
  const written = read(projectRoot, path).bytes;
  const page = await makePageSelfContained(decodeText(written), async (address) =>
    readNamed(projectRoot, path, address),
  );
  const bytes = Buffer.from(page);
  if (bytes.equals(written)) return path;
  const sourcePath = join(tmpdir(), `ambrel-page-${crypto.randomUUID()}.html`);
  try {
    await writeFile(sourcePath, bytes, { flag: 'wx', mode: 0o600 });
    const content = { contentHash: sha256Hex(bytes), size: bytes.length };
    const delivered = await deliverArtifactToProject({ projectRoot, sourcePath, name, kind: 'html', ...content });
    return delivered.relativePath;
  } finally {
    await rm(sourcePath, { force: true });
  }
}

/** The file that a page names by its path from the page, as browsers read it, or from the project folder. */
function readNamed(projectRoot: string, page: string, address: string): PageFile {
  if (/^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(address)) {
    throw new Error('pages load nothing from elsewhere. Save it in the project, and name it by its path there');
  }
  const [named = ''] = address.split(/[?#]/);
  const paths = [named, decoded(named)].flatMap((path) => [
    posix.join(posix.dirname(page), path),
    posix.normalize(path),
  ]);
  for (const path of paths) {
    try {
      return read(projectRoot, path.replace(/^\//, ''));
    } catch {
      // It may stand at the next path.
    }
  }
  throw new Error('the project has no such file. Name it by its path from the page');
}

function decoded(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address; // a percent sign in the name of the file
  }
}

function read(projectRoot: string, path: string): PageFile {
  const { canonicalPath } = findProjectFile(projectRoot, normalizeProjectFilePath(path));
  return { name: basename(path), bytes: withOpenFile(openInPlace(canonicalPath), (file) => readFileSync(file)) };
}
