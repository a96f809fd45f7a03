import type { AssetAccessDescriptor } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { readVevaviFragment, type VevaviFragment } from './vevavi-fragment.js';

/** What was copied last, on whatever canvas. It stays over a restart. */
export interface VevaviClipboard {
  schema: typeof clipboardSchema | typeof earlierSchema;
  vevaviId: string;
  /** The conversation in which it was copied; releases before did not note it. */
  sourceSessionId?: string;
  /** An id that also stands in the clipboard of the system, as long as nobody copies anything else. */
  clipboardId: string;
  /** Where the upper left corner of the fragment was. */
  sourceOrigin: Point;
  fragment: VevaviFragment;
  /** Where its files lay then, with their sizes and digests. */
  files?: AssetAccessDescriptor[];
}

export const clipboardSchema = 'ambrel.vevavi-clipboard.v5';
const earlierSchema = 'ambrel.vevavi-clipboard.v4';
/** Earlier releases have it under this name, too. */
export const vevaviClipboardMetadataKey = 'vevavi_clipboard_fragment_v1';

const randomId = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

export function isClipboardId(value: unknown): value is string {
  return typeof value === 'string' && randomId.test(value);
}

export function parseVevaviClipboard(text: string): VevaviClipboard {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (cause) {
    throw new Error('Vevavi Clipboard data is corrupted', { cause });
  }
  if (!isOwned(value)) throw new Error('Vevavi Clipboard is missing Vevavi ownership');
  return { ...value, fragment: readVevaviFragment(value.fragment) };
}

function isOwned(value: unknown): value is VevaviClipboard {
  if (!isRecord(value) || !isRecord(value.sourceOrigin)) return false;
  const { schema, vevaviId, sourceSessionId, clipboardId, sourceOrigin } = value;
  const isKnown = schema === earlierSchema || (schema === clipboardSchema && typeof sourceSessionId === 'string');
  const isPlaced = Number.isFinite(sourceOrigin.x) && Number.isFinite(sourceOrigin.y);
  return isKnown && typeof vevaviId === 'string' && isClipboardId(clipboardId) && isPlaced;
}
