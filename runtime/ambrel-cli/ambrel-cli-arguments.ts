import { DomainError } from '../kernel/domain-error.js';
import { ambrelCliLimits } from './ambrel-cli-limits.js';
import { type AmbrelCliMode, inferAmbrelCliMode } from './ambrel-cli-routing.js';

const credentialFlag = /^--?(?:api[-_]?key|token|authorization)(?:=.*)?$/is;
const safeGenerate = /^(?:--safe-generate|--safeGenerate)$|^(?:--safe-generate|--safeGenerate|safeGenerate)=/;

/** The rules for everything that the CLI is started with. */
export function checkAmbrelCliArguments(args: readonly string[], mode: AmbrelCliMode): void {
  const { maxArgs, maxArgBytes } = ambrelCliLimits;
  if (args.length < 1 || args.length > maxArgs) {
    throw new Error(`Ambrel CLI requires between 1 and ${maxArgs} arguments`);
  }
  for (const [index, arg] of args.entries()) {
    if (typeof arg !== 'string' || arg.includes('\0') || Buffer.byteLength(arg) > maxArgBytes) {
      throw new Error('Ambrel CLI argument is invalid or too long');
    }
    // Other programs of the user see the arguments of every process.
    if (credentialFlag.test(arg) && !isPrompt(args, index)) {
      throw new Error('Ambrel API key must be injected securely by the Runtime and cannot be passed as a CLI argument');
    }
  }
  const [command = ''] = args;
  if (!/^(?:--help|--version|[a-z\d][a-z\d-]*)$/i.test(command)) throw new Error('Ambrel CLI command is invalid');
  if (mode === 'inspect' && inferAmbrelCliMode(args) !== 'inspect') {
    throw new Error(
      'inspect only allows version, help, info, or status; generation, upload, and editing require execute',
    );
  }
}

/** What the user wants to see may look like anything. */
export const isPrompt = (args: readonly string[], index: number): boolean => args[index - 1] === '--prompt';

/** Unless the caller says otherwise, the service does not rewrite what the user has approved. */
export function withDefaultSafeGenerate(args: readonly string[], mode: AmbrelCliMode): string[] {
  const isSet = args.some((arg) => safeGenerate.test(arg));
  return mode === 'execute' && !isSet ? [...args, '--safe-generate', 'off'] : [...args];
}

/** Nobody knows where in a text the picture is meant to stand, so it is said before the user is asked to pay for it. */
export function refuseAssetsInPrompt(args: readonly string[]): void {
  if (!args.some((arg, index) => isPrompt(args, index) && arg.includes('{{asset:'))) return;
  throw new DomainError('ambrel_invalid_input', 'A prompt cannot hold {{asset:N}}; give the file with an option');
}

/** Each may name several files. */
const sourceOptions = ['image', 'video', 'audio', 'custom-mask'];

/**
 * Refuses an order that says one thing to whoever reads its options and another to the program, which takes the last of two values
 * and knows some options by other names, too. The user is asked about what can be read.
 */
export function refuseHiddenOptions(args: readonly string[]): void {
  const options = args.filter((arg, index) => arg.startsWith('--') && !isPrompt(args, index));
  const names = options.map((option) => option.slice(2).split('=')[0]!);
  const hidden = names.find((name, index) => {
    const isRepeated = names.indexOf(name) < index && !sourceOptions.includes(name);
    const isOtherName = /[A-Z]/.test(name) && name !== 'safeGenerate';
    return isRepeated || isOtherName || options[index]!.startsWith('--model=');
  });
  if (hidden === undefined) return;
  throw new DomainError(
    'ambrel_invalid_input',
    `--${hidden}: name each option once, in small letters, with its value as the next argument`,
  );
}

const placeholder = /^\{\{asset:(\d+)\}\}$/;

/** Puts the files of the assets in the places of `{{asset:0}}` and so on. Each must be used. */
export function materializeManagedAssetArgs(
  args: readonly string[],
  assetCount: number,
  pathOf: (index: number) => string,
): string[] {
  const used = new Set<number>();
  refuseAssetsInPrompt(args);
  const placed = args.map((arg) => {
    if (!arg.includes('{{asset:')) return arg;
    const [, digits] = placeholder.exec(arg) ?? [];
    if (digits === undefined) {
      throw new Error('Ambrel CLI asset placeholder must be a complete argv value: {{asset:N}}');
    }
    const index = Number(digits);
    if (!(index < assetCount)) throw new Error(`Ambrel CLI asset placeholder is out of range: ${arg}`);
    used.add(index);
    return pathOf(index);
  });
  if (used.size < assetCount) throw new Error('Ambrel CLI has a managed asset that is not referenced by argv');
  return placed;
}
