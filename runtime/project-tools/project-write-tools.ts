import { mkdirSync } from 'node:fs';
import { relative, resolve } from 'node:path';
import type { AgentTool, AgentToolResult } from '../../packages/agent-loop/agent-tool.js';
import { createEditToolDefinition, type EditOperations } from '../../packages/agent-loop/file-tools/edit-tool.js';
import { createWriteToolDefinition, type WriteOperations } from '../../packages/agent-loop/file-tools/write-tool.js';
import { isNativePathInside } from '../../platform/native-path.js';
import type { PersistedProjectFileIdentity } from './project-file-identity.js';
import { ProjectWriteBoundary } from './project-write-boundary.js';
import type { SeenFiles } from './seen-files.js';
import { resolvePathAlias, skillPathAliases } from './skill-path-alias.js';
import { type ServedCall, toolForEachCall } from './tool-for-each-call.js';

export type { PersistedProjectFileIdentity } from './project-file-identity.js';
export {
  ProjectExternalWriteApprovalRequired,
  ProjectWriteBoundary,
  type ProjectWriteResult,
} from './project-write-boundary.js';

export interface ProjectWriteToolOptions {
  /** The folder of the run. */
  projectRoot: string;
  /** Folders of the application that the agent may change, such as that of the user's skills. */
  managedRoots?: readonly string[];
  /** Carries out a change in one of these folders, when the user agrees to its words. */
  askForManaged?(change: ManagedChange, act: () => Promise<AgentToolResult>): Promise<AgentToolResult>;
  /** Folders of skills by the short names that the prompt gives them. Most of them are only for reading. */
  pathAliases?: Readonly<Record<string, string>>;
  /** True only for a place that the user has allowed, given by its real path. */
  allowProtectedPaths?: boolean;
  /** The files that the agent has seen: `write` replaces no others. */
  seenFiles?: SeenFiles;
}

export interface ManagedChange {
  toolCallId: string;
  toolName: string;
  /** The folder, as `managedRoots` names it. */
  root: string;
  words: string;
  signal?: AbortSignal;
}

/** A change that is worked out and still has to be put on disk. */
export interface ProjectFileCommitRequest {
  toolCallId: string;
  kind: 'edit' | 'write';
  /** The path from the project folder, with `/` between names. */
  path: string;
  /** The whole file. */
  content: string;
  /** The identity of an edited file as it was read. */
  expectedIdentity?: PersistedProjectFileIdentity;
  signal?: AbortSignal;
}
export type CommitProjectFile = (request: ProjectFileCommitRequest) => Promise<unknown>;

/** `edit` and `write`, in this order. In the project folder, changes go through `commit` if there is one. */
export function createProjectWriteToolDefinitions(
  options: ProjectWriteToolOptions,
  commit?: CommitProjectFile,
): AgentTool[] {
  const { projectRoot, managedRoots = [], pathAliases, allowProtectedPaths, seenFiles } = options;
  const { askForManaged = (_change, act) => act() } = options;
  const toolsFor = (boundary: ProjectWriteBoundary, commitThere?: CommitProjectFile) => [
    editTool(boundary, { commit: commitThere, seenFiles }),
    writeTool(boundary, { commit: commitThere, seenFiles }),
  ];
  const applicationFolder = (root: string) =>
    new ProjectWriteBoundary({ projectRoot: root, allowProtectedPaths, isApplicationFolder: true });
  const managed = [...new Set(managedRoots.map((root) => resolve(root)))];
  const aliases = skillPathAliases(pathAliases);
  /** A short name that was taken for a folder would leave the skill where nobody looks for it. */
  const withoutAlias = (path: string): string => {
    const expanded = resolvePathAlias(aliases, path);
    if (expanded === undefined) return path;
    if ([projectRoot, ...managed].some((root) => isNativePathInside(root, expanded))) return expanded;
    throw new Error(`${path} can only be read. Skills of the user are written to CUSTOM:`);
  };
  const project = new ProjectWriteBoundary({ projectRoot, allowProtectedPaths });
  return toolsFor(project, commit).map((tool, index) => ({
    ...tool,
    async execute(toolCallId, written, signal, ...context) {
      const path = withoutAlias((written as { path: string }).path);
      const args = { ...(written as object), path };
      const target = resolve(projectRoot, path);
      const owner = managed.find((root) => isNativePathInside(root, target));
      if (owner === undefined) return tool.execute(toolCallId, args, signal, ...context);
      const words = `${relative(owner, target)}\n\n${wordsOfChange(tool.name, written)}`;
      return askForManaged({ toolCallId, toolName: tool.name, root: owner, words, signal }, async () => {
        // The first skill of the user may be the first file there.
        mkdirSync(owner, { recursive: true });
        return toolsFor(applicationFolder(owner))[index]!.execute(toolCallId, args, signal, ...context);
      });
    },
  }));
}

/** What `write` or `edit` would put into the file, for somebody who is asked about it. A call may hold what its tool ignores. */
export function wordsOfChange(toolName: string, args: unknown): string {
  if (toolName === 'write') return (args as { content: string }).content;
  const { edits } = args as { edits: { oldText: string; newText: string }[] };
  return edits.map(({ oldText, newText }) => `${oldText}\n→\n${newText}`).join('\n\n');
}

interface FileChanges {
  commit?: CommitProjectFile;
  seenFiles?: SeenFiles;
}

function editTool(boundary: ProjectWriteBoundary, changes: FileChanges): AgentTool {
  return toolForEachCall((call) =>
    createEditToolDefinition(boundary.projectRoot, { operations: editOperations(boundary, call, changes) }),
  );
}

function editOperations(
  boundary: ProjectWriteBoundary,
  call: ServedCall,
  { commit, seenFiles }: FileChanges,
): EditOperations {
  const { toolCallId, signal } = call;
  let expectedIdentity: PersistedProjectFileIdentity | undefined;
  let isSeen = false;
  return {
    async access(path) {
      signal?.throwIfAborted();
      boundary.requireEditable(path);
    },
    async readFile(path) {
      const { bytes, identity } = await boundary.readForEdit(path);
      signal?.throwIfAborted();
      expectedIdentity = identity;
      // The agent has changed a place in it, and knows the rest only if it did before.
      isSeen = seenFiles?.hasSeen(path, bytes) ?? false;
      return bytes;
    },
    async writeFile(path, content) {
      if (!expectedIdentity) throw new Error('Project edit is missing the read identity from the same invocation');
      const change = { expectedIdentity, signal };
      if (!commit) await boundary.writeAtomic(path, content, change);
      else await commit({ toolCallId, kind: 'edit', path: boundary.relativeTarget(path), content, ...change });
      if (isSeen) seenFiles?.noteWritten(path, content);
    },
  };
}

function writeTool(boundary: ProjectWriteBoundary, changes: FileChanges): AgentTool {
  return toolForEachCall((call) =>
    createWriteToolDefinition(boundary.projectRoot, { operations: writeOperations(boundary, call, changes) }),
  );
}

function writeOperations(
  boundary: ProjectWriteBoundary,
  call: ServedCall,
  { commit, seenFiles }: FileChanges,
): WriteOperations {
  const { toolCallId, signal } = call;
  return {
    async mkdir(folder) {
      signal?.throwIfAborted();
      boundary.requireFolderPlace(folder);
    },
    async writeFile(path, content) {
      seenFiles?.requireSeen(boundary.canonicalTarget(path));
      if (!commit) await boundary.writeAtomic(path, content, { signal });
      else await commit({ toolCallId, kind: 'write', path: boundary.relativeTarget(path), content, signal });
      seenFiles?.noteWritten(path, content);
    },
  };
}
