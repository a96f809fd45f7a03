/** What a request asked for, by the address it came to. */
export type LocalServiceName =
  | 'authorize'
  | 'token'
  | 'revoke'
  | 'account'
  | 'release-status'
  | 'telemetry'
  | 'bug-feedback'
  | 'model-catalog'
  | 'chat'
  | 'run-create'
  | 'run-find'
  | 'run-query'
  | 'upload'
  | 'media'
  | 'registry'
  | 'music'
  | 'skill-media'
  | 'update-feed'
  | 'web-page'
  /** No service has this address. */
  | 'unknown';

/**
 * One answer in place of the ordinary one. Without `status`, `body`, `chat` and `fault` the ordinary answer comes, late or with
 * further headers.
 */
export interface ScriptedAnswer {
  service: LocalServiceName;
  /** How many requests get it; 1 unless given. */
  times?: number;
  delayMs?: number;
  /** Never an answer, or a broken connection. With a `body` this happens in the middle of it. */
  fault?: 'hang' | 'disconnect';
  status?: number;
  headers?: Record<string, string>;
  /** JSON unless text or bytes. For `authorize` the fields of the redirect, such as `{ error: 'access_denied' }`. */
  body?: unknown;
  /** The answer of `chat`: the same script in either wire protocol. */
  chat?: ChatScript;
}

/** Events are the words of an answer and the steps of its tool calls, so that a script means the same in both protocols. */
export interface ChatScript {
  parts: ChatPart[];
  /** The pause before each event. */
  eventDelayMs?: number;
  /** Changes to the ordinary record of what the answer cost; `false` leaves it out. */
  billing?: Partial<LocalBilling> | false;
  cutAfterEvents?: number;
  hangAfterEvents?: number;
}

export type ChatPart =
  { text: string } | { thinking: string } | { toolCall: { id?: string; name: string; arguments: unknown } };

export interface LocalBilling {
  request_id: string;
  status: 'charged' | 'partial' | 'free' | 'failed';
  rated_power_points: number;
  charged_power_points: number;
  balance_after: number;
}

export interface RecordedRequest {
  service: LocalServiceName;
  method: string;
  url: string;
  headers: Record<string, string>;
  /** JSON and form fields as objects, text as text, anything else as bytes. */
  body: unknown;
  /** Epoch milliseconds. */
  receivedAt: number;
}
