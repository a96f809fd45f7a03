/*
 * Builds the four tools with which an agent looks into files, all bound to one
 * `ProjectReadBoundary`. `read`, `find` and `ls` take their behaviour from general definitions and
 * get file operations that go through the boundary; `grep` hands its arguments straight to the
 * project's own search. A path is thus checked on each operation, and the boundary's errors, among
 * them the one that asks for approval, come from inside these operations. `read` also expands
 * aliases of skill folders before the path gets that far.
 */
import type { AgentTool } from '../../packages/agent-loop/agent-tool.js';
import { createFindToolDefinition } from '../../packages/agent-loop/file-tools/find-tool.js';
import { createLsToolDefinition } from '../../packages/agent-loop/file-tools/ls-tool.js';
import { createReadToolDefinition } from '../../packages/agent-loop/file-tools/read-tool.js';
import { copyPictureForOthers } from '../../platform/copy-for-others.js';
import { decodeText, holdsText } from '../../platform/decode-text.js';
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { ProjectReadBoundary, projectReadRoots } from './project-read-boundary.js';
import { glob, grep, type ProjectGrepInput, projectGrepParameters } from './project-search.js';
import type { SeenFiles } from './seen-files.js';
import { resolvePathAlias, skillPathAliases } from './skill-path-alias.js';
import { toolForEachCall } from './tool-for-each-call.js';

export { ProjectExternalReadApprovalRequired, ProjectReadBoundary } from './project-read-boundary.js';
export type { ProjectGrepInput } from './project-search.js';

/**
 * Only `projectRoot` and `modelSupportsImages` are required. An alias grants no access by itself:
 * its folder must also lie within a root, or reading through it asks for approval.
 */
export interface ProjectReadToolOptions {
  /** The folder of the run. */
  projectRoot: string;
  /** Folders of skills. */
  managedRoots?: readonly string[];
  /** The real path of what the user has allowed for once. */
  allowedPath?: string;
  /** Folders of skills by the short names that the prompt gives them. */
  pathAliases?: Readonly<Record<string, string>>;
  /**
   * Decides which description `read` carries, and whether `nonVisionImageNote` is passed on. With
   * `true` the note is ignored.
   */
  modelSupportsImages: boolean;
  /** What a model that cannot see reads in place of an image. */
  nonVisionImageNote?: string;
  copy?: ConversationCopy;
  seenFiles?: SeenFiles;
}

/**
 * Shared by `read` and `grep`. `find` and `ls` word the same rule for themselves, so a change of
 * the rule has to be made there too.
 */
const ownPaths =
  'Project and managed Skill paths run directly; an absolute Host path outside those roots triggers exact-path approval.';
const readContract = `${ownPaths} Call this Tool with the user-requested path instead of refusing or asking the user to import it.`;

const descriptions = {
  readWithImages: `Read a file. Supports text files and images. ${readContract}`,
  readText: `Read a text file. ${readContract}`,
  grep: `Search file contents for a regex or literal pattern. ${ownPaths} Call this Tool with the user-requested path instead of refusing or substituting the Project directory. Results and scanned data are bounded.`,
  find: 'Find files by glob pattern. Project and managed Skill paths run directly; an absolute Host search path outside those roots triggers exact-path approval. Call this Tool with the user-requested path instead of refusing or searching only the Project.',
  ls: 'List a directory. Project and managed Skill paths run directly; an absolute Host directory outside those roots—including a filesystem root or user home—triggers exact-path approval. Call this Tool with the requested directory and let the Host decide access instead of refusing in advance.',
};

/** `read`, `grep`, `find` and `ls`, in this order. */
export function createProjectReadToolDefinitions(options: ProjectReadToolOptions): AgentTool[] {
  // The real paths of the roots are found once, here, and serve all four tools. Paths below them
  // are looked up anew in each call.
  const { projectRoot, managedRoots, allowedPath } = options;
  const boundary = new ProjectReadBoundary(projectReadRoots(projectRoot, managedRoots, allowedPath));
  return [readTool(boundary, options), grepTool(boundary, options), findTool(boundary), lsTool(boundary)];
}

function readTool(boundary: ProjectReadBoundary, options: ProjectReadToolOptions): AgentTool {
  const { modelSupportsImages, nonVisionImageNote } = options;
  // Done while the tool is made, so that a bad alias name fails here and not in the middle of a
  // run.
  const aliases = skillPathAliases(options.pathAliases);
  const tool = createReadToolDefinition(boundary.projectRoot, {
    operations: {
      // The boundary works synchronously here; `async` turns what it throws into a rejected
      // promise.
      access: async (path) => boundary.access(path),
      readFile: (path) => boundary.readBuffer(path),
      // Does nothing when the caller keeps no `seenFiles`.
      noteShown: (path, bytes, lines) => options.seenFiles?.note(path, Buffer.from(bytes), lines),
      detectImageMimeType: async (path) => boundary.detectImageMimeType(path),
      copyImage: (image) => copyPictureForOthers(image, { name: 'The file', purpose: 'web' }),
      // `undefined` stands for bytes that are not text, so these are not decoded into nonsense.
      decodeText: (bytes) => (holdsText(bytes) ? decodeText(bytes) : undefined),
    },
    ...(!modelSupportsImages && { nonVisionImageNote }),
  });
  return {
    ...tool,
    description: modelSupportsImages ? descriptions.readWithImages : descriptions.readText,
    // Without an alias the arguments go on untouched. Otherwise the tool gets a copy with the
    // expanded path: with `PKG` standing for `/skills/tea`, `PKG:a.md` becomes `/skills/tea/a.md`.
    // An alias that is malformed or leads out of its folder throws before anything is read.
    async execute(toolCallId, args, ...context) {
      const { path } = args as { path: string };
      const expanded = resolvePathAlias(aliases, path);
      if (expanded === undefined) return tool.execute(toolCallId, args, ...context);
      const result = await tool.execute(toolCallId, { ...(args as object), path: expanded }, ...context);
      // The note comes before the file's content, so that the model learns the real path and can
      // resolve the skill's relative references from there.
      return { ...result, content: [{ type: 'text', text: aliasNote(path, expanded) }, ...result.content] };
    },
  };
}

function aliasNote(requested: string, resolved: string): string {
  return [
    'HOST_SKILL_PATH_ALIAS_RESOLVED',
    `The Host expanded indexed Skill path alias ${requested} to ${resolved}.`,
    "Do not treat the alias as a literal filesystem path. Use this resolved absolute path for subsequent reads and resolve this Skill's relative references from its directory.",
  ].join('\n');
}

function grepTool(
  boundary: ProjectReadBoundary,
  { copy = defaultPersistedConversationCopy }: ProjectReadToolOptions,
): AgentTool {
  return {
    name: 'grep',
    label: 'grep',
    description: descriptions.grep,
    promptSnippet: 'Search Project file contents for patterns',
    parameters: projectGrepParameters,
    // The signal lets the caller end a search that is under way.
    execute: (_toolCallId, args, signal) => grep(boundary, args as ProjectGrepInput, { signal, copy }),
  };
}

function findTool(boundary: ProjectReadBoundary): AgentTool {
  // The `glob` operation has no parameter for a signal, so the definition is made for each call
  // and its closure holds the signal of that call. One shared definition could not tell whose
  // search to stop.
  const tool = toolForEachCall(({ signal }) =>
    createFindToolDefinition(boundary.projectRoot, {
      operations: {
        exists: (path) => exists(boundary, path),
        glob: (pattern, folder, options) => glob(boundary, { pattern, folder, ...options }, { signal }),
      },
    }),
  );
  return { ...tool, description: descriptions.find };
}

function lsTool(boundary: ProjectReadBoundary): AgentTool {
  const tool = createLsToolDefinition(boundary.projectRoot, {
    operations: {
      // `exists` and each operation below check the path again, as it may have changed since the
      // step before.
      exists: (path) => exists(boundary, path),
      stat: async (path) => boundary.metadata(path),
      readdir: (path) => boundary.directoryEntries(path),
    },
  });
  return { ...tool, description: descriptions.ls };
}

/** Never false: what is missing or out of reach says so itself. */
async function exists(boundary: ProjectReadBoundary, path: string): Promise<boolean> {
  // Throws for a path that cannot be read. Returning false instead would lose the error that
  // carries the path to ask the user for.
  boundary.requireExistingPath(path);
  return true;
}
