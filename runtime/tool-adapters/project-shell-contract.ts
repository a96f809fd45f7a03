/*
 * Sets the input and output rules that shell tools share, and bounds what the model reads of a
 * command's output. A definition made by shellToolDefinition always uses the output normalizer
 * from here, while the input normalizer and extra fields come from the caller. Output may be
 * bounded more than once on its way, first in the language of the conversation and later with the
 * default copy, so the bounding recognises its own mark and leaves such text alone.
 */
import { supportedLocales } from '../../shared/copy/locale.js';
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
  persistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { holdsBearerToken, type ToolJson } from '../kernel/tool-json.js';
import { projectShellLimits } from '../project-tools/project-shell-command.js';
import type { ObjectSchema, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { objectInput } from './adapter-shape.js';

export const PROJECT_SHELL_CAPABILITY = 'system.shell.exec';
export const PROJECT_SHELL_AGENT_TOOL_NAME = 'bash';
export const PROJECT_SHELL_ITEM_ID = 'execute';
export const PROJECT_SHELL_SPEC_VERSION = 1;

export type ProjectShellInput = { command: string; timeoutMs: number };
/** The output of a command that has succeeded; any other one fails its call. */
export type ProjectShellOutput = { runId: string; status: 'completed'; exitCode: 0; output: string };

const { maxCommandLength, defaultTimeoutMs, maxTimeoutMs } = projectShellLimits;
const maxOutputBytes = 40 * 1024;
const maxOutputLines = 1_500;

export function normalizeProjectShellInput(value: unknown): ProjectShellInput {
  // The default replaces only undefined. A timeout of null becomes 0 in the conversion below and
  // fails the range check.
  const { command, timeoutMs = defaultTimeoutMs } = closedInput(value, PROJECT_SHELL_CAPABILITY, [
    'command',
    'timeoutMs',
  ]);
  // The length is measured before trimming, so spaces around the command count towards the limit.
  if (typeof command !== 'string' || !command.trim() || command.length > maxCommandLength || command.includes('\0')) {
    throw new Error('Project Shell command is empty, too long, or invalid');
  }
  if (holdsBearerToken(command)) {
    throw new Error(
      'Project Shell command cannot contain a Bearer Token; credentials require a dedicated Host capability',
    );
  }
  // A numeric string such as "5000" is accepted and becomes 5000. The range test is negated as a
  // whole because NaN fails every comparison: "abc" is thus refused, whereas testing for too small
  // or too large would let it through.
  const milliseconds = Number(timeoutMs);
  if (!(milliseconds >= 1_000 && milliseconds <= maxTimeoutMs)) {
    throw new Error(`Project Shell timeoutMs must be between 1000 and ${maxTimeoutMs}`);
  }
  return { command: command.trim(), timeoutMs: milliseconds };
}

export function closedInput(value: unknown, label: string, fields: readonly string[]): Record<string, unknown> {
  const input = objectInput(value, label);
  const unknownField = Object.keys(input).find((name) => !fields.includes(name));
  if (unknownField !== undefined) throw new Error(`${label} does not support field ${unknownField}`);
  return input;
}

export function normalizeProjectShellOutput(value: unknown): ProjectShellOutput {
  const { runId, status, exitCode, output } = objectInput(value, 'Project Shell output');
  if (typeof runId !== 'string' || !runId || status !== 'completed' || exitCode !== 0 || typeof output !== 'string') {
    throw new Error('Project Shell output is invalid');
  }
  // No conversation copy is at hand here, so the default one serves. Text that was already bounded
  // keeps the mark of its own language.
  return { runId, status, exitCode, output: boundedShellOutput(output, defaultPersistedConversationCopy) };
}

/**
 * Marks of all supported languages, because text may have been bounded in another language than
 * the one in use now.
 */
const truncationMarks = supportedLocales.map(
  (locale) => `${persistedConversationCopy(locale, 'shell.outputTruncated')}\n`,
);

/** What the model reads of an output: its end, as the command has written it. Bounded once, it stays. */
export function boundedShellOutput(output: string, copy: ConversationCopy): string {
  // The mark is set aside before measuring. Of 2,000 short lines, the first pass keeps the last
  // 1,500 and puts the mark on top. Were the mark counted in a second pass, the text would be over
  // the limit again and lose another line; without it, the 1,500 lines fit and the output returns
  // unchanged.
  const mark = truncationMarks.find((candidate) => output.startsWith(candidate)) ?? '';
  const text = output.slice(mark.length);
  const end = endOf(text);
  return end === text ? output : `${copy('shell.outputTruncated')}\n${end}`;
}

function endOf(text: string): string {
  let end = text.split('\n').slice(-maxOutputLines).join('\n');
  // Drops about an eighth from the front per round until the bytes fit, so the cut may fall within
  // a line. 49,152 ASCII characters shrink to 43,008 and then to 37,632, which is below 40,960.
  // The minimum of 1 keeps the loop moving once fewer than 8 characters are left.
  while (Buffer.byteLength(end) > maxOutputBytes && end.length > 1) end = end.slice(Math.max(1, end.length >> 3));
  return end;
}

const outputSchema: ObjectSchema = {
  type: 'object',
  additionalProperties: false,
  required: ['runId', 'status', 'exitCode', 'output'],
  properties: {
    runId: { type: 'string', minLength: 1 },
    status: { type: 'string', enum: ['completed'] },
    exitCode: { type: 'integer', enum: [0] },
    output: { type: 'string' },
  },
};

const inputProperties = {
  command: { type: 'string', minLength: 1, maxLength: maxCommandLength },
  timeoutMs: { type: 'number', minimum: 1_000, maximum: maxTimeoutMs, default: defaultTimeoutMs },
};

export function shellToolDefinition(tool: {
  capability: string;
  name: string;
  description: string;
  properties?: Record<string, ToolJson>;
  normalizeInput: ToolDefinition['normalizeInput'];
}): ToolDefinition {
  const { capability, name, description, normalizeInput } = tool;
  // Extra properties come last and so replace a shared one of the same name. The schema requires
  // them all, timeoutMs too, although the normalizer above accepts input without it.
  const properties = { ...inputProperties, ...tool.properties };
  return {
    spec: {
      capability,
      specVersion: PROJECT_SHELL_SPEC_VERSION,
      category: 'system',
      model: {
        name,
        description,
        inputSchema: { type: 'object', additionalProperties: false, required: Object.keys(properties), properties },
      },
      outputSchema,
    },
    normalizeInput,
    normalizeOutput: normalizeProjectShellOutput,
  };
}
