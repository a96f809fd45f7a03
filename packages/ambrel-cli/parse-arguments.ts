/*
 * Turns the raw arguments into one request or one usage fault, which is returned and not thrown.
 * The first word decides what is wanted, then `readOptions` splits the rest into options and loose
 * words, and `status` alone may use such words. Options are not checked against the command:
 * unknown ones travel on in the request.
 */
import { findCommand, type GenerationCommand } from './commands.js';

export type SourceOption = 'image' | 'video' | 'audio' | 'custom-mask';

/** A file to work on, which is uploaded, or a public address, which is passed on. */
export interface SourceFile {
  option: SourceOption;
  path: string;
}

/**
 * Both forms of `status` share their kind, so callers tell them apart by whether `executionId` is
 * there.
 */
export type CliRequest =
  | { kind: 'help'; command?: GenerationCommand }
  | { kind: 'version' }
  | { kind: 'info' }
  | { kind: 'status'; executionId: string }
  | { kind: 'status'; idempotencyKey: string }
  | { kind: 'generate'; command: GenerationCommand; options: Record<string, string>; files: SourceFile[] };

export interface UsageFault {
  kind: 'usage';
  message: string;
}

const sourceOptions: readonly string[] = ['image', 'video', 'audio', 'custom-mask'] satisfies SourceOption[];

export function parseArguments(args: readonly string[]): CliRequest | UsageFault {
  const [first, ...rest] = args;
  if (first === undefined || first === '--help' || first === '-h' || first === 'help') return { kind: 'help' };
  if (first === '--version' || first === '-v') return { kind: 'version' };
  // Help and version have to be handled before this, since a leading dash is refused here. Any
  // other plain name passes, known or not, because `findCommand` accepts new models.
  if (!/^[\w.-]+$/.test(first) || first.startsWith('-')) return usage(`"${first}" is no command`);
  const read = readOptions(rest);
  if ('message' in read) return read;
  const { options, words } = read;
  // Help wins over whatever else was given, but only as an option: in `z-image --prompt --help` it
  // is the text of the prompt.
  if (options.some(([name]) => name === 'help')) {
    return first === 'info' || first === 'status' ? { kind: 'help' } : { kind: 'help', command: findCommand(first) };
  }
  if (first === 'status') {
    const [executionId, surplus] = words;
    const [, idempotencyKey] = options.find(([name]) => name === 'key') ?? [];
    if (idempotencyKey && !executionId) return { kind: 'status', idempotencyKey };
    // Refuses nothing at all, an id together with a key, and a second id.
    if (!executionId || idempotencyKey || surplus !== undefined) {
      return usage('status takes the id of one execution, or the key of one order');
    }
    return { kind: 'status', executionId };
  }
  if (words.length > 0) return usage(`"${words[0]}" belongs to no option`);
  if (first === 'info') return { kind: 'info' };
  const isSource = (name: string): name is SourceOption => sourceOptions.includes(name);
  // Of a repeated option the last value counts, whereas source files are all kept in their order:
  // two `--image` give two entries.
  return {
    kind: 'generate',
    command: findCommand(first),
    options: Object.fromEntries(options.filter(([name]) => !isSource(name))),
    files: options.flatMap(([option, path]) => (isSource(option) ? [{ option, path }] : [])),
  };
}

/**
 * The name must run up to `=` or the end, so `--ar 16:9, a boat` is no option but can be a value.
 * The `s` flag lets a value after `=` contain line breaks.
 */
const optionForm = /^--([a-z][\w-]*)(?:=(.*))?$/is;

/** What people write may look like an option. */
const freeText = 'prompt';

/** `--name value`, `--name=value`, and `--name` alone for "true". */
function readOptions(args: readonly string[]): { options: [string, string][]; words: string[] } | UsageFault {
  const options: [string, string][] = [];
  const words: string[] = [];
  for (let index = 0; index < args.length; index += 1) {
    const arg = args[index]!;
    if (!arg.startsWith('--')) {
      words.push(arg);
      continue;
    }
    const [, name, value] = optionForm.exec(arg) ?? [];
    if (!name) return usage(`"${arg}" is no option`);
    const next = args[index + 1];
    // `--loop --image a.png` makes `loop` "true", because what follows looks like an option. The
    // prompt takes the next argument whatever it looks like; other options need the `=` form for
    // such a value.
    if (value !== undefined) options.push([name, value]);
    else if (next === undefined || (name !== freeText && optionForm.test(next))) options.push([name, 'true']);
    else {
      options.push([name, next]);
      index += 1;
    }
  }
  return { options, words };
}

const usage = (message: string): UsageFault => ({ kind: 'usage', message });
