import { isRecord } from '../../shared/values/is-record.js';
import { externalReadPath, externalWritePath } from './host-permission-paths.js';
import type { ProgramOfCommand } from './programs-of-command.js';

/** What a command may do beyond the project and the public internet, once the user has allowed exactly this. */
export interface ShellElevationRequest {
  reason: string;
  localNetwork: boolean;
  /** Absolute and without links, like the next. */
  hostReadPaths: string[];
  hostWritePaths: string[];
  /** Applications of macOS that it may control. */
  automationBundleIds: string[];
  /** What the user has read of the project, because the command runs it. Absent where that is nothing. */
  programs?: ProgramOfCommand[];
}

const maxEntries = 8;
const maxReasonLength = 500;
const maxBundleIdLength = 180;

/** Nothing when no more is asked for than every command may do. */
export function normalizeShellElevationRequest(raw?: unknown): ShellElevationRequest | undefined {
  if (!isRecord(raw)) return undefined;
  const localNetwork = raw.localNetwork === true;
  const [readPaths, writePaths, bundleIds] = [raw.hostReadPaths, raw.hostWritePaths, raw.automationBundleIds].map(
    entriesOf,
  ) as [unknown[], unknown[], unknown[]];
  if (!localNetwork && readPaths.length + writePaths.length + bundleIds.length === 0) return undefined;
  const reason = typeof raw.reason === 'string' ? raw.reason.trim() : '';
  if (!reason || reason.length > maxReasonLength) {
    throw new Error('Using additional system capabilities requires a clear reason of 1-500 characters');
  }
  return {
    reason,
    localNetwork,
    hostReadPaths: unique(readPaths.map(externalReadPath)),
    hostWritePaths: unique(writePaths.map(externalWritePath)),
    automationBundleIds: unique(bundleIds.map(bundleId)),
    ...(Array.isArray(raw.programs) && raw.programs.length > 0 && { programs: raw.programs as ProgramOfCommand[] }),
  };
}

function entriesOf(value: unknown = []): unknown[] {
  if (Array.isArray(value) && value.length <= maxEntries) return value;
  throw new Error('Shell Host permissions allow at most 8 paths per category');
}

function bundleId(value: unknown): string {
  const isExact =
    typeof value === 'string' &&
    value.length <= maxBundleIdLength &&
    value.includes('.') &&
    /^[A-Za-z0-9][A-Za-z0-9.-]+$/.test(value);
  if (isExact) return value;
  throw new Error('Shell automation applications require an exact bundle id');
}

const unique = (values: readonly string[]) => [...new Set(values)];

const homeReference = /(?:^|[\s"'=:(])~(?:\/|$)|\$(?:HOME\b|\{HOME\})/;

/** Refuses names that mean another home in the sandbox than the one whose places the user has allowed. */
export function validateElevatedShellHostPathReferences(
  command: string,
  { hostReadPaths, hostWritePaths }: ShellElevationRequest,
): string {
  if (hostReadPaths.length + hostWritePaths.length > 0 && homeReference.test(command)) {
    throw new Error(
      'Shell Host paths must use authorized canonical absolute paths in the command; ~ and $HOME resolve to the isolated Session Home',
    );
  }
  return command;
}
