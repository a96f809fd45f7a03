/** Members of stored JSON that mean something on this machine alone. */
const localMembers = new Set(['localPath', 'runtimeLocator', 'absolutePath', 'previewUrl', 'projectFile']);
const mentionsLocalMember = new RegExp([...localMembers].join('|'));

/** Takes the local members out of stored JSON, at any depth. */
export function createPortableJson(): (json: string) => string {
  // The history holds the data of the same nodes many times over.
  const knownNodeData = new Map<string, string>();

  function portableJson(json: string): string {
    if (!mentionsLocalMember.test(json)) return json;
    return JSON.stringify(JSON.parse(json), (key, value: unknown) => {
      if (localMembers.has(key)) return undefined;
      return key === 'dataJson' && typeof value === 'string' ? portableNodeData(value) : value;
    });
  }

  function portableNodeData(json: string): string {
    const portable = knownNodeData.get(json) ?? portableJson(json);
    knownNodeData.set(json, portable);
    return portable;
  }

  return portableJson;
}
