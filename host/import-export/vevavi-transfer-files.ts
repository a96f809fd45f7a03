/*
 * Saves a canvas that the runtime hands out as a JSON file of the user's choice, and reads such a
 * file back into the runtime. Both ways take the audience of the session first, wait for a dialog,
 * and then check that this audience is unchanged before they write or invoke anything. An import
 * is bounded twice: by file size before reading, and by depth of nesting after parsing.
 */
import { readFile, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { decodeText } from '../../platform/decode-text.js';
import { cutText, cutToBytes, replaceForbiddenCharacters } from '../../platform/file-names.js';
import { writeStateFile } from '../../platform/state-file.js';
import type { RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import { vevaviTransferLimits } from '../../shared/contracts/vevavi-transfer-limits.js';
import { isShallow } from '../../shared/values/is-shallow.js';
import type { NativeActionDependencies } from '../asset-access/native-action.js';
import { desktopHostCopy } from '../windows/desktop-host-copy.js';
import { takeSessionAudience } from './action-audience.js';
import { ActionRefusal } from './action-refusal.js';

const fileEnding = '.ambrel-vevavi.json';
/**
 * Counts the whole name with its ending. The ending takes 19, which leaves 221 bytes for the stem:
 * 80 characters of three bytes each make 240 and are cut once more.
 */
const mostNameBytes = 240;
const maxStemLength = 80;

/** A canvas as one file of the user. */
export class VevaviTransferFiles {
  readonly #dependencies: NativeActionDependencies & { downloadsFolder: string };

  constructor(dependencies: NativeActionDependencies & { downloadsFolder: string }) {
    this.#dependencies = dependencies;
  }

  /** False when the user changes their mind. */
  async exportVevavi(sessionId: unknown): Promise<boolean> {
    const { getRuntime, windows, dialogs, grants, downloadsFolder } = this.#dependencies;
    const runtime = getRuntime();
    // A missing runtime or window gives the same false as a cancelled dialog, so the caller cannot
    // tell them apart.
    if (!runtime || !windows.mainWindow) return false;
    const audience = takeSessionAudience(grants, sessionId);
    const document = await runtime.query({ type: 'vevavi.transfer.export', sessionId: audience.sessionId });
    const content = `${JSON.stringify(document, null, 2)}\n`;
    // A canvas over the limits is still exported; the user just reads another title in the dialog.
    // The limits are those of the import, and the size is counted in encoded bytes because the
    // import compares it with the size on disk.
    const canComeBack =
      document.nodes.length <= vevaviTransferLimits.nodes &&
      document.edges.length <= vevaviTransferLimits.edges &&
      Buffer.byteLength(content) <= vevaviTransferLimits.bytes;
    const destination = await dialogs.save({
      owner: windows.mainWindow,
      title: desktopHostCopy(windows.locale, canComeBack ? 'dialog.vevavi.export' : 'dialog.vevavi.exportTooLarge'),
      defaultPath: join(downloadsFolder, safeVevaviTransferName(document.title) + fileEnding),
      filters: [transferFilter],
    });
    if (!destination) return false;
    // The dialog can stay open for long, and the session may change meanwhile. Without this check
    // the canvas of the earlier session would still be written.
    audience.assertUnchanged('Session or window grant changed during Vevavi export');
    writeStateFile(destination, content);
    return true;
  }

  /** Nothing when the user changes their mind. */
  async importVevavi(sessionId: unknown): Promise<RuntimeCommandCompleted | null> {
    const { getRuntime, windows, dialogs, grants } = this.#dependencies;
    const runtime = getRuntime();
    if (!runtime || !windows.mainWindow) return null;
    const audience = takeSessionAudience(grants, sessionId);
    const [path] = await dialogs.open({
      owner: windows.mainWindow,
      title: desktopHostCopy(windows.locale, 'dialog.vevavi.import'),
      choose: 'file',
      placeName: 'canvas',
      filters: [transferFilter],
    });
    if (!path) return null;
    const text = await readTransferFile(await realpath(path));
    audience.assertUnchanged('Session or window grant changed during Vevavi import');
    // From the check above to the call of the runtime nothing is awaited, so the audience cannot
    // change in between.
    const document = parseTransfer(text);
    return runtime.invoke({ type: 'vevavi.transfer.import', sessionId: audience.sessionId, document });
  }
}

/**
 * Any JSON file can be picked, whatever stands before its extension, so the choice says nothing
 * about the content.
 */
const transferFilter = { name: 'Ambrel Vevavi JSON', extensions: ['json'] };

export function safeVevaviTransferName(title: string): string {
  const stem = cutText(replaceForbiddenCharacters(title.trim()), maxStemLength);
  // A title that leaves no stem, such as one of blanks, gets the fixed name instead of a bare
  // ending.
  return cutToBytes(stem, mostNameBytes - fileEnding.length) || 'ambrel-canvas';
}

async function readTransferFile(path: string): Promise<string> {
  const status = await stat(path);
  // Looking at the size first keeps an oversized file out of memory. A file of exactly the limit
  // passes, an empty one does not.
  if (!status.isFile() || status.size < 1 || status.size > vevaviTransferLimits.bytes) {
    const code = status.size > vevaviTransferLimits.bytes ? 'vevavi_file_too_large' : 'vevavi_file_unreadable';
    throw new ActionRefusal(code, 'Vevavi JSON must be a regular file no larger than 10 MiB');
  }
  return decodeText(await readFile(path));
}

/**
 * Accepts any JSON value that is not nested too deeply, even a bare number. Nodes and edges are
 * not counted here.
 */
function parseTransfer(text: string): unknown {
  let document: unknown;
  try {
    document = JSON.parse(text);
  } catch (cause) {
    throw new ActionRefusal('vevavi_file_unreadable', 'Vevavi JSON could not be parsed', { cause });
  }
  // The runtime says what else is wrong, but such a message would not reach it.
  if (!isShallow(document, 2 * vevaviTransferLimits.levels)) {
    throw new ActionRefusal('vevavi_file_unreadable', 'Vevavi JSON is nested too deeply');
  }
  return document;
}
