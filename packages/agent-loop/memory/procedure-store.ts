import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { stringify } from 'yaml';
import { readFrontMatter } from '../front-matter.js';

export interface Procedure {
  name: string;
  description: string;
  scope: string;
  body: string;
}

/** The agent's own procedures, each a Markdown file in one folder. */
export class ProcedureStore {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  has(name: string): boolean {
    return existsSync(this.#path(name));
  }

  load(name: string): Procedure {
    const stored = this.has(name) ? readFrontMatter(readFileSync(this.#path(name), 'utf8')) : undefined;
    if (!stored) throw new Error(`There is no procedure "${name}". Stored are: ${this.#names().join(', ') || 'none'}`);
    const { description, scope } = stored.members;
    return { name, description: String(description), scope: String(scope), body: stored.body.trim() };
  }

  save({ name, description, scope, body }: Procedure): void {
    mkdirSync(this.#folder, { recursive: true });
    writeFileSync(this.#path(name), `---\n${stringify({ name, description, scope })}---\n${body.trim()}\n`);
  }

  remove(name: string): void {
    rmSync(this.#path(this.load(name).name));
  }

  #path(name: string): string {
    return join(this.#folder, `${name}.md`);
  }

  #names(): string[] {
    return existsSync(this.#folder) ? readdirSync(this.#folder).map((file) => file.replace(/\.md$/, '')) : [];
  }
}

/** Replaces what stands under a heading, down to the next one of its level or above; a new section goes to the end. */
export function replaceSection(markdown: string, heading: string, content: string): string {
  const title = headingTitle(heading);
  const lines = markdown.split('\n');
  const levels = headingLevels(lines);
  const start = lines.findIndex((line, index) => levels[index] && headingTitle(line) === title);
  if (start < 0) return `${markdown}\n\n## ${title}\n${content}`;
  const next = levels.findIndex((level, index) => index > start && level && level <= levels[start]!);
  const rest = next < 0 ? [] : ['', ...lines.slice(next)];
  return [...lines.slice(0, start + 1), content, ...rest].join('\n');
}

/** The level of each line, 0 for one that is no heading: in a block of code, "# " begins a comment. */
function headingLevels(lines: readonly string[]): number[] {
  let fence = '';
  return lines.map((line) => {
    const mark = /^ {0,3}(`{3,}|~{3,})(.*)$/.exec(line);
    if (fence) {
      if (mark?.[1]?.startsWith(fence) && !mark[2]?.trim()) fence = '';
      return 0;
    }
    fence = mark?.[1] ?? '';
    return /^(#{1,6})\s/.exec(line)?.[1]?.length ?? 0;
  });
}

const headingTitle = (line: string): string => line.replace(/^#+\s*/, '').trim();
