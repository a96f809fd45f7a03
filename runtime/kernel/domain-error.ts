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
