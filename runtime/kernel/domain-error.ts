/** What a failure is, however its message is worded. */
export interface FailureReason {
  code: string;
  /** What the wording of the code needs. */
  details?: Readonly<Record<string, unknown>>;
}

/**
 * An expected refusal by a business rule; its code, details and message reach the model or the user.
 * Failures of the database, files or network keep their own types and are never wrapped into one.
 */
export class DomainError extends Error {
  override readonly name: string = 'DomainError';
  readonly code: string;
  declare readonly details?: Readonly<Record<string, unknown>>;

  constructor(code: string, message: string, details?: Record<string, unknown>, options?: ErrorOptions) {
    const trimmedCode = code.trim();
    if (!trimmedCode) throw new Error('Domain Error code cannot be empty');
    super(message, options);
    this.code = trimmedCode;
    if (details) this.details = Object.freeze({ ...details });
  }
}

/** Tells of the failure of something else, with the reason that this had, if any. */
export class PassedOnError extends Error {
  declare readonly code?: string;
  declare readonly details?: FailureReason['details'];

  constructor(message: string, reason?: FailureReason) {
    super(message);
    Object.assign(this, reason);
  }
}

/** Nothing for failures of the database, files or network. */
export function reasonOf(error: unknown): FailureReason | undefined {
  if (!(error instanceof DomainError || error instanceof PassedOnError)) return undefined;
  const { code, details } = error;
  return code === undefined ? undefined : { code, ...(details && { details }) };
}
