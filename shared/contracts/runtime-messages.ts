/*
 * Describes the messages between the runtime and its host, and tests those that arrive as unknown
 * values. Traffic goes both ways: the runtime answers commands and queries, and itself asks the
 * host for tokens and renderings. Requests and answers carry a `requestId` that pairs them, while
 * events have none because they answer nothing. The guards narrow an unknown value to one of these
 * types, so a type and its guard have to change together.
 */
import { isRecord } from '../values/is-record.js';
import { isSha256 } from '../values/is-sha256.js';
import type { AgentActivity, AgentFailureRef } from './agent-execution.js';
import type { AppSnapshot, AppSnapshotDelta } from './application.js';
import type { Size } from './foundation.js';
import { HTML_RENDER_MAX_BYTES, HTML_RENDER_MIN_BYTES } from './html-render-contract.js';
import type { RuntimeCommand, RuntimeCommandCompleted } from './runtime-commands.js';
import type { RuntimeQuery } from './runtime-queries.js';

export type RuntimeRequest = { requestId: string } & (
  | { kind: 'command'; command: RuntimeCommand }
  | { kind: 'query'; query: RuntimeQuery }
);

export type RuntimeControl = { kind: 'runtime.control.shutdown' };

/**
 * A failure has the same `kind` as the success it replaces, so a reader has to look at `ok` before
 * it touches the token or the result.
 */
export type RuntimeHostResponse = { requestId: string } & (
  | {
      kind: 'runtime.host.auth-token.result';
      ok: true;
      accessToken: string;
      expiresAt: number;
      apiBaseUrl: string;
      openApiBaseUrl: string;
      accountId?: string;
    }
  | { kind: 'runtime.host.html-render.result'; ok: true; result: HtmlRenderResult }
  | { kind: 'runtime.host.auth-token.result' | 'runtime.host.html-render.result'; ok: false; error: string }
);

/**
 * The versions are literal types and the capabilities a tuple of fixed order, so code that builds
 * this announcement stops compiling when either changes here.
 */
export interface RuntimeProtocolReady {
  type: 'runtime.protocol.ready';
  protocolVersion: 2;
  minimumHostProtocolVersion: 2;
  maximumHostProtocolVersion: 2;
  runtimeVersion: string;
  sessionNonce: string;
  capabilities: ['bootstrap-snapshot.v1', 'command-result.v1', 'feature-delta.v1', 'graceful-shutdown.v1'];
}

/** Sent instead of the announcement: the runtime leaves the data as they are and waits for its end. */
export interface RuntimeUpgradeFailed {
  type: 'runtime.upgrade.failed';
  reason: string;
}

export type RuntimeResponse = { requestId: string } & (
  | { ok: true; data: unknown }
  | { ok: false; failure: RuntimeFailure; error: string }
);

/**
 * A new variant also needs a case in `isRuntimeHostRequest`. The compiler does not ask for it, and
 * without it the message falls to the default and is refused.
 */
export type RuntimeHostRequest = { requestId: string } & (
  | { kind: 'runtime.host.auth-token'; purpose: 'ambrel-cli' | 'llm-gateway' | 'ambrel-api'; forceRefresh?: true }
  | {
      kind: 'runtime.host.html-render';
      verificationId: string;
      contentHash: string;
      html: Uint8Array;
      /** Only measures the page, as its card draws it: it need not be fit for publication. */
      asOnCard?: true;
    }
  | { kind: 'runtime.host.cancel' }
);

export type RuntimeEvent =
  | { type: 'snapshot.changed'; snapshot: AppSnapshot }
  | { type: 'snapshot.delta'; delta: AppSnapshotDelta }
  | {
      type: 'agent.activity';
      sessionId: string;
      runId: string;
      activity: AgentActivity;
      sequence?: number;
      previousSequence?: number;
    }
  /** All folders that do not answer now. */
  | { type: 'folders.silent'; folders: string[] }
  | { type: 'account.power-balance.observed'; source: 'ambrel_cli' | 'llm_gateway'; powerBalanceAmount: number };

/**
 * The layout and trouble types of the page check are picked from these fields by name, so renaming
 * a count breaks them at compile time.
 */
export interface HtmlRenderResult {
  renderer: 'desktop.webengine';
  engineVersion: string;
  viewport: Size;
  screenshot: Uint8Array;
  screenshotHash: string;
  screenshotWidth: number;
  screenshotHeight: number;
  documentWidth: number;
  documentHeight: number;
  /** The room that the page lays out, without what is empty around it. */
  pageWidth: number;
  pageHeight: number;
  /** Where the last words or pictures end. */
  contentHeight: number;
  bodyTextCharacters: number;
  elementCount: number;
  imageCount: number;
  incompleteImageCount: number;
  horizontalOverflow: boolean;
  blockedRequestCount: number;
  consoleErrorCount: number;
  rendererCrashed: boolean;
}

export interface RuntimeFailure {
  diagnostic: string;
  error: AgentFailureRef;
}

export type AgentActivityRuntimeEvent = Extract<RuntimeEvent, { type: 'agent.activity' }>;

/**
 * The anchors refuse text around the id, and the version digit is not examined. There is no global
 * flag, so `test` keeps no position between calls and the pattern can be shared.
 */
const uuid = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;
/**
 * Typed as unknown values so that `includes` takes an untested value without a cast.
 */
const tokenPurposes: readonly unknown[] = ['ambrel-cli', 'llm-gateway', 'ambrel-api'];
const hostResponseKinds: readonly unknown[] = ['runtime.host.auth-token.result', 'runtime.host.html-render.result'];

/** The answer of every command except `bootstrap`, which answers an `AppSnapshot`. */
export function runtimeCommandCompleted(
  commandType: string,
  details: Partial<RuntimeCommandCompleted> = {},
): RuntimeCommandCompleted {
  // Details come last in the spread, so a `commandType` among them would replace the argument.
  return { status: 'completed', commandType, ...details };
}

/**
 * The category need only be a string: one that the type does not know passes as well, and further
 * fields of the error are not examined.
 */
export function isRuntimeFailure(value: unknown): value is RuntimeFailure {
  return (
    isRecord(value) &&
    typeof value.diagnostic === 'string' &&
    isRecord(value.error) &&
    typeof value.error.category === 'string'
  );
}

export function isRuntimeHostRequest(value: unknown): value is RuntimeHostRequest {
  // The id is tested before the kind, so even a cancel needs a well-formed one.
  if (!isRecord(value) || typeof value.requestId !== 'string' || !uuid.test(value.requestId)) return false;
  switch (value.kind) {
    case 'runtime.host.cancel':
      return true;
    case 'runtime.host.auth-token':
      return (
        tokenPurposes.includes(value.purpose) &&
        (value.forceRefresh === undefined || typeof value.forceRefresh === 'boolean')
      );
    case 'runtime.host.html-render': {
      // An absent `asOnCard` becomes true here and passes the comparison below, while false or
      // null fails it. The default serves this test alone, and the message itself is not changed.
      // Both size limits are inclusive: 80 bytes pass and 79 do not.
      const { verificationId, contentHash, html, asOnCard = true } = value;
      return (
        typeof verificationId === 'string' &&
        isSha256(verificationId) &&
        typeof contentHash === 'string' &&
        isSha256(contentHash) &&
        asOnCard === true &&
        html instanceof Uint8Array &&
        html.byteLength >= HTML_RENDER_MIN_BYTES &&
        html.byteLength <= HTML_RENDER_MAX_BYTES
      );
    }
    default:
      return false;
  }
}

/** Looks at the envelope only: whoever waits for the answer examines it. */
export function isRuntimeHostResponse(value: unknown): value is RuntimeHostResponse {
  return (
    isRecord(value) &&
    typeof value.requestId === 'string' &&
    uuid.test(value.requestId) &&
    typeof value.ok === 'boolean' &&
    hostResponseKinds.includes(value.kind)
  );
}
