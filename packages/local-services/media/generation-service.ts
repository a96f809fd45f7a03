/*
 * Answers the HTTP calls for ordering, finding and querying media runs, for uploads and for the
 * account. An order is checked, charged, handed to the kept orders and only then started; its
 * promise stays on the run, and queries await that same promise. The handlers share two in-memory
 * maps, runs by id and ids by order key, and turn to the kept orders when a lookup misses, so that
 * runs from before a restart can be found and made again. Points for results that failed go back
 * when a query sees the end of the run.
 */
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
import type { KeptOrder, KeptOrders } from './kept-orders.js';
import { extensionFor } from './media-store.js';
import { pointsPerResult } from './prices.js';

/** The most results of one order, as many as the application offers. */
const mostResults = 16;

interface Run {
  accountId: string;
  order: GenerationOrder;
  /** Begins with the order, or when somebody asks for what earlier services have taken. */
  media: Promise<GeneratedMedia[]> | undefined;
  /** How often its state was asked for. */
  queries: number;
  /** What was charged when it was ordered. What was not made is given back at its end. */
  charged: number;
}

/** Runs that make real media. The first look at a run finds it at work, a later one waits for its end: no clock decides. */
export function generationRoutes(
  account: Account,
  signIns: SignIns,
  studio: MediaStudio & { orders: KeptOrders },
): ServiceRoute[] {
  const { store, orders } = studio;
  const runs = new Map<string, Run>();
  /** The ids of runs by the keys with which they were ordered. */
  const ordered = new Map<string, string>();

  // Takes new orders and those read from disk alike. The media stays undefined here: `createRun`
  // starts it at once, while a run read back waits until `queryRun` needs it.
  function add({ executionId, key, ...run }: KeptOrder): Run {
    const added: Run = { ...run, media: undefined, queries: 0 };
    runs.set(executionId, added);
    if (key) ordered.set(key, executionId);
    return added;
  }

  /** What `find` gives, be it from earlier services. */
  function findAlsoKept<Found>(find: () => Found | undefined): Found | undefined {
    const found = find();
    if (found !== undefined) return found;
    for (const kept of orders.readOthers((id) => runs.has(id))) add(kept);
    return find();
  }

  const signedIn =
    (answer: (request: ServiceRequest) => ServiceAnswer | Promise<ServiceAnswer>) => (request: ServiceRequest) =>
      signIns.admits(request.headers.authorization)
        ? answer(request)
        : refusal(401, 'UNAUTHORIZED', 'The access token is invalid or has expired');

  function createRun({ body, headers }: ServiceRequest): ServiceAnswer {
    const key = headers['idempotency-key'];
    // A repeated key gets the id of the first run, before the body is read or anything is charged.
    // Without a key each request is a new order.
    const known = key && findAlsoKept(() => ordered.get(key));
    if (known) return success({ meta: { executionId: known } });
    const order = readOrder(body);
    if (!order) return refusal(400, 'INVALID_ARGUMENT', 'A run needs `agent.name` and `params`');
    if (order.count > mostResults)
      return refusal(400, 'INVALID_ARGUMENT', `A run makes at most ${mostResults} results`);
    if (account.balance !== null && account.balance < priceOf(order)) {
      return refusal(402, 'INSUFFICIENT_QUOTA', 'The account has too few power points');
    }
    // This lookup cannot succeed, so it loads the kept orders that are not yet in `runs`, and the
    // sum below counts them too.
    findAlsoKept(() => undefined);
    const isSame = ({ order: { kind, prompt, sources } }: Run) =>
      kind === order.kind && prompt === order.prompt && sources.length + order.sources.length === 0;
    // Earlier orders of 4 and 2 results with the same kind and prompt, and no sources on either
    // side, give 6. It is set before `keep`, so that a run made again from disk has the same
    // number, and before `add`, so that the order does not count itself.
    order.before = [...runs.values()].filter(isSame).reduce((sum, run) => sum + run.order.count, 0);
    const executionId = crypto.randomUUID();
    const charged = account.charge(priceOf(order));
    const kept: KeptOrder = { executionId, accountId: account.id, order, charged, ...(key && { key }) };
    orders.keep(kept);
    add(kept).media = generateMedia(order, studio);
    return success({ meta: { executionId } });
  }

  function findRun({ names }: ServiceRequest): ServiceAnswer {
    const executionId = findAlsoKept(() => ordered.get(names.key ?? ''));
    return executionId
      ? success({ meta: { executionId } })
      : refusal(404, 'IDEMPOTENCY_KEY_UNUSED', 'Nothing was ordered with this key');
  }

  async function queryRun({ names }: ServiceRequest): Promise<ServiceAnswer> {
    const { id: executionId = '' } = names;
    const run = findAlsoKept(() => runs.get(executionId));
    // An unknown run and one of another account get the same answer.
    if (run?.accountId !== account.id) return refusal(404, 'RESOURCE_NOT_FOUND', 'There is no such run');
    if (!run.media) {
      // The source files of a run read from disk must be back in the store before generation
      // starts. Nothing is awaited between the check and the assignment, so two queries cannot
      // both start it.
      orders.restoreSources({ executionId, order: run.order });
      run.media = generateMedia(run.order, studio);
    }
    run.queries += 1;
    if (run.queries === 1) return success({ data: { executions: [{ status: 'running', result: [] }] } });
    const result = await run.media;
    const made = result.filter(({ status }) => status === 'success').length;
    // With 4 results at, say, 10 points, charged as 40, and 3 of them made, 30 is owed and 10 goes
    // back. The minimum keeps the debt within what was charged. Storing it in `charged` makes the
    // next query of this run give back 0.
    const owed = Math.min(run.charged, (priceOf(run.order) / run.order.count) * made);
    account.giveBack(run.charged - owed);
    run.charged = owed;
    // One result that was made is enough for success.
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
    { service: 'run-create', method: 'POST', path: '/agent/runs', answer: signedIn(createRun), actsFirst: true },
    { service: 'run-find', method: 'GET', path: '/agent/runs/by-key/:key', answer: signedIn(findRun) },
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
