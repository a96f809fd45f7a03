import { ambrelTerminalErrorFingerprint } from '../ambrel-cli/ambrel-cli-routing.js';
import { ambrelCliRuntimeErrorDetail } from '../ambrel-cli/ambrel-cli-runtime-error-detail.js';
import type { AmbrelCliRunResult } from '../ambrel-cli/ambrel-cli-service.js';
import { ambrelCliTerminalMediaFailure } from '../ambrel-cli/parse-ambrel-cli-output.js';
import { CredentialError } from '../host-link/credential-error.js';
import { DomainError } from '../kernel/domain-error.js';
import { normalizeAgentToolBatchError } from '../kernel/normalize-agent-tool-batch-error.js';

/**
 * What a run of the CLI means for the order when it has brought no media. `failed` is final, so that another attempt is safe.
 * `attention`: the execution exists, and can be asked for by its id. `unknown`: nobody can say whether it exists.
 */
export interface AmbrelCliFailure {
  kind: 'failed' | 'attention' | 'unknown';
  /** The code that the journal keeps. */
  code: string;
  message: string;
  errorFingerprint?: string;
  /** What the caller hears. */
  error: Error;
}

export const uncertainSubmission = 'Ambrel submission result is uncertain; the system will not resubmit automatically';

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
    const error = new DomainError(code, message);
    if (isKnown) return { kind: 'attention', code: 'provider_query_failed', message, error };
    return isAnsweredTooLate(result) ? unknown(message) : { kind: 'failed', code, message, error };
  }
  if (isKnown) return terminalMediaFailure(result);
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
  return terminalMediaFailure(result) ?? (silence.test(output) ? unknown(tail(output, 4_000)) : undefined);
}

/** Judges a run that has ended, and for which there is nothing left to wait. */
export function judgeMissingMedia({
  status,
  executionId,
  media,
  output,
}: AmbrelCliRunResult): AmbrelCliFailure | undefined {
  if (status === 'completed' && executionId && media.length > 0) return undefined;
  const message = `Ambrel CLI returned no deliverable media: ${tail(output, 2_000)}`;
  const error = new Error(message);
  return status === 'failed' && !executionId
    ? { kind: 'failed', code: 'provider_submission_failed', message, error }
    : { kind: 'attention', code: 'missing_media', message, error };
}

/** Whether the state of an order could only not be learned now, going by the result of the question or by its failure. */
export function isQueryOutage(outcome: unknown): boolean {
  if (outcome instanceof Error) return outcome instanceof CredentialError && outcome.code === undefined;
  const result = outcome as AmbrelCliRunResult;
  if (result.apiError) return result.apiError.status === 429 || isAnsweredTooLate(result);
  if (result.status !== 'failed') return result.status === 'timed_out';
  return !hasSaidWhyItFailed(result) || silence.test(result.output);
}

/** Nobody could learn the state of an order for minutes. It goes on all the same. */
export class UnreachableServiceError extends DomainError {
  constructor(executionId: string, outcome: AmbrelCliRunResult | Error) {
    const reason = outcome instanceof Error ? outcome.message : reasonOf(outcome);
    const message = `Ambrel could not be asked for remote execution ${executionId} (${reason}); recover this execution instead of generating again`;
    super('ambrel_remote_recovery_required', normalizeAgentToolBatchError(message), undefined, { cause: outcome });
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
  error: new Error(uncertainSubmission),
});

function terminalMediaFailure(result: AmbrelCliRunResult): AmbrelCliFailure | undefined {
  const message = ambrelCliTerminalMediaFailure(result);
  return message === undefined
    ? undefined
    : {
        kind: 'failed',
        code: 'provider_terminal_failure',
        message,
        errorFingerprint: ambrelTerminalErrorFingerprint(result, message),
        error: new Error(message),
      };
}

/** One that was stopped or killed may have sent the order before. The sandbox reports a signal as a code above 128. */
function hasSaidWhyItFailed({ status, exitCode = Infinity, output }: AmbrelCliRunResult): boolean {
  return status === 'failed' && exitCode <= 128 && output.trim() !== '';
}

/** The order may have been taken before the service lost its way. */
function isAnsweredTooLate({ apiError }: AmbrelCliRunResult): boolean {
  const { code = '', status = 0 } = apiError ?? {};
  return status === 408 || status >= 500 || code === 'INVALID_RESPONSE' || /^HTTP_(?:408|5\d\d)$/.test(code);
}

const argumentFailure =
  /unknown command|unknown option|required option|missing required|invalid argument|invalid option|invalid value|too many arguments|not enough arguments|usage:/i;

/** The order was sent, and no answer came. */
const silence = /no answer|fetch failed|socket hang up|econnreset|epipe|timed? ?out|other side closed|terminated/i;

const windowsAppContainerUnavailable = (output: string): boolean =>
  /^\[Ambrel Sandbox\].*(?:CreateAppContainerProfile failed|0x800706d9)/im.test(output);

const tail = (output: string, length: number): string => output.trim().slice(-length);
