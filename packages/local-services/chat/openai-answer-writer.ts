/*
 * Writes an answer in the form of the OpenAI-completions protocol, either as a stream or as one
 * body. For a stream, `begin` comes first, then `write` for each piece in order, then `end`;
 * `whole` does the work of all three at once. The counts of calls and tokens build up between
 * these methods, so one writer serves one answer.
 */
import type { LocalBilling } from '../service-script.js';
import { type AnswerPiece, joinPieces } from './answer-pieces.js';
import type { AnswerHead, AnswerWriter } from './answer-writer.js';

export class OpenAIAnswerWriter implements AnswerWriter {
  readonly #head: AnswerHead;
  /**
   * Made once per writer, because all chunks of a stream must carry the same id.
   */
  readonly #id = `chatcmpl-${crypto.randomUUID()}`;
  #callCount = 0;
  #outputTokens = 0;

  constructor(head: AnswerHead) {
    this.#head = head;
  }

  begin(): object[] {
    // The first chunk names the role, with empty content, before any piece is written.
    return [this.#chunk({ role: 'assistant', content: '' })];
  }

  write(piece: AnswerPiece): object[] {
    // Each piece counts as one token, however long it is, so the usage is an estimate.
    this.#outputTokens += 1;
    if ('text' in piece) return [this.#chunk({ content: piece.text })];
    if ('thinking' in piece) return [this.#chunk({ reasoning_content: piece.thinking })];
    if ('call' in piece) {
      // The index is taken before the count goes up: the first call gets 0 and leaves the count at
      // 1, and its arguments then find it again as 1 - 1 = 0.
      const call = { index: this.#callCount, id: piece.call.id, type: 'function' };
      this.#callCount += 1;
      return [this.#chunk({ tool_calls: [{ ...call, function: { name: piece.call.name, arguments: '' } }] })];
    }
    // Arguments belong to the call opened last, so a call piece must come first; with none, the
    // index would be -1.
    const call = { index: this.#callCount - 1, function: { arguments: piece.argumentText } };
    return [this.#chunk({ tool_calls: [call] })];
  }

  /**
   * Two chunks close the stream: one gives the finish reason, the other has no choices and carries
   * the usage and the bill.
   */
  end(billing?: LocalBilling): object[] {
    return [
      this.#chunk({}, this.#callCount > 0 ? 'tool_calls' : 'stop'),
      { ...this.#envelope('chat.completion.chunk'), choices: [], usage: this.#usage(), ...billed(billing) },
    ];
  }

  whole(pieces: readonly AnswerPiece[], billing?: LocalBilling): object {
    const blocks = joinPieces(pieces);
    // Set to the number of pieces before `#usage` reads it, so three pieces count as 3 here just
    // as they do in a stream.
    this.#outputTokens = pieces.length;
    const textOf = (kind: string) =>
      blocks.flatMap((block) => ('text' in block && block.kind === kind ? block.text : []));
    const tool_calls = blocks.flatMap((block) =>
      block.kind === 'call'
        ? [{ id: block.id, type: 'function', function: { name: block.name, arguments: block.argumentText } }]
        : [],
    );
    // Text and thinking are joined separately. Without any text, `content` is `null`, and members
    // for absent thinking or calls are left out.
    const message = {
      role: 'assistant',
      content: textOf('text').join('') || null,
      ...(textOf('thinking').length > 0 ? { reasoning_content: textOf('thinking').join('') } : {}),
      ...(tool_calls.length > 0 ? { tool_calls } : {}),
    };
    const finish_reason = tool_calls.length > 0 ? 'tool_calls' : 'stop';
    const choices = [{ index: 0, message, finish_reason }];
    return { ...this.#envelope('chat.completion'), choices, usage: this.#usage(), ...billed(billing) };
  }

  /**
   * `finish_reason` stays `null` until the chunk from `end`, which tells the client that more is
   * to come.
   */
  #chunk(delta: object, finish_reason: string | null = null): object {
    return { ...this.#envelope('chat.completion.chunk'), choices: [{ index: 0, delta, finish_reason }] };
  }

  #envelope(object: string): object {
    // The protocol counts `created` in whole seconds, while `Date.now()` gives milliseconds.
    return { id: this.#id, object, created: Math.floor(Date.now() / 1_000), model: this.#head.model };
  }

  #usage(): object {
    const { inputTokens } = this.#head;
    return {
      prompt_tokens: inputTokens,
      completion_tokens: this.#outputTokens,
      total_tokens: inputTokens + this.#outputTokens,
    };
  }
}

/**
 * Spreading an empty object adds no member, so without a bill the key is missing altogether rather
 * than `undefined`.
 */
const billed = (billing?: LocalBilling) => (billing ? { ambrel_billing: billing } : {});
