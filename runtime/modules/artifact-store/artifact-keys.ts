import { sha256Hex } from '../../../platform/sha256-hex.js';
import { ArtifactWriterError } from './artifact-writer-error.js';

/** Names follow from the execution alone, so whoever runs it again finds what it has left. Stored ones rely on that. */
export function stableExecutionKey(executionId: string): string {
  return `exec_${identityDigest('execution', executionId)}`;
}

export function stableArtifactIdentity(executionId: string, ordinal: number): { itemId: string; fileId: string } {
  if (!Number.isSafeInteger(ordinal) || ordinal < 0) {
    throw new ArtifactWriterError('Artifact ordinal must be a non-negative safe integer');
  }
  return {
    itemId: `artifact_${identityDigest('item', executionId, ordinal)}`,
    fileId: `file_${identityDigest('file', executionId, ordinal)}`,
  };
}

function identityDigest(namespace: string, executionId: string, ordinal?: number): string {
  const isValid =
    typeof executionId === 'string' &&
    executionId.trim() !== '' &&
    executionId.length <= 512 &&
    !executionId.includes('\0');
  if (!isValid) throw new ArtifactWriterError('executionId is invalid');
  const parts = [`ambrel:${namespace}:v1`, executionId, ...(ordinal === undefined ? [] : [String(ordinal)])];
  return sha256Hex(parts.join('\0')).slice(0, 40);
}

export function artifactObjectKey(fileId: string): string {
  if (!/^file_[0-9a-f]{40}$/.test(fileId)) throw new ArtifactWriterError('Artifact fileId is invalid');
  return `objects/${fileId.slice(5, 7)}/${fileId}.artifact`;
}

/** Whether a file lies in the store, where none ever changes. */
export const isStoredArtifact = (path: string): boolean => /[\\/]file_[0-9a-f]{40}\.artifact$/.test(path);

export function artifactManifestKey(executionKey: string): string {
  return `manifests/${executionKey}.json`;
}

/** The extension with its dot and in lower case, if it is safe to use. */
export function safeExtension(extension?: string): string | undefined {
  if (!extension) return undefined;
  const normalized = (extension.startsWith('.') ? extension : `.${extension}`).toLowerCase();
  if (!/^\.[a-z0-9]{1,12}$/.test(normalized)) throw new ArtifactWriterError('Artifact file extension is invalid');
  return normalized;
}
