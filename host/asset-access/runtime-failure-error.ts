import type { RuntimeFailure } from '../../shared/contracts/runtime-messages.js';

/** A refusal or fault of the Agent Runtime, with the record that pages get of it. */
export class RuntimeFailureError extends Error {
  override readonly name = 'RuntimeFailureError';
  readonly failure: RuntimeFailure;
  /** What exactly went wrong, where the runtime says so. Callers tell failures apart by it, never by their words. */
  readonly code: string | undefined;

  constructor(failure: RuntimeFailure) {
    super(failure.diagnostic);
    this.failure = failure;
    this.code = failure.error.detail?.code;
  }
}
