/*
 * Makes messages for transcript tests and writes them to a temporary file. The builders of
 * messages draw their times from one clock shared by the whole module, so build messages in the
 * order in which they should follow each other. `call` and `result` belong together when they are
 * given the same id.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import {
  type AgentMessage,
  type AssistantMessage,
  SessionManager,
  type ToolCallContent,
  type ToolResultMessage,
} from '../../../packages/agent-loop/index.js';
import type { GatewayAssistantMessage } from '../../gateway/pi-gateway-stream.js';

/**
 * Starts an hour back: at one second for each message, 3,600 of them fit before the moment of
 * loading. Nothing sets it back between tests.
 */
let time = Date.now() - 3_600_000;
/** Each one second after the last, and all before the transcript is written. */
const nextTime = () => {
  time += 1_000;
  return time;
};

export const question = (content: string): AgentMessage => ({ role: 'user', content, timestamp: nextTime() });

/** A text, or whatever an answer may consist of. */
export function answer(
  content: string | AssistantMessage['content'],
  changes: Partial<GatewayAssistantMessage> = {},
): GatewayAssistantMessage {
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 };
  return {
    role: 'assistant',
    api: 'openai-completions',
    provider: 'test',
    model: 'test',
    content: typeof content === 'string' ? [{ type: 'text', text: content }] : content,
    usage: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, totalTokens: 0, cost },
    stopReason: 'stop',
    timestamp: nextTime(),
    ...changes,
  };
}

/**
 * Only a part of an answer, hence without a time: wrap it, as in `answer([call('a')])`.
 */
export const call = (id: string, args: Record<string, unknown> = {}): ToolCallContent => ({
  type: 'toolCall',
  id,
  name: 'look',
  arguments: args,
});

/**
 * `changes` come last and win, even over `timestamp`, though the clock moves on all the same.
 */
export const result = (toolCallId: string, text: string, changes: Partial<ToolResultMessage> = {}): AgentMessage => ({
  role: 'toolResult',
  toolCallId,
  toolName: 'look',
  isError: false,
  timestamp: nextTime(),
  content: [{ type: 'text', text }],
  ...changes,
});

/** A transcript in a folder of its own, which goes with the test. */
export function openTranscript(...messages: AgentMessage[]) {
  const folder = mkdtempSync(join(tmpdir(), 'transcript-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'transcript.jsonl');
  const session = SessionManager.open(path, folder);
  for (const message of messages) session.appendMessage(message);
  return { path, session };
}
