import { sha256Hex } from '../../platform/sha256-hex.js';
import type { AmbrelCliParsedOutput } from './parse-ambrel-cli-output.js';

export type AmbrelCliMode = 'inspect' | 'execute';

/** Answered by the program alone, without the service. */
export function isLocalInspection(args: readonly string[]): boolean {
  if (args.length === 1) return args[0] === '--help' || args[0] === '--version';
  return args.length === 2 && args[1] === '--help';
}

/** What looks at things costs nothing; every other call may. */
export function inferAmbrelCliMode(args: readonly string[], requestedMode?: AmbrelCliMode): AmbrelCliMode {
  if (requestedMode) return requestedMode;
  const [command] = args;
  return isLocalInspection(args) || command === 'info' || command === 'status' ? 'inspect' : 'execute';
}

/** Names what a call runs: `<command>:<model>`, or the command alone. Approvals, journal and retry limits go by it. */
export function ambrelCliModelRoute(args: readonly string[]): string {
  const [command = 'unknown'] = args;
  const flag = args.findIndex((arg) => /^--model(?:-name)?$/i.test(arg));
  const model = flag < 0 ? '' : (args[flag + 1] ?? '').trim();
  return model ? `${command}:${model}` : command;
}

/** A fingerprint that is the same for failures that differ only in their addresses, ids and long numbers. */
export function ambrelTerminalErrorFingerprint(
  { providerStatus = '', mediaFailures = [] }: Pick<AmbrelCliParsedOutput, 'providerStatus' | 'mediaFailures'>,
  message: string,
): string {
  const media = mediaFailures.map(({ kind, status, error = '' }) => `${kind}:${status}:${error}`).join('|');
  const text = `${providerStatus}|${media}|${message}`
    .toLowerCase()
    .replace(/https:\/\/\S+/g, '<url>')
    .replace(/\b[\da-f]{8}-[\da-f-]{27,}\b/g, '<id>')
    .replace(/\b(?:execution|task)[-_ ]?id\s*[:=]?\s*\S+/g, '<execution>')
    .replace(/\bexecution\s+\S+/g, '<execution>')
    .replace(/\b\d{10,}\b/g, '<number>')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 4_000);
  return sha256Hex(text);
}
