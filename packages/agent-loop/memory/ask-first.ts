import type { AgentToolResult } from '../agent-tool.js';

/** What the user must know of before it happens: it outlives the conversation, or reaches beyond its project. */
export interface MemoryQuestion {
  toolCallId: string;
  toolName: string;
  /** What the words will be known of or kept as, or `otherProjects` where they are looked for. */
  about: 'user' | 'project' | 'procedure' | 'otherProjects';
  words: string;
  signal?: AbortSignal;
}

/** Acts when the user agrees, and fails otherwise. */
export type AskFirst = (question: MemoryQuestion, act: () => Promise<AgentToolResult>) => Promise<AgentToolResult>;

/** Stands for every project, where one can be named. */
export const allProjects = 'all';
