/*
 * Serves the catalog of models and the chat in both protocols. A request passes the access token,
 * then the balance, then the reading of its body, before a `ChatModel` is asked; `answerInPieces`
 * then turns the model's pieces into the response. Scripted answers take the same last step but
 * use the script's pieces and pacing instead of the model. A `ModelRefusal` thrown on the way
 * becomes an error response with its status.
 */
import type { Account } from '../account/account.js';
import type { SignIns } from '../account/sign-ins.js';
import type { ServiceAnswer, ServiceRequest, ServiceRoute } from '../http/service-route.js';
import type { ChatScript } from '../service-script.js';
import { piecesOf } from './answer-pieces.js';
import { type ChatProtocol, type ChatRequest, readChatRequest } from './chat-request.js';
import type { ModelCatalog } from './model-catalog.js';
import { type AnswerPieces, answerInPieces } from './paced-answer.js';

/**
 * Whoever thinks up the answers: the simple rules, or a model server of the user's own. Either operation may fail with a
 * `ModelRefusal`.
 */
export interface ChatModel {
  /** `language` is what the caller wants to read, as browsers say it. */
  catalog(language: string): Promise<ModelCatalog>;
  /**
   * The pieces may still be on their way when this resolves. `gone` lets the model stop its own
   * work early.
   */
  answer(chat: ChatRequest, gone: AbortSignal): Promise<AnswerPieces>;
}

/**
 * `status` becomes the HTTP status of the response, so it must be a valid error status.
 */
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

export function modelGatewayRoutes({ account, signIns, model, wordDelayMs }: ModelGatewayOptions): ServiceRoute[] {
  // It has no `billing` member, so an ordinary answer passes `undefined` to `account.bill` along
  // with the usual price.
  const ordinary = { eventDelayMs: wordDelayMs };
  // `undefined` means that the caller is admitted, so a route can go on with `??` or return early.
  const refuseStranger = ({ headers }: ServiceRequest): ServiceAnswer | undefined =>
    signIns.admits(headers.authorization) ? undefined : refusal(401, 'The access token is invalid or has expired');

  const chatRoute = (protocol: ChatProtocol, path: string): ServiceRoute => {
    const reply = (request: ServiceRequest, pieces: AnswerPieces, pacing: Omit<ChatScript, 'parts'>) =>
      answerInPieces({
        protocol,
        chat: readChatRequest(protocol, request.body),
        pieces,
        pacing,
        // Handed over as a function, so that nothing is charged at this point. Clients that do not
        // send version 1 of the header get no bill, and nothing is charged through this path.
        bill: () =>
          request.headers['x-ambrel-billing-version'] === '1'
            ? account.bill(pointsPerAnswer, pacing.billing)
            : undefined,
        gone: request.gone,
      });
    return {
      service: 'chat',
      method: 'POST',
      path,
      // Without a chat script this gives `undefined` instead of an answer. A script needs no
      // model, so neither the balance nor the content of the request is looked at here.
      play: (request, { chat: script }) => script && reply(request, piecesOf(script.parts), script),
      async answer(request) {
        const refused = refuseStranger(request);
        if (refused) return refused;
        // A balance of `null` is not held against the caller; 0 and anything below it is refused
        // before the model does any work.
        if (account.balance !== null && account.balance <= 0) {
          return refusal(402, 'Insufficient quota: the account has no power points left');
        }
        const chat = readChatRequest(protocol, request.body);
        // This also catches a body that is not an object, since such a body reads as an empty
        // model name and no turns.
        if (!chat.model || chat.turns.length === 0) return refusal(400, 'A request needs `model` and `messages`');
        return orRefusal(async () => reply(request, await model.answer(chat, request.gone), ordinary));
      },
    };
  };

  return [
    {
      service: 'model-catalog',
      method: 'GET',
      path: '/v1/llm/models',
      answer: (request) =>
        refuseStranger(request) ??
        orRefusal(async () => ({ body: await model.catalog(request.headers['accept-language'] ?? '') })),
    },
    chatRoute('openai-completions', '/v1/llm/chat/completions'),
    chatRoute('anthropic-messages', '/v1/llm/v1/messages'),
    chatRoute('anthropic-messages', '/v1/llm/messages'),
  ];
}

async function orRefusal(answer: () => Promise<ServiceAnswer>): Promise<ServiceAnswer> {
  try {
    // The `await` is needed: without it, a rejected promise would leave this function before
    // `catch` could see it.
    return await answer();
  } catch (error) {
    if (error instanceof ModelRefusal) return refusal(error.status, error.message);
    throw error;
  }
}

/**
 * Both protocols get the same error body; only a 401 has a type of its own.
 */
const refusal = (status: number, message: string): ServiceAnswer => ({
  status,
  body: { error: { message, type: status === 401 ? 'authentication_error' : 'request_error' } },
});
