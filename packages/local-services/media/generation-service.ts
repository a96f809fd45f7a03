import type { Account } from '../account/account.js';
import type { SignIns } from '../account/sign-ins.js';
import type { ServiceAnswer, ServiceRequest, ServiceRoute } from '../http/service-route.js';
import {
  type GeneratedMedia,
  type GenerationOrder,
  generateMedia,
  type MediaStudio,
  readOrder,
} from './generate-media.js';
import { extensionFor } from './media-store.js';

const pointsPerResult = { image: 10, video: 50 };
/** As many as the application offers. */
const mostResults = 16;

interface Run {
  order: GenerationOrder;
  media: Promise<GeneratedMedia[]>;
  /** How often its state was asked for. */
  queries: number;
  charged?: number;
}

/** Runs that make real media. The first look at a run finds it at work, a later one waits for its end: no clock decides. */
export function generationRoutes(account: Account, signIns: SignIns, studio: MediaStudio): ServiceRoute[] {
  const { store } = studio;
  const runs = new Map<string, Run>();

  const signedIn =
    (answer: (request: ServiceRequest) => ServiceAnswer | Promise<ServiceAnswer>) => (request: ServiceRequest) =>
      signIns.admits(request.headers.authorization)
        ? answer(request)
        : refusal(401, 'UNAUTHORIZED', 'The access token is invalid or has expired');

  function createRun({ body }: ServiceRequest): ServiceAnswer {
    const order = readOrder(body);
    if (!order) return refusal(400, 'INVALID_ARGUMENT', 'A run needs `agent.name` and `params`');
    if (order.count > mostResults)
      return refusal(400, 'INVALID_ARGUMENT', `A run makes at most ${mostResults} results`);
    if (account.balance !== null && account.balance < priceOf(order)) {
      return refusal(402, 'INSUFFICIENT_QUOTA', 'The account has too few power points');
    }
    const executionId = crypto.randomUUID();
    runs.set(executionId, { order, media: generateMedia(order, studio), queries: 0 });
    return success({ meta: { executionId } });
  }

  async function queryRun({ names }: ServiceRequest): Promise<ServiceAnswer> {
    const run = runs.get(names.id ?? '');
    if (!run) return refusal(404, 'RESOURCE_NOT_FOUND', 'There is no such run');
    run.queries += 1;
    if (run.queries === 1) return success({ data: { executions: [{ status: 'running', result: [] }] } });
    const result = await run.media;
    const made = result.filter(({ status }) => status === 'success').length;
    run.charged ??= account.charge((priceOf(run.order) / run.order.count) * made);
    const executions = [{ status: made > 0 ? 'success' : 'failed', result }];
    const balance = account.balance === null ? {} : { powerBalanceAmount: account.balance };
    return success({ data: { executions, powerConsumption: run.charged, ...balance } });
  }

  function upload({ body, headers }: ServiceRequest): ServiceAnswer {
    if (!(body instanceof Uint8Array)) return refusal(400, 'INVALID_ARGUMENT', 'An upload is the bytes of a file');
    return success({ data: { url: store.add(body, extensionFor(headers['content-type'])) } });
  }

  const info = () => success({ data: { id: account.id, powerBalanceAmount: account.balance } });
  return [
    { service: 'run-create', method: 'POST', path: '/agent/runs', answer: signedIn(createRun) },
    { service: 'run-query', method: 'GET', path: '/agent/runs/:id', answer: signedIn(queryRun) },
    { service: 'upload', method: 'POST', path: '/agent/files', answer: signedIn(upload) },
    { service: 'account', method: 'GET', path: '/agent/info', answer: signedIn(info) },
    store.route(),
  ];
}

const priceOf = ({ kind, count }: GenerationOrder): number => pointsPerResult[kind] * count;

const success = (members: object): ServiceAnswer => ({ body: { success: true, ...members } });

const refusal = (status: number, code: string, message: string): ServiceAnswer => ({
  status,
  body: { success: false, error: { code, message } },
});
