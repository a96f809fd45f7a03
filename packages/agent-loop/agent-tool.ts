import type { ImageContent, TextContent, ToolCallContent } from './messages.js';
import type { Model } from './model.js';

export interface AgentToolResult {
  content: (TextContent | ImageContent)[];
  details?: unknown;
}

export interface AgentToolContext {
  cwd: string;
  model: Model;
  /** All calls of the turn. */
  calls: readonly ToolCallContent[];
}

export interface AgentTool {
  name: string;
  label: string;
  description: string;
  /** One line for a list of tools. */
  promptSnippet?: string;
  /** Rules of use. The model reads them below the description. */
  promptGuidelines?: string[];
  /** One such call makes the whole turn run in call order; otherwise the calls of a turn run side by side. */
  executionMode?: 'sequential';
  /** JSON schema. Checked before `execute`; a call that breaks it becomes an error result. */
  parameters: Record<string, unknown>;
  /** What it throws leaves it unchanged, so that wrappers can tell failures apart; the loop makes an error result of it. */
  execute(
    toolCallId: string,
    args: unknown,
    signal?: AbortSignal,
    onUpdate?: (partial: AgentToolResult) => void,
    context?: AgentToolContext,
  ): Promise<AgentToolResult>;
  /** Asked after each call, whatever came of it, for what else the model is to hear. */
  news?(): string | undefined;
}

/** The code of a call that was stopped, or never began. */
export const stoppedCode = 'ABORT_ERR';

/** Thrown by a tool that has done nothing yet: the model need not check what may have happened. */
export class ToolNotStartedError extends Error {
  override readonly name = 'ToolNotStartedError';
  readonly code = stoppedCode;
}

export const textResult = (text: string): AgentToolResult => ({ content: [{ type: 'text', text }] });
