import type { RuntimeErrorCode } from '../../shared/failures/agent-error-category.js';

/** Pages have words of their own for the code. */
export class ActionRefusal extends Error {
  override readonly name = 'ActionRefusal';
  readonly code: RuntimeErrorCode;

  constructor(code: RuntimeErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}
