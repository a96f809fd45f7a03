import { parse } from 'yaml';

/** The members at the head of a Markdown file and the text below them; nothing where the head is missing or broken. */
export function readFrontMatter(markdown: string): { members: Record<string, unknown>; body: string } | undefined {
  const parts = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)([\s\S]*)$/.exec(markdown);
  if (!parts) return undefined;
  try {
    const members: unknown = parse(parts[1] ?? '');
    if (typeof members !== 'object' || members === null || Array.isArray(members)) return undefined;
    return { members: members as Record<string, unknown>, body: parts[2] ?? '' };
  } catch {
    return undefined;
  }
}
