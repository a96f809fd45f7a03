import { countTerms, searchTerms } from './search-terms.js';

/** The part of a database connection that is used; better-sqlite3's own object serves. */
export interface MemoryDatabase {
  prepare(sql: string): {
    run(...values: unknown[]): unknown;
    get(...values: unknown[]): unknown;
    all(...values: unknown[]): unknown[];
  };
}

/** What a memory is about: the work, the user, or a lesson from something that went wrong. */
export type MemoryTarget = 'memory' | 'user' | 'failure';
export type MemoryCategory = 'failure' | 'correction' | 'insight' | 'preference' | 'convention' | 'tool-quirk';

export interface Memory {
  id: number;
  project: string | null;
  target: MemoryTarget;
  category: MemoryCategory | null;
  content: string;
  failure_reason: string | null;
  created: string;
}

/** The words of memories that the user of this machine knows. Others came with the folder of a project. */
export interface SeenMemories {
  has(words: string): boolean;
  add(words: string): void;
}

const columns = 'id, project, target, category, content, failure_reason, created';
/** What a conversation may know unasked: the memories of the user, and those of its own project. */
const standing = "(target = 'user' OR project IS ?)";

/** Reads and writes the table `memories`; its triggers keep the full-text index `memory_fts` in step. */
export class MemoryStore {
  readonly #database: MemoryDatabase;
  readonly #seen: SeenMemories;

  constructor(database: MemoryDatabase, seen: SeenMemories) {
    this.#database = database;
    this.#seen = seen;
  }

  isEmpty(): boolean {
    return this.#database.prepare('SELECT 1 FROM memories LIMIT 1').get() === undefined;
  }

  has({ project, target, content }: Pick<Memory, 'project' | 'target' | 'content'>): boolean {
    const known = this.#database
      .prepare('SELECT 1 FROM memories WHERE target = ? AND content = ? AND project IS ?')
      .get(target, content, project);
    return known !== undefined;
  }

  add({ project, target, category, content, failure_reason }: Omit<Memory, 'id' | 'created'>): void {
    this.#database
      .prepare(
        `INSERT INTO memories (project, target, category, content, failure_reason, created, last_referenced)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(project, target, category, content, failure_reason, today(), today());
    this.#seen.add(memoryWords({ content, failure_reason }));
  }

  /** The one memory of the target that holds the text, among those of the user and of the project. */
  findOne(target: MemoryTarget, text: string, project: string | undefined): Memory {
    const found = this.#database
      .prepare(
        `SELECT ${columns} FROM memories
         WHERE target = ? AND instr(content, ?) > 0 AND ${standing} ORDER BY id LIMIT 2`,
      )
      .all(target, text, project ?? null) as Memory[];
    const [memory, other] = found;
    if (!memory) throw new Error(`No memory of target "${target}" holds this text. Find it with memory_search first`);
    if (other) throw new Error(`Several memories of target "${target}" hold this text. Quote more of the one you mean`);
    return memory;
  }

  /** What is known of the user, and then of the project; the newest of each first. */
  listStanding(project: string | undefined): Memory[] {
    const found = this.#database
      .prepare(`SELECT ${columns} FROM memories WHERE ${standing} ORDER BY target = 'user' DESC, id DESC`)
      .all(project ?? null) as Memory[];
    return found.filter(this.#isSeen);
  }

  replace({ id, failure_reason }: Memory, content: string): void {
    this.#database
      .prepare('UPDATE memories SET content = ?, last_referenced = ? WHERE id = ?')
      .run(content, today(), id);
    this.#seen.add(memoryWords({ content, failure_reason }));
  }

  remove(id: number): void {
    this.#database.prepare('DELETE FROM memories WHERE id = ?').run(id);
  }

  /** Finds entries. Those that hold most words of the question come first, newer ones before older ones. */
  search(search: {
    query: string;
    /** Finds what is known of the user and of this project. */
    project: string | undefined;
    /** Finds what is known of all projects, too. */
    everywhere?: boolean;
    target?: MemoryTarget;
    category?: MemoryCategory;
    limit: number;
  }): Memory[] {
    const terms = searchTerms(search.query);
    if (terms.length === 0) return [];
    // The index knows runs of three characters and more; a shorter word is looked for in the texts themselves.
    const indexed = terms.filter((term) => [...term].length >= 3);
    const short = terms.filter((term) => !indexed.includes(term));
    const matches = [
      ...(indexed.length > 0 ? ['id IN (SELECT rowid FROM memory_fts WHERE memory_fts MATCH ?)'] : []),
      ...short.map(() => 'instr(lower(content), ?) > 0'),
    ];
    const phrases = indexed.map((term) => `"${term.replaceAll('"', '""')}"`).join(' OR ');
    const filters = (['target', 'category'] as const).filter((name) => search[name] !== undefined);
    const projects = search.everywhere ? [] : [search.project ?? null];
    const found = this.#database
      .prepare(
        `SELECT ${columns} FROM memories
         WHERE (${matches.join(' OR ')})${filters.map((name) => ` AND ${name} = ?`).join('')}
         ${search.everywhere ? '' : `AND ${standing}`}
         ORDER BY id DESC`,
      )
      .all(...(phrases ? [phrases] : []), ...short, ...filters.map((name) => search[name]), ...projects) as Memory[];
    const best = found
      .filter(this.#isSeen)
      .map((memory) => ({ memory, score: countTerms(memory.content, terms) }))
      .sort((left, right) => right.score - left.score)
      .slice(0, search.limit)
      .map(({ memory }) => memory);
    const touch = this.#database.prepare(
      'UPDATE memories SET last_referenced = ? WHERE id = ? AND last_referenced <> ?',
    );
    for (const { id } of best) touch.run(today(), id, today());
    return best;
  }

  /** What is known of the user belongs to no project, and comes with none. */
  #isSeen = (memory: Memory): boolean => memory.project === null || this.#seen.has(memoryWords(memory));
}

const memoryWords = ({ content, failure_reason }: Pick<Memory, 'content' | 'failure_reason'>): string =>
  failure_reason ? `${content}\n${failure_reason}` : content;

const today = (): string => new Date().toISOString().slice(0, 10);
