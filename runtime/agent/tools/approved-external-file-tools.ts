import { homedir } from 'node:os';
import { resolve } from 'node:path';
import type { AgentTool, AgentToolResult } from '../../../packages/agent-loop/index.js';
import {
  externalReadPath,
  externalWriteFile,
  nearestWriteBoundaryRoot,
} from '../../project-tools/host-permission-paths.js';
import {
  createProjectReadToolDefinitions,
  ProjectExternalReadApprovalRequired,
  type ProjectReadToolOptions,
} from '../../project-tools/project-read-tools.js';
import {
  type CommitProjectFile,
  createProjectWriteToolDefinitions,
  ProjectExternalWriteApprovalRequired,
  type ProjectWriteToolOptions,
  wordsOfChange,
} from '../../project-tools/project-write-tools.js';
import {
  type ApprovedFilesystemOperation,
  executeApprovedFilesystemOperation,
} from './execute-approved-filesystem-operation.js';

type ExternalAccessContext = ApprovedFilesystemOperation<unknown>['context'];

/** `read`, `grep`, `find` and `ls`. For a place outside the project they ask the user. */
export function approvedExternalReadTools(
  context: ExternalAccessContext,
  options: ProjectReadToolOptions,
): AgentTool[] {
  return withApprovedAccess(context, createProjectReadToolDefinitions(options), {
    access: 'read',
    pathOutside: (error) =>
      error instanceof ProjectExternalReadApprovalRequired ? externalReadPath(error.path) : undefined,
    toolsFor: (allowedPath) => createProjectReadToolDefinitions({ ...options, allowedPath }),
  });
}

/** `edit` and `write`. In the project their changes go through `commit`; for a place outside it they ask the user. */
export function approvedExternalWriteTools(
  context: ExternalAccessContext,
  options: ProjectWriteToolOptions,
  commit: CommitProjectFile,
): AgentTool[] {
  return withApprovedAccess(context, createProjectWriteToolDefinitions(options, commit), {
    access: 'write',
    // The error may name the folder of the file.
    pathOutside: (error, path) =>
      error instanceof ProjectExternalWriteApprovalRequired
        ? externalWriteFile(resolve(options.projectRoot, path))
        : undefined,
    toolsFor: (path) =>
      createProjectWriteToolDefinitions({
        projectRoot: nearestWriteBoundaryRoot(path),
        allowProtectedPaths: true,
        seenFiles: options.seenFiles,
      }),
  });
}

interface ExternalAccess {
  access: 'read' | 'write';
  /** The place to ask for, when this is why the tool has failed. `path` is what the model wrote. */
  pathOutside(error: unknown, path: string): string | undefined;
  /** Makes the same tools, in the same order, for a place that the user has allowed. */
  toolsFor(path: string): AgentTool[];
}

function withApprovedAccess(
  context: ExternalAccessContext,
  tools: readonly AgentTool[],
  { access, pathOutside, toolsFor }: ExternalAccess,
): AgentTool[] {
  return tools.map((tool, index) => ({
    ...tool,
    async execute(toolCallId, written, signal, ...rest) {
      const args = withHomeFolder(written as { path?: string });
      try {
        return await tool.execute(toolCallId, args, signal, ...rest);
      } catch (error) {
        const path = pathOutside(error, args.path ?? '');
        if (path === undefined) throw error;
        return executeApprovedFilesystemOperation({
          context,
          toolCallId,
          toolName: tool.name,
          path,
          access,
          ...(access === 'write' && { words: wordsOfChange(tool.name, args) }),
          signal,
          kept: withoutImages,
          operation: () => toolsFor(path)[index]!.execute(toolCallId, { ...args, path }, signal, ...rest),
        });
      }
    },
  }));
}

/** Otherwise the user would find what the agent has written to `~/Desktop` in a folder `~` of the project. */
function withHomeFolder<Args extends { path?: string }>(args: Args): Args {
  const { path } = args;
  return path === undefined ? args : { ...args, path: path.replace(/^~(?=$|[\\/])/, homedir) };
}

/** The run is stored and shown as a whole each time it changes; megabytes of a picture would weigh on all of that. */
function withoutImages({ content, ...result }: AgentToolResult): AgentToolResult {
  const kept = content.map((part) =>
    part.type === 'image'
      ? { type: 'text' as const, text: '(The image itself is not kept. Read it again to see it.)' }
      : part,
  );
  return { ...result, content: kept };
}
