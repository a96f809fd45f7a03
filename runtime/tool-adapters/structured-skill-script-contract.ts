/*
 * Defines what a skill script call and its result may look like, for the model as a schema and for
 * the program as normalizers. The input normalizer takes an unknown value, refuses fields that do
 * not belong to the action, and returns a fresh object with defaults filled in. The output
 * normalizer checks a result and cleans the text of a run. The limits stand both in the schema and
 * in the normalizers, so they have to be changed together.
 */
import { posix, win32 } from 'node:path';
import type { ToolJson } from '../kernel/tool-json.js';
import type {
  SkillFolderGrant,
  SkillRunPermissions,
  StructuredSkillScriptResult,
} from '../modules/skill-runtime/skill-script.js';
import type { StructuredSkillScriptInput } from '../modules/skill-runtime/structured-skill-script-service.js';
import type { ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { objectInput } from './adapter-shape.js';

export const STRUCTURED_SKILL_SCRIPT_CAPABILITY = 'skill.script.execute';
export const STRUCTURED_SKILL_SCRIPT_AGENT_TOOL_NAME = 'skill_script';
export const STRUCTURED_SKILL_SCRIPT_ITEM_ID = 'execute';
export const STRUCTURED_SKILL_SCRIPT_SPEC_VERSION = 1;

/** Users call their own skills what they like. A name is only looked up among those of the skills that there are. */
export const skillNamePattern = '^[^./\\\\\\s][^/\\\\\\n\\r]*$';
export const longestSkillName = 200;
const defaultSkillScriptTimeoutMs = 30_000;
const sha256 = /^[a-f0-9]{64}$/;
/**
 * Counted in UTF-8 bytes over all arguments together, whereas the limit for a single argument
 * counts string length.
 */
const maxArgumentBytes = 16 * 1024;
const maxOutputBytes = 256 * 1024;

/**
 * Throws on the first rule that is broken. Its own result passes through it again unchanged, which
 * matters because adapter and effect handler each normalize what they get.
 */
export function normalizeStructuredSkillScriptInput(value: unknown): StructuredSkillScriptInput {
  const input = objectInput(value, 'skill.script.execute input');
  const { action, language, skillName, dependencyHash } = input;
  if (action !== 'prepare' && action !== 'run') throw new Error('skill_script action is invalid');
  if (language !== 'javascript' && language !== 'python') throw new Error('skill_script language is invalid');
  if (typeof skillName !== 'string' || !new RegExp(skillNamePattern).test(skillName)) {
    throw new Error('skill_script skillName is invalid');
  }
  // The two actions share only three fields. A preparation with an `entry` is refused, and so is a
  // run with a `dependencyHash`, rather than having the extra field ignored.
  const own = action === 'prepare' ? ['dependencyHash'] : ['arguments', 'entry', 'permissions', 'timeoutMs'];
  refuseOthers(input, ['action', 'language', 'skillName', ...own], 'skill_script');
  if (action === 'prepare') {
    if (typeof dependencyHash === 'string' && sha256.test(dependencyHash)) {
      return { action, skillName, language, dependencyHash };
    }
    throw new Error('skill_script prepare is missing the Host-bound dependencyHash');
  }
  // Left out of the result when nothing is asked for, so the mere presence of `permissions` tells
  // the adapter that approval is needed.
  const permissions = normalizeSkillRunPermissions(input.permissions);
  return {
    action,
    skillName,
    language,
    entry: normalizeEntry(input.entry),
    arguments: normalizeArguments(input.arguments),
    timeoutMs: normalizeTimeout(input.timeoutMs),
    ...(permissions && { permissions }),
  };
}

function refuseOthers(value: Record<string, unknown>, known: readonly string[], label: string): void {
  // Looks at the names alone: an undeclared field is refused even if its value is undefined.
  if (Object.keys(value).some((name) => !known.includes(name))) {
    throw new Error(`${label} contains undeclared fields`);
  }
}

function normalizeEntry(entry: unknown): string {
  // Both kinds of slash are checked on every platform. `a/../b.js` and `a\..\b.py` are refused
  // because `..` stands between separators, while `dir/a..b.py` passes. A drive letter counts only
  // with a slash after it, as in `C:/x.py`. This looks at the text alone and does not touch the
  // disk.
  const isInside =
    isText(entry, 512) &&
    !entry.startsWith('/') &&
    !/^[A-Za-z]:[\\/]/.test(entry) &&
    !/(?:^|[\\/])\.\.(?:[\\/]|$)/.test(entry);
  if (isInside) return entry;
  throw new Error('skill_script entry must be a relative path inside the Skill root');
}

/**
 * The default applies to undefined only; null is no array and is refused.
 */
function normalizeArguments(value: unknown = []): string[] {
  const isArgument = (each: unknown) => typeof each === 'string' && each.length <= 2_048 && !each.includes('\0');
  const isSmall = Array.isArray(value) && value.length <= 32 && value.every(isArgument);
  // Joining with NUL adds one byte between neighbours, and no argument can contain that character
  // itself. Thus 32 arguments of 512 ASCII characters come to 16384 + 31 bytes and are refused.
  // The list is copied, so later changes to the caller's array have no effect here.
  if (isSmall && Buffer.byteLength(value.join('\0')) <= maxArgumentBytes) return [...value];
  throw new Error('skill_script arguments are invalid or too large');
}

function normalizeTimeout(value: unknown = defaultSkillScriptTimeoutMs): number {
  // Both ends are included. A string such as `"5000"` is not converted but refused, since
  // isSafeInteger accepts numbers only.
  if (Number.isSafeInteger(value) && Number(value) >= 1_000 && Number(value) <= 120_000) return Number(value);
  throw new Error('skill_script timeoutMs must be between 1000 and 120000');
}

/**
 * Returns undefined both for missing permissions and for permissions that grant nothing, so
 * callers have one form of "nothing extra" to deal with.
 */
export function normalizeSkillRunPermissions(value: unknown): SkillRunPermissions | undefined {
  if (value === undefined) return undefined;
  const permissions = objectInput(value, 'skill_script permissions');
  refuseOthers(permissions, ['localNetwork', 'filesystem'], 'skill_script permissions');
  const { localNetwork = false, filesystem = [] } = permissions;
  if (typeof localNetwork !== 'boolean') throw new Error('skill_script permissions.localNetwork must be boolean');
  if (!Array.isArray(filesystem) || filesystem.length > 8) {
    throw new Error('skill_script permissions.filesystem allows at most 8 directories');
  }
  const grants = filesystem.map(normalizeGrant);
  if (!localNetwork && grants.length === 0) return undefined;
  // Only what is granted is kept. `{ localNetwork: false, filesystem: [grant] }` becomes an object
  // with `filesystem` alone.
  return { ...(localNetwork && { localNetwork }), ...(grants.length > 0 && { filesystem: grants }) };
}

/**
 * The index goes into the message, so the caller learns which entry is not an object.
 */
function normalizeGrant(value: unknown, index: number): SkillFolderGrant {
  const grant = objectInput(value, `skill_script permissions.filesystem[${index}]`);
  refuseOthers(grant, ['directory', 'access'], 'skill_script filesystem grant');
  const { directory, access } = grant;
  // Paths in the style of either system are accepted wherever this runs: `/x` and `C:\y` pass,
  // `relative` does not.
  if (!isText(directory, 1_024) || !(posix.isAbsolute(directory) || win32.isAbsolute(directory))) {
    throw new Error('skill_script filesystem grant must be an absolute directory');
  }
  if (access !== 'read' && access !== 'read_write') throw new Error('skill_script filesystem grant access is invalid');
  return { directory, access };
}

/**
 * Text of nothing but blanks is refused, yet the text is never trimmed: callers get it back as it
 * was given.
 */
const isText = (value: unknown, maxLength: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= maxLength && !value.includes('\0');

/** What the model reads of what a script has said. */
export function normalizeStructuredSkillScriptOutput(value: unknown): StructuredSkillScriptResult {
  if (!isResult(objectInput(value, 'skill.script.execute output'))) {
    throw new Error('skill.script.execute output is invalid');
  }
  const result = value as StructuredSkillScriptResult;
  // A preparation has no output, which isResult has made sure of, so there is nothing to clean.
  if (result.action === 'prepare') return { ...result };
  // The Python of Windows says this first when it is started from a sandbox.
  const output = result.output.replace(/^Failed to find real location of [^\r\n]+\r?\n/, '');
  return { ...result, output };
}

/**
 * The two actions have results that exclude each other: a preparation names its environment and
 * dependency hash and has no output, a run has output and neither of the others.
 */
function isResult(value: Record<string, unknown>): boolean {
  const { schema, action, skillName, language, status, environment, dependencyHash, output } = value;
  const isKnown =
    schema === 'ambrel.structured-skill-script-result.v1' &&
    typeof skillName === 'string' &&
    new RegExp(skillNamePattern).test(skillName) &&
    (language === 'javascript' || language === 'python');
  if (!isKnown) return false;
  if (action === 'prepare') {
    const isEnvironment = environment === '.venv' || environment === 'node_modules';
    // A missing hash becomes the string `undefined` here, which fails the pattern.
    return status === 'prepared' && isEnvironment && sha256.test(String(dependencyHash)) && output === undefined;
  }
  // The size is taken in bytes and before normalizeStructuredSkillScriptOutput removes the first
  // line, so that line counts towards the limit.
  return (
    action === 'run' &&
    status === 'completed' &&
    typeof output === 'string' &&
    Buffer.byteLength(output) <= maxOutputBytes &&
    dependencyHash === undefined &&
    environment === undefined
  );
}

const text = (maxLength: number): ToolJson => ({ type: 'string', minLength: 1, maxLength });

/**
 * The input schema names the fields of both actions and requires only the shared ones; which of
 * the others belong to an action is settled by normalizeInput. `dependencyHash` is not offered to
 * the model, though a preparation needs it, so it has to be added before the input is normalized.
 */
export const structuredSkillScriptToolDefinition: ToolDefinition = {
  spec: {
    capability: STRUCTURED_SKILL_SCRIPT_CAPABILITY,
    specVersion: STRUCTURED_SKILL_SCRIPT_SPEC_VERSION,
    category: 'system',
    model: {
      name: STRUCTURED_SKILL_SCRIPT_AGENT_TOOL_NAME,
      description:
        "Execute a script from a currently discovered Skill using the App-bundled Node or Python runtime. prepare installs only from official registries according to a lockfile or hashed requirements into that writable Skill's node_modules or .venv, after requesting user approval. run accepts only a Skill-relative entry and bounded arguments. By default it may access the public internet, Skill and App temporary containers, and the current Project or Session workspace. The local machine, LAN, other private networks, or additional directories require one-time user approval. The caller cannot choose an executable, command string, or environment variables.",
      inputSchema: {
        type: 'object',
        additionalProperties: false,
        required: ['action', 'skillName', 'language'],
        properties: {
          action: { type: 'string', enum: ['prepare', 'run'] },
          skillName: { type: 'string', maxLength: longestSkillName, pattern: skillNamePattern },
          language: { type: 'string', enum: ['javascript', 'python'] },
          entry: text(512),
          arguments: { type: 'array', maxItems: 32, items: { type: 'string', maxLength: 2_048 } },
          timeoutMs: { type: 'integer', minimum: 1_000, maximum: 120_000 },
          permissions: {
            type: 'object',
            additionalProperties: false,
            properties: {
              localNetwork: { type: 'boolean' },
              filesystem: {
                type: 'array',
                maxItems: 8,
                items: {
                  type: 'object',
                  additionalProperties: false,
                  required: ['directory', 'access'],
                  properties: { directory: text(1_024), access: { type: 'string', enum: ['read', 'read_write'] } },
                },
              },
            },
          },
        },
      },
    },
    outputSchema: {
      type: 'object',
      additionalProperties: false,
      required: ['schema', 'action', 'skillName', 'language', 'status'],
      properties: {
        schema: { type: 'string' },
        action: { type: 'string', enum: ['prepare', 'run'] },
        skillName: { type: 'string' },
        language: { type: 'string' },
        status: { type: 'string', enum: ['prepared', 'completed'] },
        environment: { type: 'string' },
        dependencyHash: { type: 'string' },
        output: { type: 'string' },
      },
    },
  },
  normalizeInput: normalizeStructuredSkillScriptInput,
  normalizeOutput: normalizeStructuredSkillScriptOutput,
};
