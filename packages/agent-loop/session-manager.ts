import {
  closeSync,
  existsSync,
  fstatSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import type { AgentMessage, AssistantMessage, UserMessage } from './messages.js';
import {
  type TranscriptCompaction,
  type TranscriptEntry,
  TranscriptReader,
  type TranscriptSession,
  type TranscriptSteering,
  transcriptBranch,
  transcriptFormat,
  transcriptLeafId,
} from './transcript.js';
import { transcriptLines } from './transcript-lines.js';

/** One conversation's transcript. What an append answers is on disk: a tool may only run once its call is. */
export class SessionManager {
  readonly #path: string;
  readonly #folder: string;
  readonly #entries: TranscriptEntry[];
  #leafId: string | undefined;

  /** Makes the folder; the first append makes the file. `folder` takes branched copies. */
  static open(transcriptPath: string, folder: string): SessionManager {
    mkdirSync(dirname(transcriptPath), { recursive: true });
    return new SessionManager(transcriptPath, folder);
  }

  private constructor(path: string, folder: string) {
    this.#path = path;
    this.#folder = folder;
    this.#entries = existsSync(path) ? readEntries(path) : [];
    this.#leafId = transcriptLeafId(this.#entries);
  }

  activeBranch(): TranscriptEntry[] {
    return transcriptBranch(this.#entries, this.#leafId);
  }

  /** The whole file, in its order. */
  entries(): TranscriptEntry[] {
    return [...this.#entries];
  }

  leafId(): string | undefined {
    return this.#leafId;
  }

  /** The next append follows that entry; what followed it so far stays in the file as a branch of its own. */
  branchAt(entryId: string): void {
    if (transcriptBranch(this.#entries, entryId).length === 0) {
      throw new Error(`The transcript has no entry ${entryId} to branch at`);
    }
    this.#leafId = entryId;
  }

  /** Answers the entry's id; the entry is the new leaf. */
  appendMessage(message: AgentMessage): string {
    return this.#appendLeaf({ ...this.#next('message'), message });
  }

  appendCompaction(
    compaction: Pick<TranscriptCompaction, 'summary' | 'firstKeptEntryId' | 'keptWordIds' | 'tokensBefore'>,
  ): string {
    return this.#appendLeaf({ ...this.#next('compaction'), ...compaction });
  }

  /** Keeps a text for the agent until `deliverSteering`, also when the application stops before. */
  appendSteering(message: UserMessage): void {
    this.#append({ ...this.#next('steering'), message });
  }

  /** What the user has said in the active branch, and what waits to be delivered into it. */
  userMessages(): UserMessage[] {
    const said = this.activeBranch().flatMap((entry) => (entry.type === 'message' ? entry.message : []));
    const waiting = this.#waitingSteering().map(({ message }) => message);
    return [...said.filter((message) => message.role === 'user'), ...waiting];
  }

  /** The answer with which the agent has ended its work; nothing when there is more for it to read or to do. */
  finalAnswer(): AssistantMessage | undefined {
    const last = this.activeBranch().at(-1);
    if (last?.type !== 'message' || last.message.role !== 'assistant' || last.message.stopReason !== 'stop')
      return undefined;
    return this.#waitingSteering().length === 0 ? last.message : undefined;
  }

  /** Makes the waiting texts part of the conversation, in their order. */
  deliverSteering(): UserMessage[] {
    const waiting = this.#waitingSteering();
    for (const { id, message } of waiting) {
      this.#appendLeaf({ ...this.#next('message'), message, steeringId: id });
    }
    return waiting.map((entry) => entry.message);
  }

  /** Whether a text waits for `deliverSteering`. */
  hasWaitingSteering(): boolean {
    return this.#waitingSteering().length > 0;
  }

  /** Sets the waiting texts aside: they are never delivered. */
  withdrawSteering(): void {
    const steeringIds = this.#waitingSteering().map(({ id }) => id);
    if (steeringIds.length > 0) this.#append({ ...this.#next('withdrawal'), steeringIds });
  }

  appendRecord(record: unknown): void {
    this.#append({ ...this.#next('record'), record });
  }

  records(): unknown[] {
    return this.#entries.flatMap((entry) => (entry.type === 'record' ? [entry.record] : []));
  }

  /** Writes the branch that ends in the entry, all records and the texts that wait to a new file in the folder; answers its path. */
  writeBranchedCopy(leafId: string): string | undefined {
    const branch = transcriptBranch(this.#entries, leafId);
    if (branch.length === 0) return undefined;
    const header = newHeader();
    const records = this.#entries.filter(({ type }) => type === 'record');
    const path = join(this.#folder, `${header.timestamp.replace(/[:.]/g, '-')}_${header.id}.jsonl`);
    mkdirSync(this.#folder, { recursive: true });
    try {
      writeFlushed(path, 'wx', () => [header, ...branch, ...records, ...this.#waitingSteering()].map(line));
    } catch (error) {
      rmSync(path, { force: true });
      throw error;
    }
    return path;
  }

  #waitingSteering(): TranscriptSteering[] {
    const settled = new Set(
      this.#entries.flatMap((entry) => {
        if (entry.type === 'withdrawal') return entry.steeringIds;
        return (entry.type === 'message' && entry.steeringId) || [];
      }),
    );
    return this.#entries.filter((entry) => entry.type === 'steering').filter(({ id }) => !settled.has(id));
  }

  #next<Type extends TranscriptEntry['type']>(type: Type) {
    const timestamp = new Date().toISOString();
    return { type, id: crypto.randomUUID() as string, parentId: this.#leafId ?? null, timestamp };
  }

  #appendLeaf(entry: TranscriptEntry): string {
    this.#append(entry);
    this.#leafId = entry.id;
    return entry.id;
  }

  #append(entry: TranscriptEntry): void {
    // Made anew, the folder would be a second project at the place of one that was moved while the agent worked.
    if (!existsSync(dirname(this.#path))) {
      throw Object.assign(new Error('Project working directory is unavailable'), { code: 'ENOENT' });
    }
    const added = [entry];
    writeFlushed(this.#path, 'a+', (file) => {
      const { size } = fstatSync(file);
      if (size === 0) added.unshift(newHeader());
      // After a torn line the entry begins a new one, or it would be lost with it.
      const isTorn = size > 0 && !endsWithLineBreak(file, size);
      return [(isTorn ? '\n' : '') + added.map(line).join('')];
    });
    this.#entries.push(...added);
  }
}

const line = (entry: TranscriptEntry): string => `${JSON.stringify(entry)}\n`;

/** A header without the working folder: transcripts lie in project folders, which users pass on. */
const newHeader = (): TranscriptSession => ({
  type: 'session',
  id: crypto.randomUUID(),
  parentId: null,
  timestamp: new Date().toISOString(),
  format: transcriptFormat,
});

function readEntries(path: string): TranscriptEntry[] {
  const reader = new TranscriptReader();
  const entries: TranscriptEntry[] = [];
  const file = openSync(path, 'r');
  try {
    for (const { text } of transcriptLines(file)) {
      const entry = text.trim() && reader.read(text);
      if (entry) entries.push(entry);
    }
  } finally {
    closeSync(file);
  }
  return entries;
}

/** The texts are written one by one: together they can be longer than any text. */
function writeFlushed(path: string, flags: string, texts: (file: number) => string[]): void {
  const file = openSync(path, flags);
  try {
    for (const text of texts(file)) writeFileSync(file, text);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

function endsWithLineBreak(file: number, size: number): boolean {
  const last = Buffer.alloc(1);
  readSync(file, last, 0, 1, size - 1);
  return last[0] === 0x0a;
}
