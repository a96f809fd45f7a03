/*
 * Defines what a commit of project file content looks like for two capabilities, an edit and a
 * write. Both share the item id, the output shape and one input normalizer that branches on the
 * capability; an edit alone carries the identity of the file as it was read. Each tool definition
 * pairs JSON schemas for the model with these normalizers. The schemas are the looser half: blank
 * paths, NUL characters and the byte limit on content are caught only when the input is
 * normalized.
 */
import type { JsonRecord, ToolJson } from '../kernel/tool-json.js';
import {
  type PersistedProjectFileIdentity,
  projectFileIdentityFields,
} from '../project-tools/project-file-identity.js';
import type { ObjectSchema, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { objectInput } from './adapter-shape.js';

export const PROJECT_FILE_EDIT_CAPABILITY = 'project.file.edit.commit';
export const PROJECT_FILE_WRITE_CAPABILITY = 'project.file.write.commit';
export const PROJECT_FILE_EDIT_AGENT_TOOL_NAME = 'edit';
export const PROJECT_FILE_WRITE_AGENT_TOOL_NAME = 'write';
export const PROJECT_FILE_COMMIT_ITEM_ID = 'commit';
export const PROJECT_FILE_COMMIT_SPEC_VERSION = 1;
export const PROJECT_FILE_COMMIT_ADAPTER_ID = 'builtin.project-file.commit';
export const PROJECT_FILE_COMMIT_ADAPTER_VERSION = '1';

const maxPathLength = 4096;
/**
 * Counted in UTF-8 bytes (16,777,216), whereas the path limit above counts UTF-16 units. The
 * schema does not mention this limit, so the normalizer is what holds it.
 */
const maxContentBytes = 16 * 1024 * 1024;

/**
 * The literal types kept by `as const` feed the capability union below, so an entry added here
 * also widens what the normalizer and the definitions accept.
 */
export const projectFileCommitToolBindings = [
  {
    capability: PROJECT_FILE_EDIT_CAPABILITY,
    itemId: PROJECT_FILE_COMMIT_ITEM_ID,
    modelToolName: PROJECT_FILE_EDIT_AGENT_TOOL_NAME,
    titleKey: 'durable.task.projectFileEdit',
  },
  {
    capability: PROJECT_FILE_WRITE_CAPABILITY,
    itemId: PROJECT_FILE_COMMIT_ITEM_ID,
    modelToolName: PROJECT_FILE_WRITE_AGENT_TOOL_NAME,
    titleKey: 'durable.task.projectFileWrite',
  },
] as const;
export type ProjectFileCommitCapability = (typeof projectFileCommitToolBindings)[number]['capability'];

export type ProjectFileCommitInput = {
  path: string;
  /** The whole file. */
  content: string;
  /** Only of an edit: the file as it was read. */
  expectedIdentity?: JsonRecord<PersistedProjectFileIdentity>;
};

type ProjectFileCommitOutput = { path: string; byteSize: number; contentHash: string };

export function normalizeProjectFileCommitInput(
  capability: ProjectFileCommitCapability,
  value: unknown,
): ProjectFileCommitInput {
  const input = objectInput(value, capability);
  const isEdit = capability === PROJECT_FILE_EDIT_CAPABILITY;
  // A write that carries expectedIdentity is refused as having an unknown field; it is not
  // silently ignored.
  const fields = ['path', 'content', ...(isEdit ? ['expectedIdentity'] : [])];
  const unknownField = Object.keys(input).find((name) => !fields.includes(name));
  if (unknownField !== undefined) throw new Error(`${capability} does not support field ${unknownField}`);
  const { path, content, expectedIdentity } = input;
  // Trimming serves only to detect a blank path. The path is returned with its spaces, since they
  // can be part of a file name.
  if (typeof path !== 'string' || !path.trim() || path.length > maxPathLength || path.includes('\0')) {
    throw new Error('Project file commit path is invalid');
  }
  // An empty string passes, so a file may be committed empty. Bytes count, not characters:
  // 8,388,608 times "é" just fits, and one more fails.
  if (typeof content !== 'string' || Buffer.byteLength(content) > maxContentBytes) {
    throw new Error(`Project file commit content must not exceed ${maxContentBytes} bytes`);
  }
  // Spreading false adds nothing, so the result of a write has no expectedIdentity key at all, not
  // one set to undefined.
  return { path, content, ...(isEdit && { expectedIdentity: normalizeIdentity(expectedIdentity) }) };
}

function normalizeIdentity(value: unknown): JsonRecord<PersistedProjectFileIdentity> {
  const identity = objectInput(value, 'Project edit identity');
  const isDigits = (member: unknown) => typeof member === 'string' && /^\d+$/.test(member);
  // The equal count and the check of each listed field together demand exactly these keys: an
  // extra key breaks the count, and a missing one reads as undefined, which is not a digit string.
  if (
    Object.keys(identity).length !== projectFileIdentityFields.length ||
    !projectFileIdentityFields.every((key) => isDigits(identity[key]))
  ) {
    throw new Error('Project edit identity is invalid');
  }
  // Rebuilt in the order of the field list, so the order in which the caller wrote the keys leaves
  // no trace.
  return Object.fromEntries(
    projectFileIdentityFields.map((key) => [key, identity[key]]),
  ) as PersistedProjectFileIdentity;
}

/**
 * Unlike the input, surplus fields are dropped here without an error. A size of 0 is valid, and a
 * hash with capital letters is not.
 */
export function normalizeProjectFileCommitOutput(value: unknown): ProjectFileCommitOutput {
  const { path, byteSize, contentHash } = objectInput(value, 'Project file commit output');
  if (
    typeof path !== 'string' ||
    !path ||
    !Number.isSafeInteger(byteSize) ||
    (byteSize as number) < 0 ||
    typeof contentHash !== 'string' ||
    !/^[a-f0-9]{64}$/.test(contentHash)
  ) {
    throw new Error('Project file commit output is invalid');
  }
  return { path, byteSize: byteSize as number, contentHash };
}

export const projectFileEditCommitToolDefinition = toolDefinition(
  PROJECT_FILE_EDIT_CAPABILITY,
  PROJECT_FILE_EDIT_AGENT_TOOL_NAME,
  'Atomically commit the final content computed and validated by PI edit to the current Project.',
);
export const projectFileWriteCommitToolDefinition = toolDefinition(
  PROJECT_FILE_WRITE_CAPABILITY,
  PROJECT_FILE_WRITE_AGENT_TOOL_NAME,
  'Atomically commit the final content from PI write to the current Project.',
);

/**
 * Called by the two constants above while the module loads. That works because function
 * declarations are hoisted, but constants it reads, such as maxPathLength, must stay declared
 * above those calls.
 */
function toolDefinition(capability: ProjectFileCommitCapability, name: string, description: string): ToolDefinition {
  const digits = { type: 'string', pattern: '^\\d+$' };
  const inputProperties: Record<string, ToolJson> = {
    path: { type: 'string', minLength: 1, maxLength: maxPathLength },
    content: { type: 'string' },
    ...(capability === PROJECT_FILE_EDIT_CAPABILITY && {
      expectedIdentity: closedObject(Object.fromEntries(projectFileIdentityFields.map((key) => [key, digits]))),
    }),
  };
  return {
    spec: {
      capability,
      specVersion: PROJECT_FILE_COMMIT_SPEC_VERSION,
      category: 'system',
      model: { name, description, inputSchema: closedObject(inputProperties) },
      outputSchema: closedObject({
        path: { type: 'string' },
        byteSize: { type: 'integer', minimum: 0 },
        contentHash: { type: 'string', pattern: '^[a-f0-9]{64}$' },
      }),
    },
    normalizeInput: (input) => normalizeProjectFileCommitInput(capability, input),
    normalizeOutput: normalizeProjectFileCommitOutput,
  };
}

/** Every property is required. */
function closedObject(properties: Record<string, ToolJson>): ObjectSchema {
  return { type: 'object', additionalProperties: false, required: Object.keys(properties), properties };
}
