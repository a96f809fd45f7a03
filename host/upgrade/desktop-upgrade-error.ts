/*
 * Gives every failure of an upgrade one error type with a code, and keeps the original error as
 * its cause.
 */
import type { DesktopUpgradeFailureCode } from '../../shared/contracts/desktop.js';
import { UnsupportedDesktopStorageLayoutError } from '../data-root/desktop-storage-markers.js';

/** The code decides what the upgrade window tells the user and offers to do. */
export class DesktopUpgradeError extends Error {
  override readonly name = 'DesktopUpgradeError';
  readonly code: DesktopUpgradeFailureCode;

  constructor(code: DesktopUpgradeFailureCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/**
 * An error that has its code already passes unchanged, so wrapping it twice does no harm. Anything
 * unknown, even a thrown string, becomes migration_failed.
 */
export function asDesktopUpgradeError(reason: unknown): DesktopUpgradeError {
  if (reason instanceof DesktopUpgradeError) return reason;
  if (reason instanceof UnsupportedDesktopStorageLayoutError) {
    return new DesktopUpgradeError('data_too_new', 'Desktop storage layout is newer than this App supports', {
      cause: reason,
    });
  }
  return new DesktopUpgradeError('migration_failed', 'Desktop data upgrade failed', { cause: reason });
}
