import { readFileSync, statSync } from 'node:fs';

const readTexts = new Map<string, { version: string; text: string }>();

/** Empty for a file that cannot be read. Skills are looked up for every message, but their files seldom change. */
export function readSkillText(filePath: string): string {
  try {
    const { size, mtimeMs } = statSync(filePath);
    const version = `${size} ${mtimeMs}`;
    const known = readTexts.get(filePath);
    if (known?.version === version) return known.text;
    const text = readFileSync(filePath, 'utf8');
    readTexts.set(filePath, { version, text });
    return text;
  } catch {
    return '';
  }
}

/** What stands below the heading, up to the next one of its level. */
export function skillSection(markdown: string, heading: string): string {
  const [found] = new RegExp(`^## ${heading}[ \\t]*\\r?\\n`, 'm').exec(markdown) ?? [];
  if (found === undefined) return '';
  const below = markdown.slice(markdown.indexOf(found) + found.length);
  const end = below.search(/^## /m);
  return below
    .slice(0, end < 0 ? undefined : end)
    .replaceAll('\r\n', '\n')
    .trim();
}

/** The value of a line "- Label: value" in the catalog section, which says how a skill is shown and listed. */
export function skillCatalogValue(markdown: string, label: string): string | undefined {
  const begin = `- ${label.toLowerCase()}:`;
  const values = skillSection(markdown, 'Catalog')
    .split('\n')
    .filter((line) => line.toLowerCase().startsWith(begin))
    .map((line) => line.slice(begin.length).trim());
  return values.find((value) => value !== '');
}

export function skillMarkdownCategories(markdown: string): string[] | undefined {
  const listed = skillCatalogValue(markdown, 'Categories') ?? skillCatalogValue(markdown, 'Category');
  const categories = (listed ?? '')
    .split(',')
    .map((category) => category.trim())
    .filter(Boolean);
  return categories.length > 0 ? categories : undefined;
}
