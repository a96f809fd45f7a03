import { isRecord } from '../../shared/values/is-record.js';
import { ActionRefusal } from '../import-export/action-refusal.js';

/** The type under which the marker stands in the clipboard of the system. */
export const AMBREL_VEVAVI_PASTEBOARD_TYPE = 'com.zezovod.ambrel.vevavi-fragment';

/** Says that cards were copied last. The cards themselves are with the Agent Runtime, under the id of the copy. */
export interface VevaviPasteboardMarker {
  schema: 'ambrel.vevavi-pasteboard.v1';
  vevaviId: string;
  clipboardId: string;
}

const maxVevaviPasteboardMarkerBytes = 4_096;
const maxVevaviIdLength = 200;
const randomId = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
const invalid = 'Vevavi data in the system Clipboard is invalid';

export function encodeVevaviPasteboardMarker(marker: VevaviPasteboardMarker): Uint8Array {
  return Buffer.from(JSON.stringify(checkMarker(marker)));
}

/** Any program may have written the bytes. */
export function decodeVevaviPasteboardMarker(bytes: Uint8Array): VevaviPasteboardMarker {
  if (bytes.length > maxVevaviPasteboardMarkerBytes) throw refusal('Vevavi data in the system Clipboard is too large');
  try {
    return checkMarker(JSON.parse(Buffer.from(bytes).toString('utf8')));
  } catch (cause) {
    throw refusal(invalid, { cause });
  }
}

const refusal = (message: string, options?: ErrorOptions) =>
  new ActionRefusal('vevavi_clipboard_unreadable', message, options);

function checkMarker(value: unknown): VevaviPasteboardMarker {
  const { schema, vevaviId, clipboardId } = isRecord(value) ? value : {};
  const isMarker =
    schema === 'ambrel.vevavi-pasteboard.v1' &&
    typeof vevaviId === 'string' &&
    vevaviId !== '' &&
    vevaviId.length <= maxVevaviIdLength &&
    typeof clipboardId === 'string' &&
    randomId.test(clipboardId);
  if (!isMarker) throw new Error(invalid);
  return { schema, vevaviId, clipboardId };
}
