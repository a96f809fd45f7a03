import { setTimeout as pause } from 'node:timers/promises';
import type { Account } from '../account/account.js';
import type { SignIns } from '../account/sign-ins.js';
import { breakOff } from '../http/broken-connection.js';
import type { ServiceAnswer, ServiceRequest, ServiceRoute } from '../http/service-route.js';
import type { ChatScript } from '../service-script.js';
import { type AnswerPiece, piecesOf } from './answer-pieces.js';
import { createAnswerWriter } from './answer-writer.js';
import { type ChatProtocol, type ChatRequest, readChatRequest } from './chat-request.js';
import type { ModelCatalog } from './model-catalog.js';

/**
 * Whoever thinks up the answers: the simple rules, or a model server of the user's own. Either operation may fail with a
 * `ModelRefusal`.
 */
export interface ChatModel {
  catalog(): Promise<ModelCatalog>;
  answer(request: ChatRequest, gone: AbortSignal): Promise<Iterable<AnswerPiece> | AsyncIterable<AnswerPiece>>;
}

export class ModelRefusal extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export interface ModelGatewayOptions {
  account: Account;
  signIns: SignIns;
  model: ChatModel;
  /** The pause before each word of an ordinary answer. */
  wordDelayMs: number;
}

const pointsPerAnswer = 1;

type Pacing = Omit<ChatScript, 'parts'>;

export function modelGatewayRoutes({ account, signIns, model, wordDelayMs }: ModelGatewayOptions): ServiceRoute[] {
  const obstacle = ({ headers }: ServiceRequest): ServiceAnswer | undefined => {
    if (!signIns.admits(headers.authorization)) return refusal(401, 'The access token is invalid or has expired');
    return undefined;
  };

  const chat = (protocol: ChatProtocol, path: string): ServiceRoute => ({
    service: 'chat',
    method: 'POST',
    path,
    play: (request, { chat: script }) =>
      script && reply(protocol, request, readChatRequest(protocol, request.body), piecesOf(script.parts), script),
    async answer(request) {
      const refused = obstacle(request);
      if (refused) return refused;
      if (account.balance !== null && account.balance <= 0) {
        return refusal(402, 'Insufficient quota: the account has no power points left');
      }
      const wish = readChatRequest(protocol, request.body);
      if (!wish.model || wish.turns.length === 0) return refusal(400, 'A request needs `model` and `messages`');
      return orRefusal(async () => {
        const pieces = await model.answer(wish, request.gone);
        return reply(protocol, request, wish, pieces, { eventDelayMs: wordDelayMs });
      });
    },
  });

  async function reply(
    protocol: ChatProtocol,
    { headers, gone }: ServiceRequest,
    wish: ChatRequest,
    pieces: Iterable<AnswerPiece> | AsyncIterable<AnswerPiece>,
    pacing: Pacing,
  ): Promise<ServiceAnswer> {
    const writer = createAnswerWriter(protocol, { model: wish.model, inputTokens: inputTokens(wish) });
    const bill = () =>
      headers['x-ambrel-billing-version'] === '1' ? account.bill(pointsPerAnswer, pacing.billing) : undefined;
    const paced = pace(pieces, pacing, gone);
    if (!wish.stream) {
      const whole: AnswerPiece[] = [];
      for await (const piece of paced) whole.push(piece);
      return { body: writer.whole(whole, bill()) };
    }
    async function* events(): AsyncGenerator<string> {
      yield eventText(writer.begin());
      for await (const piece of paced) yield eventText(writer.write(piece));
      yield eventText(writer.end(bill()));
      if (protocol === 'openai-completions') yield 'data: [DONE]\n\n';
    }
    return { headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' }, body: events() };
  }

  return [
    {
      service: 'model-catalog',
      method: 'GET',
      path: '/v1/llm/models',
      answer: (request) => obstacle(request) ?? orRefusal(async () => ({ body: await model.catalog() })),
    },
    chat('openai-completions', '/v1/llm/chat/completions'),
    chat('anthropic-messages', '/v1/llm/v1/messages'),
    chat('anthropic-messages', '/v1/llm/messages'),
  ];
}

/** Lets the pieces through at the wanted pace, as far as the script lets them come. */
async function* pace(
  pieces: Iterable<AnswerPiece> | AsyncIterable<AnswerPiece>,
  { eventDelayMs, cutAfterEvents, hangAfterEvents }: Pacing,
  gone: AbortSignal,
): AsyncGenerator<AnswerPiece> {
  let events = 0;
  const checkEnd = async () => {
    if (events === cutAfterEvents) await breakOff('disconnect', gone);
    if (events === hangAfterEvents) await breakOff('hang', gone);
  };
  for await (const piece of pieces) {
    await checkEnd();
    if (eventDelayMs) await pause(eventDelayMs, undefined, { signal: gone });
    yield piece;
    events += 1;
  }
  await checkEnd();
}

const eventText = (events: readonly object[]): string =>
  events
    .map((event) => `${'type' in event ? `event: ${event.type}\n` : ''}data: ${JSON.stringify(event)}\n\n`)
    .join('');

async function orRefusal(answer: () => Promise<ServiceAnswer>): Promise<ServiceAnswer> {
  try {
    return await answer();
  } catch (error) {
    if (error instanceof ModelRefusal) return refusal(error.status, error.message);
    throw error;
  }
}

/** About four characters make a token. */
const inputTokens = ({ system, turns }: ChatRequest): number =>
  Math.ceil((system.length + turns.reduce((length, { text }) => length + text.length, 0)) / 4);

const refusal = (status: number, message: string): ServiceAnswer => ({
  status,
  body: { error: { message, type: status === 401 ? 'authentication_error' : 'request_error' } },
});
