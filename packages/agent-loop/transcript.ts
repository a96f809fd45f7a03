import type { AgentMessage, UserMessage } from './messages.js';

export const transcriptFormat = 'pi-jsonl-v1';

/** The first line of a transcript. */
export interface TranscriptSession {
  type: 'session';
  id: string;
  parentId: null;
  timestamp: string;
  format: typeof transcriptFormat;
}

export interface TranscriptMessage {
  type: 'message';
  id: string;
  parentId: string | null;
  timestamp: string;
  message: AgentMessage;
  /** The steering entry that this message delivers. */
  steeringId?: string;
}

/** A summary that the model reads in place of what came before the first kept entry. */
export interface TranscriptCompaction {
  type: 'compaction';
  id: string;
  parentId: string | null;
  timestamp: string;
  summary: string;
  firstKeptEntryId: string;
  /** Earlier messages that the model still reads word for word, behind the summary. */
  keptWordIds?: string[];
  tokensBefore: number;
}

/**
 * A text that was accepted while the agent worked, and waits to be delivered as a message. It stands beside the branch:
 * tool results that arrive meanwhile still follow their call directly.
 */
export interface TranscriptSteering {
  type: 'steering';
  id: string;
  parentId: string | null;
  timestamp: string;
  message: UserMessage;
}

/** Steering that is never delivered: the user has stopped the agent before it heard of it. */
export interface TranscriptWithdrawal {
  type: 'withdrawal';
  id: string;
  parentId: string | null;
  timestamp: string;
  steeringIds: string[];
}

/** What the application keeps with the conversation. It stands beside the branch, and neither model nor user reads it. */
export interface TranscriptRecord {
  type: 'record';
  id: string;
  parentId: string | null;
  timestamp: string;
  record: unknown;
}

/** One line of a transcript. Entries form a tree through `parentId`. */
export type TranscriptEntry =
  | TranscriptSession
  | TranscriptMessage
  | TranscriptCompaction
  | TranscriptSteering
  | TranscriptWithdrawal
  | TranscriptRecord;

type BranchEntry = TranscriptMessage | TranscriptCompaction;

/** The others stand beside the branches. */
export const isBranchEntry = (entry: TranscriptEntry): entry is BranchEntry =>
  entry.type !== 'session' && entry.type !== 'steering' && entry.type !== 'withdrawal' && entry.type !== 'record';

/** Reads a transcript line by line, in the order of its file. */
export class TranscriptReader {
  readonly #ids = new Set<string>();
  /** The last entry of a branch so far. */
  #leafId: string | undefined;
  /** The leaf before the latest line that nobody can read: a crash or a failing disk may have torn it. */
  #leafBeforeDamage: string | undefined;

  /** Nothing for a damaged line. */
  read(line: string): TranscriptEntry | undefined {
    const entry = parseEntry(line);
    if (!entry) {
      this.#leafBeforeDamage = this.#leafId;
      return undefined;
    }
    if (!isBranchEntry(entry)) return entry;
    // What followed a lost entry goes on from the one before it, or all that came earlier would be lost as well.
    const hasLostParent = entry.parentId && !this.#ids.has(entry.parentId);
    if (hasLostParent && this.#leafBeforeDamage) entry.parentId = this.#leafBeforeDamage;
    this.#ids.add(entry.id);
    this.#leafId = entry.id;
    return entry;
  }
}

/** A damaged line costs the conversation that line only. */
export function parseTranscriptEntries(text: string): TranscriptEntry[] {
  const reader = new TranscriptReader();
  return text.split('\n').flatMap((line) => (line.trim() && reader.read(line)) || []);
}

function parseEntry(line: string): TranscriptEntry | undefined {
  try {
    const value: unknown = JSON.parse(line);
    return isEntry(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

function isEntry(value: unknown): value is TranscriptEntry {
  if (typeof value !== 'object' || value === null) return false;
  const { type, id, message } = value as {
    type?: unknown;
    id?: unknown;
    message?: { role?: unknown; content?: unknown };
  };
  if (typeof type !== 'string' || typeof id !== 'string') return false;
  if (type !== 'message' && type !== 'steering') return true;
  return typeof message?.role === 'string' && (typeof message.content === 'string' || Array.isArray(message.content));
}

/** The branch that ends in the entry, root first, without the header. Stops at a cycle or an unknown parent. */
export function transcriptBranch(entries: readonly TranscriptEntry[], leafId: string | undefined): TranscriptEntry[] {
  const byId = new Map(entries.filter((entry) => entry.type !== 'session').map((entry) => [entry.id, entry]));
  const branch: TranscriptEntry[] = [];
  for (let id: string | null | undefined = leafId; id; ) {
    const entry = byId.get(id);
    if (!entry) break;
    byId.delete(id);
    branch.push(entry);
    id = entry.parentId;
  }
  return branch.reverse();
}

/** Where the conversation goes on when the file is opened. */
export const transcriptLeafId = (entries: readonly TranscriptEntry[]): string | undefined =>
  entries.findLast(isBranchEntry)?.id;

/** The branch that the conversation goes on with, root first, without the header. */
export function activeTranscriptBranch(entries: readonly TranscriptEntry[]): TranscriptEntry[] {
  return transcriptBranch(entries, transcriptLeafId(entries));
}
