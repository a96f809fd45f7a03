/*
 * Tells an answer as the events of Anthropic's Messages API, or as one finished message. For a
 * stream, begin comes first, then write for each piece, then end; whole stands alone. Pieces carry
 * no block limits, so the writer remembers which kind of block is open, and closes and opens
 * blocks as the kind changes. One writer serves one answer, since its counters are not set back.
 */
import type { LocalBilling } from '../service-script.js';
import { type AnswerBlock, type AnswerPiece, callArguments, joinPieces } from './answer-pieces.js';
import type { AnswerHead, AnswerWriter } from './answer-writer.js';

/** Thinking without a signature would not be sent back in the next request. */
const signature = 'local';

export class AnthropicAnswerWriter implements AnswerWriter {
  readonly #head: AnswerHead;
  #block: AnswerBlock['kind'] | undefined;
  /**
   * Raised before each block starts, so the first one gets 0.
   */
  #index = -1;
  #calls = false;
  /**
   * Counts pieces, each of which stands for one token.
   */
  #outputTokens = 0;

  constructor(head: AnswerHead) {
    this.#head = head;
  }

  begin(): object[] {
    return [{ type: 'message_start', message: this.#message([], null) }];
  }

  write(piece: AnswerPiece): object[] {
    this.#outputTokens += 1;
    if ('call' in piece) {
      this.#calls = true;
      // A call opens a block of its own even right after another call, whereas text and thinking
      // continue a block of their kind. The input starts empty and follows as JSON text.
      return this.#startBlock('call', { type: 'tool_use', ...piece.call, input: {} });
    }
    // Opens no block, so the piece with the call must have come before.
    if ('argumentText' in piece) return [this.#delta({ type: 'input_json_delta', partial_json: piece.argumentText })];
    if ('thinking' in piece) {
      const start =
        this.#block === 'thinking'
          ? []
          : this.#startBlock('thinking', { type: 'thinking', thinking: '', signature: '' });
      return [...start, this.#delta({ type: 'thinking_delta', thinking: piece.thinking })];
    }
    const start = this.#block === 'text' ? [] : this.#startBlock('text', { type: 'text', text: '' });
    return [...start, this.#delta({ type: 'text_delta', text: piece.text })];
  }

  end(billing?: LocalBilling): object[] {
    // One call anywhere in the answer is enough for tool_use, even when text follows it.
    const delta = { stop_reason: this.#calls ? 'tool_use' : 'end_turn', stop_sequence: null };
    return [
      ...this.#endBlock(),
      { type: 'message_delta', delta, usage: { output_tokens: this.#outputTokens }, ...billed(billing) },
      { type: 'message_stop' },
    ];
  }

  whole(pieces: readonly AnswerPiece[], billing?: LocalBilling): object {
    const blocks = joinPieces(pieces);
    // Must be set before the message is built, which reads it for the usage.
    this.#outputTokens = pieces.length;
    const calls = blocks.some(({ kind }) => kind === 'call');
    return { ...this.#message(blocks.map(contentBlock), calls ? 'tool_use' : 'end_turn'), ...billed(billing) };
  }

  #message(content: object[], stop_reason: string | null): object {
    const usage = { input_tokens: this.#head.inputTokens, output_tokens: this.#outputTokens };
    const id = `msg_${crypto.randomUUID()}`;
    return { id, type: 'message', role: 'assistant', model: this.#head.model, content, stop_reason, usage };
  }

  #startBlock(kind: AnswerBlock['kind'], content_block: object): object[] {
    // Comes before the index is raised, because the closing events belong to the old block. When
    // text follows thinking, the signature and the stop carry index 0 and the new start carries 1.
    const ended = this.#endBlock();
    this.#block = kind;
    this.#index += 1;
    return [...ended, { type: 'content_block_start', index: this.#index, content_block }];
  }

  #endBlock(): object[] {
    // Nothing is open before the first block, nor at the end of an answer without pieces.
    if (!this.#block) return [];
    // The signature is the last delta of a thinking block, so it has to precede the stop.
    const signed = this.#block === 'thinking' ? [this.#delta({ type: 'signature_delta', signature })] : [];
    this.#block = undefined;
    return [...signed, { type: 'content_block_stop', index: this.#index }];
  }

  #delta(delta: object): object {
    return { type: 'content_block_delta', index: this.#index, delta };
  }
}

function contentBlock(block: AnswerBlock): object {
  if (block.kind === 'text') return { type: 'text', text: block.text };
  if (block.kind === 'thinking') return { type: 'thinking', thinking: block.text, signature };
  // Here the input is an object and not JSON text. Arguments that give no record become an empty
  // one.
  return { type: 'tool_use', id: block.id, name: block.name, input: callArguments(block.argumentText) };
}

/**
 * Without billing the member is left out altogether, not sent as null.
 */
const billed = (billing?: LocalBilling) => (billing ? { ambrel_billing: billing } : {});
