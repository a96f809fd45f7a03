import type { AgentMessage, UserMessage } from './messages.js';
import { promptElement } from './prompt-element.js';
import type { TranscriptCompaction, TranscriptEntry, TranscriptMessage } from './transcript.js';

/** What the model reads of a branch: the latest summary, if there is one, and the messages that still stand as they are. */
export interface ModelView {
  compaction?: TranscriptCompaction;
  messages: TranscriptMessage[];
  /** How many of the messages were there when the summary was made. */
  keptCount: number;
}

export function modelView(branch: readonly TranscriptEntry[]): ModelView {
  const isMessage = (entry: TranscriptEntry) => entry.type === 'message';
  const at = branch.findLastIndex((entry) => entry.type === 'compaction');
  const compaction = branch[at];
  if (compaction?.type !== 'compaction') return { messages: branch.filter(isMessage), keptCount: 0 };
  const firstKept = branch.findIndex((entry) => entry.id === compaction.firstKeptEntryId);
  // Its line may be damaged. Then the whole branch is kept: better condensed once more than lost.
  const words = new Set(compaction.keptWordIds);
  const kept = branch
    .slice(0, at)
    .filter((entry, index) => index >= firstKept || words.has(entry.id))
    .filter(isMessage);
  return { compaction, messages: [...kept, ...branch.slice(at).filter(isMessage)], keptCount: kept.length };
}

export function viewedMessages({ compaction, messages }: ModelView): AgentMessage[] {
  const summary = compaction ? [summaryMessage(compaction)] : [];
  return [...summary, ...messages.map((entry) => entry.message)];
}

function summaryMessage({ summary, timestamp }: TranscriptCompaction): UserMessage {
  const content = `The earlier part of this conversation was condensed into this summary:\n\n${promptElement('summary', summary)}`;
  return { role: 'user', content, timestamp: Date.parse(timestamp) };
}
