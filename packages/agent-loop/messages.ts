/**
 * What a conversation consists of. Transcripts hold these records as they are, so members may be added but never
 * renamed. All timestamps are epoch milliseconds.
 */
export interface TextContent {
  type: 'text';
  text: string;
}

export interface ImageContent {
  type: 'image';
  /** Base64. */
  data: string;
  mimeType: string;
}

export interface ThinkingContent {
  type: 'thinking';
  thinking: string;
  /** The service's proof that the text is its own; it wants it back with the text. */
  signature?: string;
  /** The service keeps this thinking to itself: `signature` holds it encrypted, `thinking` is empty. */
  redacted?: true;
}

export interface ToolCallContent {
  type: 'toolCall';
  id: string;
  name: string;
  arguments: Record<string, unknown>;
  /** What the model sent in place of a JSON object. Such a call is answered with an error and never run. */
  malformedArguments?: string;
}

export interface TokenUsage {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  totalTokens: number;
  cost: { input: number; output: number; cacheRead: number; cacheWrite: number; total: number };
}

export interface UserMessage {
  role: 'user';
  content: string | (TextContent | ImageContent)[];
  timestamp: number;
}

/** Members that a stream function adds are kept and stored with the message. */
export interface AssistantMessage {
  role: 'assistant';
  content: (TextContent | ImageContent | ThinkingContent | ToolCallContent)[];
  api: string;
  provider: string;
  model: string;
  usage: TokenUsage;
  stopReason: 'stop' | 'length' | 'toolUse' | 'error' | 'aborted';
  errorMessage?: string;
  timestamp: number;
}

export interface ToolResultMessage {
  role: 'toolResult';
  toolCallId: string;
  toolName: string;
  content: (TextContent | ImageContent)[];
  details?: unknown;
  isError: boolean;
  timestamp: number;
}

export type AgentMessage = UserMessage | AssistantMessage | ToolResultMessage;

/** The readable text of a message: no thinking, no tool calls, no images. */
export function messageText({ content }: Pick<AgentMessage, 'content'>): string {
  if (typeof content === 'string') return content;
  return content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n');
}

export function toolCallsOf(message: AgentMessage): ToolCallContent[] {
  if (message.role !== 'assistant') return [];
  return message.content.filter((part) => part.type === 'toolCall');
}
