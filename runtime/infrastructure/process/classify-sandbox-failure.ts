/*
 * Turns the result of a sandboxed command into a category of failure, or into undefined if there
 * is none. What the runner itself reports comes first, a failed start before an early stop, and
 * only then do the output and the exit code count.
 */
import type { SandboxCommandResult } from './sandbox-runner.js';

export interface SandboxExecutionFailure {
  category:
    | 'process_launch_failed'
    | 'timed_out'
    | 'output_limit'
    | 'cancelled'
    | 'sandbox_denied'
    | 'command_not_found'
    | 'permission_denied'
    | 'command_failed';
  retryable: boolean;
  /** One line. */
  diagnostic?: string;
}

const denialMarkers = [
  'operation not permitted',
  'permission denied',
  'read-only file system',
  'seccomp',
  'sandbox',
  'landlock',
  'failed to write file',
];
const maxDiagnosticLength = 512;

export function classifySandboxExecutionFailure({
  exitCode,
  output,
  terminationReason,
  spawnError,
}: SandboxCommandResult): SandboxExecutionFailure | undefined {
  if (spawnError) {
    return { category: 'process_launch_failed', retryable: false, diagnostic: boundedDiagnostic(spawnError.message) };
  }
  if (terminationReason) return { category: terminationReason, retryable: terminationReason !== 'cancelled' };
  // Both 0 and null end here without a failure.
  if (!exitCode) return undefined;
  const diagnostic = boundedDiagnostic(output);
  const said = diagnostic.toLowerCase();
  // Words of a denial win over the exit code: 126 with 'Permission denied' becomes sandbox_denied
  // and may be retried, while 126 without such words becomes permission_denied.
  const isDenied = denialMarkers.some((marker) => said.includes(marker));
  return {
    category: isDenied ? 'sandbox_denied' : categoryOf(exitCode),
    retryable: isDenied,
    ...(diagnostic && { diagnostic }),
  };
}

function categoryOf(exitCode: number): SandboxExecutionFailure['category'] {
  if (exitCode === 127) return 'command_not_found';
  return exitCode === 126 ? 'permission_denied' : 'command_failed';
}

function boundedDiagnostic(text: string): string {
  const line = text.trim().replace(/\s+/g, ' ');
  // A line of 600 characters keeps its first 509, and the three dots bring it to 512.
  return line.length > maxDiagnosticLength ? `${line.slice(0, maxDiagnosticLength - 3)}...` : line;
}
