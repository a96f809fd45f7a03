import type { LocalBilling } from '../service-script.js';
import type { AnswerPiece } from './answer-pieces.js';
import { AnthropicAnswerWriter } from './anthropic-answer-writer.js';
import type { ChatProtocol } from './chat-request.js';
import { OpenAIAnswerWriter } from './openai-answer-writer.js';

export interface AnswerHead {
  model: string;
  /** Tokens that the request counted as. */
  inputTokens: number;
}

/** Tells one answer in the words of a wire protocol: each step gives the data of the events that it causes. */
export interface AnswerWriter {
  begin(): object[];
  write(piece: AnswerPiece): object[];
  end(billing?: LocalBilling): object[];
  /** Answers in one body, in place of the steps above. */
  whole(pieces: readonly AnswerPiece[], billing?: LocalBilling): object;
}

export const createAnswerWriter = (protocol: ChatProtocol, head: AnswerHead): AnswerWriter =>
  protocol === 'anthropic-messages' ? new AnthropicAnswerWriter(head) : new OpenAIAnswerWriter(head);
