import type { AgentTool } from './agent-tool.js';
import type { AssistantMessageStream } from './assistant-message-stream.js';
import type { AgentMessage } from './messages.js';

export type ThinkingLevel = 'off' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh' | 'max';

/** Tokens that a model may think with, by level. */
export type ThinkingBudgets = Partial<Record<ThinkingLevel, number>>;

export type WireProtocol = 'anthropic-messages' | 'openai-completions';

/** Where a model's service departs from its protocol. */
export interface ModelCompatibility {
  supportsStore: boolean;
  supportsDeveloperRole: boolean;
  supportsReasoningEffort: boolean;
  maxTokensField: 'max_tokens' | 'max_completion_tokens';
  supportsLongCacheRetention: boolean;
  /** The service refuses a history whose assistant messages came back without their thinking. */
  requiresReasoningContentOnAssistantMessages: boolean;
  /** The model thinks without signing; its thinking goes back with an empty signature. */
  allowEmptySignature?: true;
  /** The model takes a thinking effort in place of a token budget. */
  forceAdaptiveThinking?: true;
  /** `false`: the finish reason says nothing; the answer's content decides how it ended. */
  supportsFinishReason?: boolean;
}

export interface ModelDefinition {
  id: string;
  name: string;
  /** Default: the provider's. */
  api?: string;
  reasoning: boolean;
  /** The level to ask for in place of each level; `null` where the model has none. */
  thinkingLevelMap?: Record<ThinkingLevel, ThinkingLevel | null>;
  input: ('text' | 'image')[];
  /** Prices per million tokens. */
  cost: { input: number; output: number; cacheRead: number; cacheWrite: number };
  contextWindow: number;
  maxTokens: number;
  compat: ModelCompatibility;
}

export interface Model extends ModelDefinition {
  api: string;
  provider: string;
  baseUrl: string;
}

export interface ModelContext {
  systemPrompt: string;
  messages: readonly AgentMessage[];
  tools: readonly Pick<AgentTool, 'name' | 'description' | 'parameters'>[];
}

export interface StreamOptions {
  apiKey?: string;
  /** Win over the headers that the protocol sets. */
  headers?: Record<string, string>;
  fetch?: typeof fetch;
  signal?: AbortSignal;
  maxTokens?: number;
  thinkingLevel?: ThinkingLevel;
  thinkingBudgets?: ThinkingBudgets;
  /** `none`: the model knows the tools and answers in words all the same. */
  toolChoice?: 'none';
  /** How long the service may stay silent, before its answer and in the middle of it. */
  timeoutMs?: number;
}

export type StreamFunction = (model: Model, context: ModelContext, options?: StreamOptions) => AssistantMessageStream;
