/** No manifest of ours comes near it. */
const deepestNesting = 500;
/** A smaller file takes no time, whatever it holds. */
const largeManifestBytes = 1024 ** 2;

/** Fails for large files of nothing but brackets: the parser would hold up everybody for minutes. */
export function parseManifest(content: Buffer): unknown {
  if (content.length > largeManifestBytes && isNestedDeeper(content, deepestNesting)) {
    throw new Error('Ambrel manifest file is nested too deeply');
  }
  // Some editors begin a file with a mark that JSON does not know.
  return JSON.parse(content.toString('utf8').replace(/^\uFEFF/, ''));
}

const [quote, backslash, openList, closeList, openRecord, closeRecord] = Buffer.from('"\\[]{}');

function isNestedDeeper(json: Buffer, limit: number): boolean {
  let depth = 0;
  let isText = false;
  for (let at = 0; at < json.length; at += 1) {
    const byte = json[at];
    if (isText) {
      if (byte === backslash) at += 1;
      else if (byte === quote) isText = false;
    } else if (byte === quote) isText = true;
    else if (byte === openList || byte === openRecord) {
      depth += 1;
      if (depth > limit) return true;
    } else if (byte === closeList || byte === closeRecord) depth -= 1;
  }
  return false;
}
