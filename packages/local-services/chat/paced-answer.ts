/*
 * Sends the pieces of a chat answer to the client, gathered into one body or as server-sent
 * events. Both ways read from the same paced generator, so scripted delays and breaks act on a
 * whole answer as well as on a streamed one. The bill is asked for only after the last piece has
 * come through.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { breakOff } from '../http/broken-connection.js';
import type { ServiceAnswer } from '../http/service-route.js';
import type { ChatScript, LocalBilling } from '../service-script.js';
import type { AnswerPiece } from './answer-pieces.js';
import { createAnswerWriter } from './answer-writer.js';
import type { ChatProtocol, ChatRequest } from './chat-request.js';

export type AnswerPieces = Iterable<AnswerPiece> | AsyncIterable<AnswerPiece>;

export interface PacedAnswer {
  protocol: ChatProtocol;
  chat: ChatRequest;
  pieces: AnswerPieces;
  pacing: Omit<ChatScript, 'parts' | 'billing'>;
  /** Charges for the answer once it is whole. */
  bill(): LocalBilling | undefined;
  gone: AbortSignal;
}

/** The answer as the client wants it, in one body or event by event. */
export async function answerInPieces(answer: PacedAnswer): Promise<ServiceAnswer> {
  const { protocol, chat, bill } = answer;
  const writer = createAnswerWriter(protocol, { model: chat.model, inputTokens: inputTokens(chat) });
  const pieces = pace(answer);
  if (!chat.stream) {
    const whole: AnswerPiece[] = [];
    for await (const piece of pieces) whole.push(piece);
    return { body: writer.whole(whole, bill()) };
  }
  async function* events(): AsyncGenerator<string> {
    yield eventText(writer.begin());
    for await (const piece of pieces) yield eventText(writer.write(piece));
    yield eventText(writer.end(bill()));
    // This end marker is not JSON, so it cannot go through `eventText`.
    if (protocol === 'openai-completions') yield 'data: [DONE]\n\n';
  }
  return { headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' }, body: events() };
}

/** Lets the pieces through at the wanted pace, as far as they are to come. */
async function* pace({ pieces, pacing, gone }: PacedAnswer): AsyncGenerator<AnswerPiece> {
  const { eventDelayMs, cutAfterEvents, hangAfterEvents } = pacing;
  // Counts pieces passed on, not protocol events: the writer may turn one piece into several.
  let events = 0;
  // With `cutAfterEvents` at 2, two pieces go out and the break comes before the third and its
  // delay. At 0 it comes before the first piece, and an undefined limit never equals the count.
  const checkEnd = async () => {
    if (events === cutAfterEvents) await breakOff('disconnect', gone);
    if (events === hangAfterEvents) await breakOff('hang', gone);
  };
  for await (const piece of pieces) {
    await checkEnd();
    // Aborting `gone` rejects the pause at once instead of letting it run out.
    if (eventDelayMs) await pause(eventDelayMs, undefined, { signal: gone });
    yield piece;
    events += 1;
  }
  // Catches a limit equal to the number of pieces, which the loop ends without checking.
  await checkEnd();
}

const eventText = (events: readonly object[]): string =>
  events
    .map((event) => `${'type' in event ? `event: ${event.type}\n` : ''}data: ${JSON.stringify(event)}\n\n`)
    .join('');

/** About four characters make a token. */
const inputTokens = ({ system, turns }: ChatRequest): number =>
  Math.ceil((system.length + turns.reduce((length, { text }) => length + text.length, 0)) / 4);
