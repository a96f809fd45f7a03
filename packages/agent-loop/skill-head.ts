/** What the first lines of a `SKILL.md` say of the skill. */
export interface SkillHead {
  name: string;
  description: string;
  /** The skill may not be offered to the model. */
  disableModelInvocation: boolean;
}

const longestHead = 16_000;
const longestName = 200;
/** Every message pays for the descriptions of all skills. */
const longestDescription = 1_024;

/**
 * Reads the head of a skill; nothing where it lacks a name or a description. Only these members are looked at, and only as
 * texts: a stranger's skill can hold a few lines of YAML that would keep a parser of all of it busy for hours.
 */
export function readSkillHead(markdown: string): SkillHead | undefined {
  const head = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/.exec(markdown.slice(0, longestHead))?.[1];
  if (head === undefined) return undefined;
  const lines = head.split(/\r?\n/);
  const name = readMember(lines, 'name');
  const description = readMember(lines, 'description');
  if (!name || !description || name.length > longestName) return undefined;
  return {
    name,
    description: description.slice(0, longestDescription).trimEnd(),
    disableModelInvocation: readMember(lines, 'disable-model-invocation') === 'true',
  };
}

/** The text in one line, however it is broken and quoted; nothing for lists and records. */
function readMember(lines: readonly string[], name: string): string | undefined {
  const start = lines.findIndex((line) => line.startsWith(`${name}:`));
  if (start < 0) return undefined;
  const length = lines.slice(start + 1).findIndex((line) => /^\S/.test(line));
  const [first = '', ...others] = lines.slice(start, length < 0 ? undefined : start + 1 + length);
  const begin = first.slice(name.length + 1).trim();
  const isBlock = /^[>|][-+\d]*(?:\s+#.*)?$/.test(begin);
  const text = [...(isBlock ? [] : [begin]), ...others]
    .map((line) => line.trim())
    .filter(Boolean)
    .join(' ');
  if (isBlock) return text;
  const [, quoted] = /^("(?:[^"\\]|\\.)*"|'(?:[^']|'')*')(?:\s+#.*)?$/.exec(text) ?? [];
  if (quoted) return quoted.startsWith("'") ? quoted.slice(1, -1).replaceAll("''", "'").trim() : unescaped(quoted);
  return /^[[{&*!]/.test(text) ? undefined : text.split(' #', 1)[0]!.trim();
}

function unescaped(quoted: string): string {
  try {
    return String(JSON.parse(quoted)).trim();
  } catch {
    // YAML knows a few more escapes than JSON.
    return quoted.slice(1, -1).trim();
  }
}
