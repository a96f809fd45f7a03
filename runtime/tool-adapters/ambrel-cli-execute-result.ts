import { ambrelTerminalErrorFingerprint } from '../ambrel-cli/ambrel-cli-routing.js';
import { ambrelCliRuntimeErrorDetail, reportedCode } from '../ambrel-cli/ambrel-cli-runtime-error-detail.js';
import type { AmbrelCliRunResult } from '../ambrel-cli/ambrel-cli-service.js';
import {
  ambrelCliTerminalMediaFailure,
  providerAtWork,
  providerCompleted,
  providerFailed,
  saysNeverPlaced,
} from '../ambrel-cli/parse-ambrel-cli-output.js';
import { CredentialError } from '../host-link/credential-error.js';
import { DomainError } from '../kernel/domain-error.js';
import { normalizeAgentToolBatchError } from '../kernel/normalize-agent-tool-batch-error.js';

/**
 * What a run of the CLI means for the order when it has brought no media. `failed` is final, so that another attempt is safe.
 * `attention`: the execution exists, and can be asked for by its id. `lost`: the service says that there is nothing to be had,
 * which is final once it has said so twice. `unknown`: nobody can say whether the execution exists.
 */
export interface AmbrelCliFailure {
  kind: 'failed' | 'attention' | 'lost' | 'unknown';
  /** The code that the journal keeps. */
  code: string;
  message: string;
  errorFingerprint?: string;
  /** The reasons in the words of the service, one for each thing that was not made. */
  reasons?: string[];
  /** What the caller hears. */
  error: Error;
}

/** Who orders the same again uses the same key, so that the first order, should it arrive after all, is the same one. */
export const uncertainSubmission = (cause?: unknown): DomainError =>
  new DomainError(
    'ambrel_submission_unknown',
    'Ambrel submission result is uncertain; the system will not resubmit automatically',
    undefined,
    { cause },
  );

/** Judges a run before anybody waits for its media; `undefined` when there is nothing against it. */
export function judgeAmbrelCliResult(
  result: AmbrelCliRunResult,
  knownExecutionId: string | undefined,
): AmbrelCliFailure | undefined {
  const { executionId, apiError, output } = result;
  if (knownExecutionId && executionId && executionId !== knownExecutionId) {
    const message = `Provider query returned a different execution ID: expected ${knownExecutionId}, received ${executionId}`;
    return {
      kind: 'attention',
      code: 'execution_identity_mismatch',
      message,
      error: new Error(`${message}; the system will not deliver or resubmit`),
    };
  }
  const isKnown = (knownExecutionId ?? executionId) !== undefined;
  if (apiError) {
    const { code } = ambrelCliRuntimeErrorDetail(result)!;
    const message = ambrelApiFailureDiagnostic(result);
    if (isKnown && code === notFound) {
      return { kind: 'lost', code: 'execution_not_found', message, error: new ResultGoneError(message) };
    }
    const error = new DomainError(code, message);
    if (isKnown) return { kind: 'attention', code: 'provider_query_failed', message, error };
    return isRefusal(result) ? { kind: 'failed', code, message, error } : unknown(message);
  }
  if (isKnown) return terminalFailure(result);
  if (!hasSaidWhyItFailed(result)) return result.media.length > 0 ? undefined : unknown(tail(output, 4_000));
  if (windowsAppContainerUnavailable(output)) {
    const code = 'windows_appcontainer_unavailable';
    const message = `Windows AppContainer failed before Provider submission: ${tail(output, 4_000)}`;
    return { kind: 'failed', code, message, error: new DomainError(code, message) };
  }
  if (argumentFailure.test(output)) {
    const message = tail(output, 4_000);
    const error = new Error(`Ambrel CLI did not accept the original argv submitted by the Agent: ${message}`);
    return { kind: 'failed', code: 'invalid_arguments', message, error };
  }
  return terminalFailure(result) ?? (silence.test(output) ? unknown(tail(output, 4_000)) : undefined);
}

/** Judges a run that has ended, and for which there is nothing left to wait. */
export function judgeMissingMedia(
  { status, executionId, media, output, providerStatus }: AmbrelCliRunResult,
  knownExecutionId: string | undefined,
): AmbrelCliFailure | undefined {
  const isKnown = (knownExecutionId ?? executionId) !== undefined;
  if (status === 'completed' && isKnown && media.length > 0) return undefined;
  const message = `Ambrel CLI returned no deliverable media: ${tail(output, 2_000)}`;
  const error = new Error(message);
  if (isKnown && status === 'completed' && providerCompleted(providerStatus)) {
    return { kind: 'lost', code: 'missing_media', message, error };
  }
  return status === 'failed' && !isKnown
    ? { kind: 'failed', code: 'provider_submission_failed', message, error }
    : { kind: 'attention', code: 'provider_query_failed', message, error };
}

/** The service has refused the order, or the program its arguments. Everything else may have been ordered. */
export function hasRefusedOrder(result: AmbrelCliRunResult): boolean {
  return result.apiError ? isRefusal(result) : result.exitCode === usageExitCode;
}

const usageExitCode = 2;

/** What the service knows of the key of an order. Nothing when it could not be asked, or has never heard of keys. */
export function orderOfKey({ executionId, apiError }: AmbrelCliRunResult): 'placed' | 'never placed' | undefined {
  if (executionId) return 'placed';
  return saysNeverPlaced(apiError) ? 'never placed' : undefined;
}

/** Tells an outage in the answer to the question by key: who may not ask now may do so later. */
export function isKeyOutage(outcome: unknown): boolean {
  if (outcome instanceof Error) return isQueryOutage(outcome);
  const result = outcome as AmbrelCliRunResult;
  const { status } = result.apiError ?? {};
  return orderOfKey(result) === undefined && (status === 401 || status === 403 || isQueryOutage(result));
}

/** Whether the state of an order could only not be learned now, going by the result of the question or by its failure. */
export function isQueryOutage(outcome: unknown): boolean {
  if (outcome instanceof Error) return outcome instanceof CredentialError && outcome.code === undefined;
  const result = outcome as AmbrelCliRunResult;
  const code = ambrelCliRuntimeErrorDetail(result)?.code;
  if (code) return code === 'ambrel_rate_limited' || !(isRefusal(result) || code === notFound);
  if (result.status !== 'failed') return result.status === 'timed_out';
  return !hasSaidWhyItFailed(result) || silence.test(result.output);
}

/** The service does not know the order. It may only have named it too recently, to be found everywhere. */
export function isNotFound(outcome: AmbrelCliRunResult | Error): boolean {
  return !(outcome instanceof Error) && ambrelCliRuntimeErrorDetail(outcome)?.code === notFound;
}

/** An error of which nobody knows whether it is an outage. Its words are for the user to judge. */
export function unexplainedAnswer(outcome: unknown): string | undefined {
  if (outcome instanceof Error) return undefined;
  const result = outcome as AmbrelCliRunResult;
  const isKnown = ambrelCliRuntimeErrorDetail(result)?.code !== 'ambrel_request_failed';
  return isKnown ? undefined : result.apiError?.message;
}

/** Nobody could learn the state of an order for minutes. It goes on all the same. */
export class UnreachableServiceError extends DomainError {
  readonly answer: string | undefined;

  constructor(executionId: string, outcome: AmbrelCliRunResult | Error) {
    const reason = outcome instanceof Error ? outcome.message : reasonOf(outcome);
    const message = `Ambrel could not be asked for remote execution ${executionId} (${reason}); recover this execution instead of generating again`;
    super('ambrel_remote_recovery_required', normalizeAgentToolBatchError(message), undefined, { cause: outcome });
    this.answer = unexplainedAnswer(outcome);
  }
}

/** What was made is not to be had any more. Generating again is another order. */
export class ResultGoneError extends DomainError {
  constructor(message: string, cause?: unknown) {
    super('ambrel_result_gone', message, undefined, { cause });
  }
}

/** The service knows nothing of the order, so it has cost nothing. Whoever orders again uses the same key. */
export class OrderNotReceivedError extends DomainError {
  constructor(outcome: AmbrelCliRunResult | Error) {
    const { code = 'network_request_failed' } =
      outcome instanceof Error ? {} : (ambrelCliRuntimeErrorDetail(outcome) ?? {});
    const reason = outcome instanceof Error ? outcome.message : reasonOf(outcome);
    const message = `Ambrel has not received this order, and it has cost nothing; it can be placed again (${reason})`;
    super(code, normalizeAgentToolBatchError(message), undefined, { cause: outcome });
  }
}

const reasonOf = (result: AmbrelCliRunResult): string =>
  result.apiError ? ambrelApiFailureDiagnostic(result) : tail(result.output, 300) || result.status;

export function ambrelApiFailureDiagnostic({ apiError }: Pick<AmbrelCliRunResult, 'apiError'>): string {
  const { code, status, retryable, message = 'No diagnostic message' } = apiError ?? { code: 'unknown' };
  const attributes = [
    `code=${code}`,
    ...(status === undefined ? [] : [`status=${status}`]),
    ...(retryable === undefined ? [] : [`retryable=${retryable}`]),
  ];
  return normalizeAgentToolBatchError(`Ambrel API request failed (${attributes.join(', ')}): ${message}`);
}

const unknown = (message: string): AmbrelCliFailure => ({
  kind: 'unknown',
  code: 'submission_unknown',
  message: message || 'Ambrel CLI submission result is uncertain',
  error: uncertainSubmission(),
});

/** Something may still come of an order that is under way, though a part of it has failed. */
function terminalFailure(result: AmbrelCliRunResult): AmbrelCliFailure | undefined {
  const { providerStatus, media, mediaFailures = [], executionId = '(no ID returned)' } = result;
  const hasFailed = providerFailed(providerStatus);
  if (media.length > 0 || providerAtWork(providerStatus)) return undefined;
  const message =
    ambrelCliTerminalMediaFailure(result) ??
    (hasFailed ? `Ambrel execution ${executionId} failed: ${providerStatus}` : undefined);
  if (message === undefined) return undefined;
  const reasons = mediaFailures.flatMap(({ error }) => error ?? []);
  return {
    kind: 'failed',
    code: 'provider_terminal_failure',
    message,
    errorFingerprint: ambrelTerminalErrorFingerprint(result, message),
    reasons,
    error: new DomainError('ambrel_generation_failed', message, { reasons }),
  };
}

/** One that was stopped or killed may have sent the order before. The sandbox reports a signal as a code above 128. */
function hasSaidWhyItFailed({ status, exitCode = Infinity, output }: AmbrelCliRunResult): boolean {
  return status === 'failed' && exitCode <= 128 && output.trim() !== '';
}

const notFound = 'ambrel_resource_not_found';

/** What is wrong with a request itself, or with who sends it. */
const refusals: ReadonlySet<string> = new Set([
  'ambrel_access_denied',
  'ambrel_api_key_disabled',
  'ambrel_auth_required',
  'ambrel_balance_insufficient',
  'ambrel_invalid_input',
  'ambrel_plan_expired',
  'ambrel_plan_upgrade_required',
  'ambrel_rate_limited',
  'ambrel_request_restricted',
  'ambrel_resource_limit_exceeded',
  'ambrel_subscription_change_pending',
  'ambrel_subscription_required',
  'ambrel_trial_batch_not_supported',
  'ambrel_trial_not_applicable',
  'ambrel_trial_unavailable',
  // A file did not get through, so that nothing was ordered.
  'network_request_failed',
]);

/** What may have been done all the same, also when the words with it sound like a refusal. */
const troubles: ReadonlySet<string> = new Set([
  'ambrel_operation_conflict',
  'ambrel_provider_unavailable',
  'ambrel_request_timeout',
]);

/**
 * The service has understood the request and said no. After any other error, such as a conflict, a failure of its own or a
 * code that nobody knows, it may have done what was asked, whatever the status of its answer.
 */
function isRefusal(result: AmbrelCliRunResult): boolean {
  const { apiError } = result;
  const { code = '' } = ambrelCliRuntimeErrorDetail(result) ?? {};
  const { status = 0 } = apiError ?? {};
  return refusals.has(code) && !(apiError && troubles.has(reportedCode(apiError))) && status !== 408 && status < 500;
}

const argumentFailure =
  /unknown command|unknown option|required option|missing required|invalid argument|invalid option|invalid value|too many arguments|not enough arguments|usage:/i;

/** The order was sent, and no answer came. */
const silence = /no answer|fetch failed|socket hang up|econnreset|epipe|timed? ?out|other side closed|terminated/i;

const windowsAppContainerUnavailable = (output: string): boolean =>
  /^\[Ambrel Sandbox\].*(?:CreateAppContainerProfile failed|0x800706d9)/im.test(output);

const tail = (output: string, length: number): string => output.trim().slice(-length);
