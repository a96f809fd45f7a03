/*
 * Builds what the command line prints, as lists of lines that the caller writes; nothing is
 * written here. Runs, accounts and errors share `facts`, which gives them the same `name: value`
 * form, while help and usage are fixed text around the list of known commands.
 */
import type { AmbrelApiError, AmbrelRun } from './ambrel-client.js';
import { type GenerationCommand, generationCommands } from './commands.js';

/** One fact a line, so that programs can read it too. What has no value is left out. */
function facts(values: Record<string, string | number | boolean | undefined>, indent = ''): string[] {
  // Only undefined and the empty text are left out: `0` and `false` are facts and stay. A line
  // break inside a value shrinks to one space with the blanks around it, or the rest of the value
  // would look like a fact of its own.
  return Object.entries(values).flatMap(([name, value]) =>
    value === undefined || value === '' ? [] : [`${indent}${name}: ${String(value).replace(/\s*[\r\n]+\s*/g, ' ')}`],
  );
}

export function formatRun({ executionId, status, results, powerConsumption, powerBalanceAmount }: AmbrelRun): string[] {
  // The execution id has to stay the first line: `tellOf` in run-cli.ts prints it beforehand and
  // drops that line from this list. The index counts through all results, whatever their kind, so
  // an image and a video give `image[0]` and `video[1]`.
  return [
    ...facts({ executionId, status, powerConsumption, powerBalanceAmount }),
    ...results.flatMap(({ kind, ...result }, index) => [
      `${kind}[${index}]:`,
      ...facts({ status: result.status, url: result.url, poster: result.poster, error: result.error }, '  '),
    ]),
  ];
}

export function formatAccount({ id, powerBalanceAmount }: { id: string; powerBalanceAmount?: number }): string[] {
  return facts({ account: id, powerBalanceAmount });
}

/**
 * Upload errors carry only a code and a message. Their missing `httpStatus` and `retryable` then
 * simply give no line.
 */
type ReportedError = Pick<AmbrelApiError, 'code' | 'message'> & Partial<AmbrelApiError>;

export function formatError({ code, message, httpStatus, retryable }: ReportedError): string[] {
  return ['[error]', ...facts({ code, message, httpStatus, retryable })];
}

const usageLines = [
  'usage: ambrel <command> [--option value …]',
  '       ambrel status <execution id>',
  '       ambrel status --key <idempotency key>',
  '       ambrel info',
];

export function formatHelp(command?: GenerationCommand): string[] {
  if (!command) {
    const namesOf = (kind: string) => generationCommands.filter((known) => known.kind === kind).map(({ name }) => name);
    return [
      ...usageLines,
      '',
      `Images: ${namesOf('image').join(', ')}`,
      `Videos: ${namesOf('video').join(', ')}`,
      '',
      'ambrel <command> --help lists the options of a command.',
    ];
  }
  // A name that is not in the list arrives here as an image command and gets the image options.
  const { name, kind } = command;
  return [
    `usage: ambrel ${name} --prompt <text> [--option value …]`,
    '',
    `Makes ${kind === 'video' ? 'a video' : 'an image'}. It costs power points from the moment an execution id is named.`,
    '',
    '  --prompt <text>          what it shows',
    '  --aspect-ratio <w:h>     such as 1:1, 4:3, 3:4, 16:9 or 9:16',
    '  --image <file>           a picture to work on; may be repeated',
    ...(kind === 'video'
      ? [
          '  --video <file>           a video to work on',
          '  --audio <file>           sound to go with it',
          '  --duration <seconds>     its length',
        ]
      : [
          '  --image-size <size>      1K, 2K or 4K',
          '  --quality <name>         low, medium or high',
          '  --output-format <name>   jpeg or png',
        ]),
    '  --model <name>           where a command stands for several',
    '  --batch <number>         how many, up to 16',
    '',
    'Not every model takes every option: the tables of models say which.',
  ];
}

export const formatUsageFault = (message: string): string[] => [message, ...usageLines];
