/*
 * Carries out one call of the command line and answers its exit code; all output goes through
 * `write`. Help, version and usage faults are settled without the service. For a generation the
 * files are uploaded first, then the order is placed, its id is printed, and only then is the
 * status asked for. Errors from the service end up in one place, which words a refusal differently
 * from silence.
 */
import { basename } from 'node:path';
import { AmbrelApiError, type AmbrelClient, createAmbrelClient } from './ambrel-client.js';
import { formatAccount, formatError, formatHelp, formatRun, formatUsageFault } from './format-output.js';
import { type CliRequest, parseArguments, type SourceFile } from './parse-arguments.js';

export const cliVersion = '0.2.21';

export interface CliProcess {
  args: readonly string[];
  environment: Readonly<Record<string, string | undefined>>;
  write(line: string): void;
  fetch: typeof globalThis.fetch;
}

/** 1: the service refused or could not be reached. 2: the arguments make no sense. */
export type ExitCode = 0 | 1 | 2;

export async function runCli({ args, environment, write, fetch }: CliProcess): Promise<ExitCode> {
  // `forEach` also passes the index and the list, so `write` has to ignore everything after its
  // first argument.
  const say = (lines: readonly string[]) => lines.forEach(write);
  const request = parseArguments(args);
  if (request.kind === 'usage') {
    say(formatUsageFault(request.message));
    return 2;
  }
  if (request.kind === 'help') say(formatHelp(request.command));
  if (request.kind === 'version') write(cliVersion);
  // Returns before the environment is read, so help and version work without an address or a key.
  if (request.kind === 'help' || request.kind === 'version') return 0;

  const { AMBREL_BASE_URL: baseUrl, AMBREL_API_KEY: authorization, AMBREL_IDEMPOTENCY_KEY: key } = environment;
  // An empty variable counts as one that is not set.
  if (!baseUrl || !authorization) {
    say(['[error]', 'code: UNAUTHORIZED', 'message: AMBREL_BASE_URL and AMBREL_API_KEY must be set']);
    return 1;
  }
  try {
    // The `await` keeps a rejection inside this `try`; returning the promise would let it escape
    // to the caller.
    await carryOut(request, { client: createAmbrelClient({ baseUrl, authorization, fetch }), key, say });
    return 0;
  } catch (error) {
    // Without an answer nobody knows what the service has done, so this must not look like a refusal.
    const isKnown = error instanceof AmbrelApiError || error instanceof UploadError;
    // The execution id may already be printed when this line follows, namely if the order went
    // through and only the question for its status failed.
    say(isKnown ? formatError(error) : [`No answer: ${reasonOf(error)}`]);
    return 1;
  }
}

type ServiceRequest = Exclude<CliRequest, { kind: 'help' | 'version' }>;

interface Call {
  client: AmbrelClient;
  /** Whoever orders again with it gets the same execution. */
  key: string | undefined;
  say(lines: string[]): void;
}

async function carryOut(request: ServiceRequest, { client, key, say }: Call): Promise<void> {
  /** Named at once: whoever knows the id can still fetch what was paid for when this process dies. */
  const tellOf = async (executionId: string) => {
    say([`executionId: ${executionId}`]);
    // Drops the first line of the run, which is the id that was just printed.
    const [, ...lines] = formatRun(await client.getRun(executionId));
    say(lines);
  };
  if (request.kind === 'info') return say(formatAccount(await client.getAccount()));
  if (request.kind === 'status') {
    return 'executionId' in request
      ? say(formatRun(await client.getRun(request.executionId)))
      : tellOf(await client.findRun(request.idempotencyKey));
  }
  const { command, options, files } = request;
  // These three go out under other names or in another spelling. The rest is passed on as typed
  // and as text: `--duration 5` becomes `duration: '5'`.
  const { prompt, batch, 'aspect-ratio': aspectRatio, ...others } = options;
  // Building the order waits for all uploads, so a failed one stops the command before anything is
  // ordered. Later members win: `--prompt` replaces a `--textDescription` that was given as well.
  const order = {
    agent: { name: command.name, version: 'v1.0' },
    input: { taskName: (prompt ?? command.name).slice(0, 80) },
    params: {
      ...others,
      ...(await addressesOf(files, client)),
      ...(prompt !== undefined && { textDescription: prompt }),
      ...(batch !== undefined && { batchCount: batch }),
      ...(aspectRatio !== undefined && { aspectRatio }),
    },
  };
  return tellOf(await client.createRun(order, key));
}

async function addressesOf(files: readonly SourceFile[], client: AmbrelClient): Promise<Record<string, string[]>> {
  const addresses: Record<string, string[]> = {};
  // One after another, which keeps the files in the order of the arguments; the first failure
  // leaves the remaining ones unsent.
  for (const { option, path } of files) {
    const address = path.startsWith('https://') ? path : await upload(path, client);
    // Files of the same option share a list: `--image a.png --image b.png` gives `image` two
    // addresses.
    addresses[option] = [...(addresses[option] ?? []), address];
  }
  return addresses;
}

/** Nothing is ordered yet, so that silence and nonsense must not look as if it might be. */
class UploadError extends Error {
  readonly code = 'UPLOAD_FAILED';
}

async function upload(path: string, client: AmbrelClient): Promise<string> {
  try {
    return await client.uploadFile(path);
  } catch (error) {
    // A 4xx is a clear refusal and keeps its own code. A 502, a lost connection, an unreadable
    // file or an answer without an address, which carries status 200, all become an `UploadError`.
    const isRefusal = error instanceof AmbrelApiError && error.httpStatus >= 400 && error.httpStatus < 500;
    if (isRefusal) throw error;
    throw new UploadError(`${basename(path)} could not be uploaded: ${reasonOf(error)}`, { cause: error });
  }
}

function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  // `fetch` tends to say only that it failed and keeps the real reason in `cause`, so that message
  // is added in brackets, one level deep.
  return error.cause instanceof Error ? `${error.message} (${error.cause.message})` : error.message;
}
