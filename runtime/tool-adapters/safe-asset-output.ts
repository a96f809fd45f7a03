import { cutText } from '../../platform/file-names.js';
import type { ProjectFileLocation } from '../../shared/contracts/assets.js';
import { cloneToolJson, redactRuntimeLocators, type ToolJson } from '../kernel/tool-json.js';
import { isOpaqueId, objectInput } from './adapter-shape.js';

// What models may read of the asset library: no place on this machine, no address, no digest and no secret.

const longestText = 240;
const mostBytes = 256 * 1024;

/** A name or role as it may be shown. One that still looks like a secret is left out as a whole. */
export function safeAssetText(value: string): string {
  const text = cutText(redactRuntimeLocators(value), longestText);
  return holdsLocator(text) ? '[redacted]' : text;
}

export function safeAssetId(value: string, label: string): string {
  if (isOpaqueId(value)) return value;
  throw new Error(`Asset Tool ${label} is not a safe opaque ID`);
}

/** A file of the project, for the shell of the agent. Nothing for one whose name looks like a secret: it could not be told. */
export function safeProjectFile(file: ProjectFileLocation): ProjectFileLocation | undefined {
  const steps = file.projectRelativePath.split('/');
  const isInside = !file.projectRelativePath.includes('\\') && !steps.some((step) => ['', '.', '..'].includes(step));
  if (!isOpaqueId(file.cwdId) || !isInside) throw new Error('Asset Project file reference is invalid');
  return holdsLocator(file.projectRelativePath) ? undefined : file;
}

export function boundedSafeOutput(capability: string, value: unknown): ToolJson {
  const output = objectInput(value, 'Asset Tool output');
  if (output.schema !== `ambrel.${capability}.v1`) throw new Error('Asset Tool output schema is invalid');
  assertSafe(output as ToolJson, 'output');
  if (Buffer.byteLength(JSON.stringify(output)) > mostBytes) {
    throw new Error('Asset Tool output exceeds the safe limit');
  }
  return cloneToolJson(output as ToolJson);
}

const forbiddenField =
  /path|locator|url|hash|digest|tenant|acl|secret|password|credential|authorization|cookie|api.?key/i;

function assertSafe(value: ToolJson | undefined, path: string): void {
  if (typeof value === 'string') {
    if (holdsLocator(value)) throw new Error(`Asset Tool ${path} contains a Runtime locator or secret`);
    return;
  }
  if (typeof value !== 'object' || value === null) return;
  if (Array.isArray(value)) {
    for (const [index, entry] of value.entries()) assertSafe(entry, `${path}[${index}]`);
    return;
  }
  for (const [name, member] of Object.entries(value)) {
    if (name !== 'projectRelativePath' && forbiddenField.test(name)) {
      throw new Error(`Asset Tool ${path}.${name} contains a forbidden field`);
    }
    assertSafe(member, `${path}.${name}`);
  }
}

/** What the redaction leaves as it is, it may also leave behind: a marked parameter is no secret any more. */
const holdsLocator = (text: string) => redactRuntimeLocators(text) !== text;
