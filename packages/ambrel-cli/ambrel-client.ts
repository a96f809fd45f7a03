/*
 * Speaks HTTP with the service and turns its loosely typed JSON into the narrow shapes that the
 * command line prints. Every request passes through `call`, which adds the authorization, parses
 * the body and throws `AmbrelApiError` for a refusal or an unusable answer. What `fetch` itself
 * throws passes through unchanged, and callers rely on that to tell silence from a refusal.
 * Ordering and fetching are separate steps: `createRun` and `findRun` answer only an id, and
 * `getRun` takes that id to read status and results.
 */
import { openAsBlob } from 'node:fs';
import { extname } from 'node:path';
import type { MediaKind } from './commands.js';

export interface AmbrelResult {
  kind: MediaKind;
  status: string;
  url?: string;
  poster?: string;
  error?: string;
}

export interface AmbrelRun {
  executionId: string;
  status: string;
  results: AmbrelResult[];
  powerConsumption?: number;
  powerBalanceAmount?: number;
}

export interface RunOrder {
  agent: { name: string; version: string };
  input: { taskName: string };
  params: Record<string, unknown>;
}

/** The service has answered, and said no. */
export class AmbrelApiError extends Error {
  readonly code: string;
  readonly httpStatus: number;
  readonly retryable: boolean;

  constructor({ code, message, httpStatus }: { code: string; message: string; httpStatus: number }) {
    super(message);
    this.code = code;
    this.httpStatus = httpStatus;
    // Only 429 and server errors are worth repeating. A 402 gives false, and so does the 200 that
    // goes with an unusable answer.
    this.retryable = httpStatus === 429 || httpStatus >= 500;
  }
}

export interface AmbrelClient {
  /** Answers the id of the execution. From then on it costs. The same key never orders twice. */
  createRun(order: RunOrder, idempotencyKey?: string): Promise<string>;
  /** Answers the id of the execution that was ordered with this key. */
  findRun(idempotencyKey: string): Promise<string>;
  getRun(executionId: string): Promise<AmbrelRun>;
  /** Answers the address under which the service finds the file. */
  uploadFile(path: string): Promise<string>;
  getAccount(): Promise<{ id: string; powerBalanceAmount?: number }>;
}

const contentTypes: Record<string, string> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.avif': 'image/avif',
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.flac': 'audio/flac',
};

type Fields = Record<string, unknown>;

/** `authorization` is the whole value of the header. */
export function createAmbrelClient({
  baseUrl,
  authorization,
  fetch,
}: {
  baseUrl: string;
  authorization: string;
  fetch: typeof globalThis.fetch;
}): AmbrelClient {
  // The paths below begin with a slash, so a base ending in `/api//` still gives
  // `/api/agent/info`.
  const base = baseUrl.replace(/\/+$/, '');

  async function call(path: string, options: RequestInit = {}): Promise<Fields> {
    // The spread copies plain records only: a `Headers` instance would lose its entries here.
    // `authorization` stands last so that options cannot replace it.
    const headers = { ...(options.headers as Record<string, string>), authorization };
    const response = await fetch(`${base}${path}`, { ...options, headers });
    const { status: httpStatus, ok } = response;
    // Read as text first, so that a body that is no JSON gives undefined instead of throwing, and
    // the HTTP status can still be reported.
    const body = parseFields(await response.text());
    // The defaults step in when the body has no usable `error`: a 502 with a plain text page
    // becomes code `HTTP_502`.
    const { code = `HTTP_${httpStatus}`, message = `The service answered with HTTP ${httpStatus}` } = textsOf(
      body?.error,
    );
    // A refusal can also come with HTTP 200 and `success: false`. A body without `success` passes.
    if (!ok || body?.success === false) throw new AmbrelApiError({ code, message, httpStatus });
    if (body) return body;
    throw new AmbrelApiError({ code: 'INVALID_RESPONSE', message: 'The service answered with nonsense', httpStatus });
  }

  async function askForRun(path: string, options?: RequestInit): Promise<string> {
    // A numeric id arrives as text. An empty one counts as missing, so callers get an id they can
    // put into a path.
    const { executionId } = textsOf((await call(path, options)).meta);
    if (executionId) return executionId;
    throw new AmbrelApiError({ code: 'INVALID_RESPONSE', message: 'The service named no execution', httpStatus: 200 });
  }

  return {
    createRun(order, idempotencyKey) {
      // Without a key, or with an empty one, the header is left out altogether.
      const headers = {
        'content-type': 'application/json',
        ...(idempotencyKey && { 'idempotency-key': idempotencyKey }),
      };
      return askForRun('/agent/runs', { method: 'POST', headers, body: JSON.stringify(order) });
    },
    findRun: (idempotencyKey) => askForRun(`/agent/runs/by-key/${encodeURIComponent(idempotencyKey)}`),
    async getRun(executionId) {
      const data = fieldsOf((await call(`/agent/runs/${encodeURIComponent(executionId)}`)).data);
      const executions = listOf(data.executions);
      // The first execution speaks for the status of the whole run, while the results of all
      // executions are joined in order. Without executions the status is `unknown` and the results
      // are empty.
      return {
        executionId,
        status: textsOf(executions[0]).status ?? 'unknown',
        results: executions.flatMap((execution) => listOf(execution.result).map(readResult)),
        powerConsumption: numberOf(data.powerConsumption),
        powerBalanceAmount: numberOf(data.powerBalanceAmount),
      };
    },
    async uploadFile(path) {
      // The ending alone decides, in any case: `Boat.PNG` is sent as `image/png`, a file without a
      // known ending as plain bytes.
      const type = contentTypes[extname(path).toLowerCase()] ?? 'application/octet-stream';
      // Read as it is sent: films can be larger than the memory.
      const body = await openAsBlob(path, { type });
      const { data } = await call('/agent/files', { method: 'POST', headers: { 'content-type': type }, body });
      const { url } = textsOf(data);
      if (url) return url;
      throw new AmbrelApiError({ code: 'INVALID_RESPONSE', message: 'The upload has no address', httpStatus: 200 });
    },
    async getAccount() {
      const data = fieldsOf((await call('/agent/info')).data);
      return { id: textsOf(data).id ?? '', powerBalanceAmount: numberOf(data.powerBalanceAmount) };
    },
  };
}

function readResult(result: Fields): AmbrelResult {
  // A result with a video counts as a video even if it names an image too. With neither, it stays
  // an image without `url`, which still lets its status and error be shown.
  const { status = 'unknown', image, video, poster, error } = textsOf(result);
  return { kind: video ? 'video' : 'image', status, url: video ?? image, poster, error };
}

function parseFields(text: string): Fields | undefined {
  try {
    const value: unknown = JSON.parse(text);
    // Valid JSON is not enough: `null`, a number or a bare text has no fields and is treated like
    // a broken answer.
    return typeof value === 'object' && value !== null ? (value as Fields) : undefined;
  } catch {
    return undefined; // a proxy's page, or half an answer
  }
}

const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {});
/**
 * Members that are no objects become empty ones instead of vanishing, so the results keep their
 * positions.
 */
const listOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.map(fieldsOf) : []);
const numberOf = (value: unknown) => (typeof value === 'number' ? value : undefined);

/**
 * Keeps texts and numbers, the latter as text, and drops the rest. `{ code: 1001, message: null }`
 * becomes `{ code: '1001' }`, so that a default in the destructuring applies to null as well as to
 * a missing field.
 */
function textsOf(value: unknown): Record<string, string | undefined> {
  return Object.fromEntries(
    Object.entries(fieldsOf(value)).flatMap(([name, member]) =>
      typeof member === 'string' || typeof member === 'number' ? [[name, String(member)]] : [],
    ),
  );
}
