import { parseJson } from '../../shared/values/parse-json.js';

/** Members of stored JSON that mean something on this machine alone. */
const localMembers = new Set(['localPath', 'runtimeLocator', 'absolutePath', 'previewUrl', 'projectFile']);
/** Whoever writes a letter of such a name by its number means the same name. */
const mayNameLocalMember = new RegExp([...localMembers, '\\\\u'].join('|'));

/** Takes the local members out of stored JSON, at any depth. Nothing when it may hold any and cannot be read. */
export function createPortableJson(): (json: string) => string | undefined {
  // The history holds the data of the same nodes many times over.
  const knownNodeData = new Map<string, string>();

  function portableJson(json: string): string | undefined {
    if (!mayNameLocalMember.test(json)) return json;
    const stored = parseJson(json);
    if (stored === undefined) return undefined;
    return JSON.stringify(stored, (key, value: unknown) => {
      if (localMembers.has(key)) return undefined;
      return key === 'dataJson' && typeof value === 'string' ? portableNodeData(value) : value;
    });
  }

  function portableNodeData(json: string): string {
    const portable = knownNodeData.get(json) ?? portableJson(json) ?? '{}';
    knownNodeData.set(json, portable);
    return portable;
  }

  return portableJson;
}
