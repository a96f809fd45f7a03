import { sha256Hex } from '../../../../platform/sha256-hex.js';
import { grantLabel } from './grant-label.js';

/** A command that asks for more than the sandbox gives. */
export interface ShellApprovalRequest {
  command: string;
  /** A project folder, or `session`. */
  cwdId: string;
  elevation: {
    localNetwork: boolean;
    hostReadPaths: string[];
    hostWritePaths: string[];
    automationBundleIds: string[];
    /** What the user has read, because the command runs it. */
    programs?: readonly unknown[];
  };
}

/**
 * What a user may allow for the rest of a conversation: the command may vary in its operands, but not in its first words,
 * its folder or its permissions. Nothing when the command must be asked for each time.
 */
export function shellApprovalSessionGrant({
  command,
  cwdId,
  elevation,
}: ShellApprovalRequest): { key: string; label: string } | undefined {
  const prefix = prefixWords(command);
  if (!prefix) return undefined;
  // Standing grants are found by the hash of this text: neither its members nor their order may change.
  const policy = JSON.stringify({
    version: 1,
    prefix,
    cwdId,
    localNetwork: elevation.localNetwork,
    hostReadPaths: elevation.hostReadPaths.toSorted(),
    hostWritePaths: elevation.hostWritePaths.toSorted(),
    automationBundleIds: elevation.automationBundleIds.toSorted(),
    ...(elevation.programs && { programs: elevation.programs }),
  });
  return {
    key: `shell-prefix:${sha256Hex(policy)}`,
    label: grantLabel(`Allow “${prefix.join(' ')}” with the same permissions in this conversation`),
  };
}

/** The words that a standing grant would cover. */
export function shellApprovalCommandPrefix(command: string): string | undefined {
  return prefixWords(command)?.join(' ');
}

function prefixWords(command: string): string[] | undefined {
  const words = tokenizeSimpleCommand(command);
  const [program, first] = words ?? [];
  if (!words || !program || first === undefined || program.includes('=')) return undefined;
  // Any other file may be another program by the next time: ordinary commands write in the project.
  if (program.includes('/') && !/^(?!.*\/\.\.?\/)\/(?:usr|bin|opt|nix)\//.test(program)) return undefined;
  const name = program.slice(program.lastIndexOf('/') + 1).toLowerCase();
  const length = prefixLengths.get(name)?.(words.slice(1)) ?? 0;
  return length > 0 ? words.slice(0, length) : undefined;
}

/** Tells from the words after the program how many words, the program included, the grant names; 0: no grant. */
type PrefixLength = (operands: readonly string[]) => number;

const packageCommands = new Set(['add', 'exec', 'install', 'run', 'test', 'update', 'upgrade', 'dlx']);
/** Commands that run what the next word names. */
const runningPackageCommands = new Set(['exec', 'dlx', 'run', 'test']);

const packageManager: PrefixLength = ([command = '', target]) => {
  if (!packageCommands.has(command)) return 0;
  if (!runningPackageCommands.has(command)) return 2;
  return target && !isOption(target) ? 3 : 0;
};

const subcommands =
  (...allowed: string[]): PrefixLength =>
  ([command = '']) =>
    allowed.includes(command) ? 2 : 0;

const githubReads = new Map([
  ['issue', ['list', 'status', 'view']],
  ['pr', ['checks', 'diff', 'list', 'status', 'view']],
  ['release', ['download', 'list', 'view']],
  ['repo', ['list', 'view']],
  ['run', ['list', 'view', 'watch']],
]);

const curlReads = new Set(['-I', '--head', '-sI', '-sL', '-fsSL']);

/** Programs that are not here, such as shells and interpreters, can do anything and are asked for each time. */
const prefixLengths = new Map<string, PrefixLength>([
  ['pnpm', packageManager],
  ['npm', packageManager],
  ['yarn', packageManager],
  ['bun', packageManager],
  ['npx', ([target = '']) => (isOption(target) ? 0 : 2)],
  ['gh', ([group = '', action = '']) => (githubReads.get(group)?.includes(action) ? 3 : 0)],
  ['git', (operands) => (operands.slice(1).every(isHarmlessForGit) ? gitDownloads(operands) : 0)],
  ['cargo', subcommands('build', 'check', 'fetch', 'run', 'test')],
  ['go', subcommands('build', 'env', 'mod', 'run', 'test')],
  ['brew', subcommands('fetch', 'info', 'install', 'list', 'search', 'update', 'upgrade')],
  // An option further back can turn a download into an upload or a deletion.
  ['curl', ([read = '', ...rest]) => (curlReads.has(read) && rest.every(isCurlRead) ? 2 : 0)],
  ['dig', () => 1],
  ['nslookup', () => 1],
]);

const gitDownloads = subcommands('clone', 'fetch', 'ls-remote', 'pull');

/** Options by which Git runs nothing. With others, such as `--upload-pack` and `-c`, it runs whatever they name. */
const isHarmlessForGit = (operand: string): boolean =>
  !isOption(operand) ||
  /^(?:-[bpqv]|--(?:all|bare|branch|depth|ff-only|filter|heads|no-tags|progress|prune|quiet|rebase|single-branch|tags|verbose)(?:=.*)?)$/.test(
    operand,
  );

function isCurlRead(operand: string): boolean {
  return !isOption(operand) || curlReads.has(operand);
}

function isOption(word: string): boolean {
  return word.startsWith('-');
}

/**
 * The words of a shell command that does one thing with fixed words. Nothing for any other: one with substitutions,
 * patterns, redirections, several commands or several lines, or with a quote that does not end.
 */
function tokenizeSimpleCommand(command: string): string[] | undefined {
  // Refused in quotes too, where some of them would be harmless.
  if (/[$`\n\r]/.test(command)) return undefined;
  const words: string[] = [];
  let word: string | undefined;
  let quote: string | undefined;
  for (let index = 0; index < command.length; index += 1) {
    const character = command[index]!;
    if (character === quote) {
      quote = undefined;
    } else if (character === '\\' && quote !== "'") {
      index += 1;
      if (index === command.length) return undefined;
      word = (word ?? '') + command[index];
    } else if (quote) {
      word += character;
    } else if (character === "'" || character === '"') {
      quote = character;
      word ??= ''; // Quotes with nothing in them are a word as well.
    } else if (/\s/.test(character)) {
      if (word !== undefined) words.push(word);
      word = undefined;
    } else if (/[;&|<>()*?[\]{}]/.test(character)) {
      return undefined;
    } else {
      word = (word ?? '') + character;
    }
  }
  if (quote) return undefined;
  return word === undefined ? words : [...words, word];
}
