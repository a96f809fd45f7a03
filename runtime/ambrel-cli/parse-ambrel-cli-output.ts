type GeneratedKind = 'image' | 'video';

export interface AmbrelCliApiError {
  /** The code in upper case. */
  code: string;
  message?: string;
  retryable?: boolean;
  /** The status of HTTP. */
  status?: number;
}

export interface AmbrelCliMediaFailure {
  kind: GeneratedKind;
  /** The index as printed, from 0. */
  index: number;
  status: string;
  error?: string;
}

export interface AmbrelCliParsedOutput {
  executionId?: string;
  providerStatus?: string;
  powerConsumption?: number;
  powerBalanceAmount?: number;
  apiError?: AmbrelCliApiError;
  media: { kind: GeneratedKind; url: string; poster?: string }[];
  mediaFailures?: AmbrelCliMediaFailure[];
}

const mostMedia = 20;

const failureWords = new Set(['failed', 'failure', 'cancelled', 'canceled', 'error', 'rejected', 'expired']);
const completionWords = new Set(['success', 'succeeded', 'completed', 'complete']);
const workingWords = new Set(['running', 'queued', 'pending', 'processing', 'in_progress', 'submitted', 'waiting']);

export const providerFailed = (status: string | undefined): boolean => failureWords.has(status?.toLowerCase() ?? '');
export const providerAtWork = (status: string | undefined): boolean => workingWords.has(status?.toLowerCase() ?? '');
export const providerCompleted = (status: string | undefined): boolean =>
  completionWords.has(status?.toLowerCase() ?? '');

/** The answer to a question by key: nothing was ever ordered with it. */
export const saysNeverPlaced = (error: AmbrelCliApiError | undefined): boolean =>
  error?.code === 'IDEMPOTENCY_KEY_UNUSED';

/** Reads what the CLI prints: a fact a line, an optional `[error]` section and a block for each image or video. */
export function parseAmbrelCliOutput(output: string): AmbrelCliParsedOutput {
  // Line by line: patterns over the whole text grow quadratic with long runs of blanks.
  const lines = output.split(/\r?\n/).map((line) => line.trim());
  const first = (key: string, form: RegExp): string | undefined => {
    for (const line of lines) {
      const value = factOf(line, key);
      if (value !== undefined && form.test(value)) return value;
    }
    return undefined;
  };
  const number = (key: string) => {
    const value = first(key, /^\d+(?:\.\d+)?$/);
    return value === undefined ? undefined : Number(value);
  };
  const blocks = readMediaBlocks(lines);
  const failures = blocks
    .filter(hasFailed)
    .map(({ kind, index, status = 'failed', reason }) => withoutGaps({ kind, index, status, error: reason }));
  return withoutGaps({
    executionId: first('executionid', /^\S+$/),
    providerStatus: first('status', /./),
    powerConsumption: number('powerconsumption'),
    powerBalanceAmount: number('powerbalanceamount'),
    apiError: readApiError(lines),
    media: readMedia(blocks).slice(0, mostMedia),
    mediaFailures: failures.length > 0 ? failures.slice(0, mostMedia) : undefined,
  });
}

/** Why an execution that has ended brought nothing; `undefined` when it did, or when nothing has failed. */
export function ambrelCliTerminalMediaFailure({
  media,
  mediaFailures,
  executionId = '(no ID returned)',
}: AmbrelCliParsedOutput): string | undefined {
  if (media.length > 0 || !mediaFailures?.length) return undefined;
  const labels = mediaFailures.map(({ kind, index, status, error }) => {
    const reason = error ? ` (${error})` : '';
    return `${kind === 'video' ? 'Video' : 'Image'} item ${index + 1}: ${status}${reason}`;
  });
  return `Ambrel execution ${executionId} reached a terminal state without deliverable media: ${labels.join('; ')}. Overall success only means the execution ended; individual media items may have failed, and status cannot recover this execution.`;
}

/** The rest of a line `key: …`, whose key is given in lower case. */
function factOf(line: string, key: string): string | undefined {
  const isKey = line[key.length] === ':' && line.slice(0, key.length).toLowerCase() === key;
  return isKey ? line.slice(key.length + 1).trim() : undefined;
}

function readApiError(lines: readonly string[]): AmbrelCliApiError | undefined {
  const section = readErrorSection(lines);
  const named = section.get('code')
    ? { code: section.get('code')!, message: section.get('message') }
    : readErrorLine(lines);
  if (!named) return undefined;
  const retryable = section.get('retryable')?.toLowerCase();
  const status = section.get('httpstatus') || section.get('status') || '';
  return withoutGaps({
    code: named.code.toUpperCase(),
    message: named.message || undefined,
    retryable: retryable === 'true' || retryable === 'false' ? retryable === 'true' : undefined,
    status: /^[1-5]\d\d$/.test(status) ? Number(status) : undefined,
  });
}

function readErrorSection(lines: readonly string[]): Map<string, string> {
  const fields = new Map<string, string>();
  let isOpen = false;
  for (const line of lines) {
    const [, header] = /^\[([^\]]*)\]$/.exec(line) ?? [];
    if (header?.trim()) {
      isOpen = header.trim().toLowerCase() === 'error';
      continue;
    }
    const [, key, value = ''] = (isOpen && /^([a-z][\w-]*):(.*)$/i.exec(line)) || [];
    if (key && !fields.has(key.toLowerCase())) fields.set(key.toLowerCase(), value.trim());
  }
  return fields;
}

/** "API error: code — message", as earlier versions of the CLI wrote it. In media blocks such words are the reason of a refusal. */
function readErrorLine(lines: readonly string[]): { code: string; message: string } | undefined {
  const mark = 'api error:';
  for (const line of lines) {
    if (blockHeader.test(line)) return undefined;
    const start = line.toLowerCase().indexOf(mark);
    if (start < 0) continue;
    const [, code, message] = /^\s*([a-z\d][\w.-]*)\s*[—-]\s*(\S.*)$/i.exec(line.slice(start + mark.length)) ?? [];
    if (code && message) return { code, message };
  }
  return undefined;
}

const blockHeader = /^(image|video)\[(\d+)\]:$/i;

interface MediaBlock {
  kind: GeneratedKind;
  index: number;
  url?: string;
  poster?: string;
  status?: string;
  error?: string;
  /** The error, or what else is said of the item. */
  reason?: string;
}

/** Whatever word the service has for it: what has an error in place of an address is not going to come. */
const hasFailed = ({ status, error, url }: MediaBlock): boolean =>
  providerFailed(status) || (error !== undefined && url === undefined && !providerAtWork(status));

/** A block lasts until the next header, so lines behind the last one still count for it. */
function readMediaBlocks(lines: readonly string[]): MediaBlock[] {
  const blocks: MediaBlock[] = [];
  for (const line of lines) {
    const [, kind, index] = blockHeader.exec(line) ?? [];
    if (kind) {
      blocks.push({ kind: kind.toLowerCase() as GeneratedKind, index: Number(index) });
      continue;
    }
    const block = blocks.at(-1);
    if (!block) continue;
    block.url = safeUrl(factOf(line, 'url')) ?? block.url;
    if (block.kind === 'video') block.poster = safeUrl(factOf(line, 'poster')) ?? block.poster;
    block.status = factOf(line, 'status') || block.status;
    block.error = factOf(line, 'error') || block.error;
    block.reason = factOf(line, 'error') || factOf(line, 'message') || block.reason;
  }
  return blocks;
}

/** A file that is named twice is one file. */
function readMedia(blocks: readonly MediaBlock[]): AmbrelCliParsedOutput['media'] {
  const media = new Map<string, AmbrelCliParsedOutput['media'][number]>();
  for (const { kind, url, poster, status } of blocks) {
    if (url && !providerFailed(status) && !media.has(url)) media.set(url, withoutGaps({ kind, url, poster }));
  }
  return [...media.values()];
}

function safeUrl(value: string | undefined): string | undefined {
  if (!value || /\s/.test(value) || !URL.canParse(value)) return undefined;
  const url = new URL(value);
  return url.protocol === 'https:' && !url.username && !url.password ? url.href : undefined;
}

function withoutGaps<Fields extends object>(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;
}
