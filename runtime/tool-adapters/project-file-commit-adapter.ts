/*
 * Commits one file into the folder of a session's project, as a durable tool with a plan and an
 * effect. The adapter checks the input, turns the path into a scope and plans a single write;
 * invoke then asks the control to execute that effect. The handler derives the scope anew from the
 * request and writes only if it equals the planned one, then completes the receipt. Planning and
 * writing share locateProjectFile, so both judge a path by the same rules.
 */
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { messageOf } from '../../shared/values/message-of.js';
import { stableToolId } from '../kernel/tool-json.js';
import type { ProjectWorkspaceQueryService } from '../modules/workspace/project-workspace-query-service.js';
import { ProjectWriteBoundary } from '../project-tools/project-write-tools.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { ToolAdapter, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import type { ToolEffect, ToolEffectHandler } from '../tool-runtime/tool-effects.js';
import { adapterContract, completeReceipt, servesExecution } from './adapter-shape.js';
import { durableTool, durableToolTasks } from './durable-tool.js';
import {
  normalizeProjectFileCommitInput,
  normalizeProjectFileCommitOutput,
  PROJECT_FILE_COMMIT_ADAPTER_ID,
  PROJECT_FILE_COMMIT_ADAPTER_VERSION,
  PROJECT_FILE_COMMIT_SPEC_VERSION,
  PROJECT_FILE_EDIT_CAPABILITY,
  PROJECT_FILE_WRITE_CAPABILITY,
  type ProjectFileCommitCapability,
  projectFileCommitToolBindings,
  projectFileEditCommitToolDefinition,
  projectFileWriteCommitToolDefinition,
} from './project-file-commit-contract.js';

export * from './project-file-commit-contract.js';

/**
 * The copy supplies just the progress text, so the effect handler can build its own adapter
 * without passing one.
 */
export function createProjectFileCommitAdapter(
  projectWorkspaces: ProjectWorkspaceQueryService,
  copy: ConversationCopy = defaultPersistedConversationCopy,
): ToolAdapter {
  const contract = adapterContract({
    id: PROJECT_FILE_COMMIT_ADAPTER_ID,
    version: PROJECT_FILE_COMMIT_ADAPTER_VERSION,
    capabilities: projectFileCommitToolBindings.map(({ capability }) => capability),
    specVersion: PROJECT_FILE_COMMIT_SPEC_VERSION,
  });
  return {
    ...contract,
    effectEnvelope: ['filesystem.write'],

    availability(context) {
      // The contract is checked first, and its refusal carries no reason; a missing folder is
      // reported with one.
      if (!contract.availability(context).available) return { available: false };
      try {
        // Called for its throw alone: the message of the error becomes the reason shown below.
        requireProjectFolder(projectWorkspaces, context.sessionId);
        return { available: true };
      } catch (error) {
        return { available: false, reason: error instanceof Error ? error.message : 'Project Folder is unavailable' };
      }
    },

    plan({ capability, sessionId, input }) {
      // Bad input and paths outside the project throw here, so a plan exists only for a target
      // that the boundary accepts.
      const { path } = normalizeProjectFileCommitInput(capability as ProjectFileCommitCapability, input);
      const { scope } = locateProjectFile(projectWorkspaces, sessionId, path);
      return {
        schema: 'ambrel.tool-effects.v1',
        capability,
        specVersion: PROJECT_FILE_COMMIT_SPEC_VERSION,
        resourceKeys: [`${scope}:mutation`],
        effects: [{ ordinal: 0, type: 'filesystem.write', scopes: [scope], managedOnly: true }],
        idempotency: 'effect_key',
        recovery: 'replay',
        cancellation: 'cooperative',
        requiredGates: [],
      };
    },

    async invoke({ input, signal }, control) {
      // A call that is already cancelled stops before it reports progress or asks for the effect.
      signal.throwIfAborted();
      await control.reportProgress(35, copy('durable.progress.projectFileCommitting'));
      // The 0 is the ordinal of the one effect in the plan, and isGranted insists on the same
      // number.
      return control.executeEffect(0, input);
    },

    // Matches busy or locked conditions of SQLite and the file system by their text, in either
    // case. Refusals such as a changed file do not match, as trying again would not help.
    isRetryable: (error) => /SQLITE_BUSY|database is (?:locked|busy)|EAGAIN|EBUSY/i.test(messageOf(error)),
  };
}

export function createProjectFileCommitEffectHandler(
  projectWorkspaces: ProjectWorkspaceQueryService,
  receipts: ToolReceiptSQLite,
): ToolEffectHandler {
  // Needed for supports alone, which compares an execution with the contract of this adapter.
  const adapter = createProjectFileCommitAdapter(projectWorkspaces);
  return {
    type: 'filesystem.write',
    supports: (execution) => servesExecution(adapter, execution),
    async execute(execution) {
      const { capability, sessionId, request, effect, effectId, signal, attempt, receiptId } = execution;
      const input = normalizeProjectFileCommitInput(capability as ProjectFileCommitCapability, request);
      const { path, content, expectedIdentity } = input;
      // The project may have got another folder since the plan was made.
      const { boundary, scope } = locateProjectFile(projectWorkspaces, sessionId, path);
      // Must stay ahead of the write. With a plan for notes.md and a request for other.md the
      // scopes differ, and the file is not touched.
      if (!isGranted(effect, scope)) throw new Error('Project file commit effect grant is invalid');
      // A first attempt sends no unchangedSince. A later one measures against the creation of the
      // receipt: if the killed attempt wrote "ours" and the file still says so, it is left alone,
      // but "theirs" written since is refused.
      const written = await boundary.writeAtomic(path, content, {
        signal,
        expectedIdentity,
        allowIdenticalReplay: true,
        // An earlier attempt may have written the file, and the user may have gone on with it, before a crash was mended.
        ...(attempt > 1 && { unchangedSince: receipts.get(receiptId)!.createdAt }),
      });
      // Comes after the write, so a crash in between leaves a written file with an open receipt.
      // The next attempt accepts the identical file and completes the receipt then.
      return completeReceipt(receipts, execution, {
        result: { value: normalizeProjectFileCommitOutput(written) },
        eventType: 'project-file.committed',
        eventPayload: { effectId, path: written.path },
      });
    },
  };
}

/**
 * Demands exactly one scope, so a grant that covers this file among others is refused too.
 */
function isGranted(effect: ToolEffect, scope: string): boolean {
  return (
    effect.type === 'filesystem.write' &&
    effect.ordinal === 0 &&
    effect.managedOnly === true &&
    effect.scopes.length === 1 &&
    effect.scopes[0] === scope
  );
}

function locateProjectFile(projectWorkspaces: ProjectWorkspaceQueryService, sessionId: string, path: string) {
  const boundary = new ProjectWriteBoundary({ projectRoot: requireProjectFolder(projectWorkspaces, sessionId) });
  // The scope is hashed from the canonical target, not from the path as written, so
  // src/../notes.md and notes.md give the same one. Changing the hashed parts would stop planned
  // effects from matching.
  const target = boundary.canonicalTarget(path);
  return { boundary, scope: `project-file:${stableToolId('ambrel.project-file-resource.v1', [sessionId, target])}` };
}

function requireProjectFolder(projectWorkspaces: ProjectWorkspaceQueryService, sessionId: string): string {
  // A project without a folder and a folder with an empty path end alike, in the error that
  // availability passes on.
  const path = projectWorkspaces.get(sessionId).folder?.path;
  if (!path) throw new Error('Current Session is not bound to a Project Folder');
  return path;
}

/**
 * The Record type makes a capability without a definition a compile error. It has to stand above
 * the tools, which read it while the module loads.
 */
const definitions: Readonly<Record<ProjectFileCommitCapability, ToolDefinition>> = {
  [PROJECT_FILE_EDIT_CAPABILITY]: projectFileEditCommitToolDefinition,
  [PROJECT_FILE_WRITE_CAPABILITY]: projectFileWriteCommitToolDefinition,
};

/**
 * One tool for each binding. Two attempts leave room for a single retry, which is what lets a
 * commit finish after its process was killed.
 */
export const projectFileCommitTools = projectFileCommitToolBindings.map((binding) =>
  durableTool({
    ...binding,
    definition: definitions[binding.capability],
    family: 'project-file-commit',
    label: 'Project file commit',
    retry: { maxAttempts: 2, backoffMs: 50 },
    isFamilyShared: true,
    stepKind: 'creative',
    recoveryDetailKey: 'durable.recovery.projectCommit',
    isOnCanvas: false,
  }),
);
/**
 * Gives the general task functions names of their own, bound to these tools; the capability passed
 * in selects the tool.
 */
export const {
  createSpec: createProjectFileCommitDurableTaskSpec,
  decodeInput: decodeProjectFileCommitDurableTaskInput,
  taskId: projectFileCommitDurableTaskId,
} = durableToolTasks<ProjectFileCommitCapability>(projectFileCommitTools);
