import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { AgentTool, SessionManager } from '../../../packages/agent-loop/index.js';
import { agentUsesProjectWorkspace } from '../../../shared/agents/agent-definitions.js';
import type { BrowserAutomationSession } from '../../browser/browser-automation.js';
import { toolsForHostShellCapability } from '../../infrastructure/process/host-runtimes.js';
import { makeFolder } from '../../project-folder/flush-names.js';
import { nodeTrashTargetPath } from '../../project-folder/node-file-places.js';
import { copyFile } from '../../project-folder/project-files.js';
import { createProjectBashToolDefinition, type ExecuteProjectBash } from '../../project-tools/project-bash-tool.js';
import type { CommitProjectFile, ProjectWriteToolOptions } from '../../project-tools/project-write-tools.js';
import { SeenFiles } from '../../project-tools/seen-files.js';
import { skillIntakeDir } from '../../skills/custom-skill-intake.js';
import { activePackageRootDir } from '../../skills/skill-package-manager.js';
import { piSkillPathAliases } from '../../skills/skill-path-aliases.js';
import { bundledAppAgentSkillsDir, customSkillsDir } from '../../skills/skill-sources.js';
import {
  normalizeProjectShellOutput,
  PROJECT_SHELL_AGENT_TOOL_NAME,
} from '../../tool-adapters/project-shell-contract.js';
import { filterAgentTools } from '../prompt/agent-definition-runtime.js';
import { createAmbrelTool } from './ambrel-tool.js';
import { approvedExternalReadTools, approvedExternalWriteTools } from './approved-external-file-tools.js';
import { askForMemory } from './ask-for-memory.js';
import { createCustomSkillIntakeTool } from './custom-skill-intake-tool.js';
import { createElevatedShellTool } from './elevated-shell-tool.js';
import { createPiBrowserTool } from './pi-browser-tool.js';
import type { PiRunContext } from './pi-run-context.js';
import { piCreativeToolNames } from './pi-tool-names.js';
import { createStructuredSkillScriptTool } from './structured-skill-script-tool.js';
import { createUserInteractionTool } from './user-interaction-tool.js';
import { createVevaviTools } from './vevavi-tools.js';
import { createVisualInspectTool } from './visual-inspect-tool.js';

export interface PiCustomToolsInput {
  context: PiRunContext;
  /** The folder of the session: that of the project, or one of its own. */
  cwd: string;
  /** Whether the chosen model can look at pictures. */
  modelSupportsImages?: boolean;
  /** The browser of the session, on machines that have one. */
  browser?: BrowserAutomationSession;
  /** Tells which files the agent has written in earlier runs. */
  transcript?: Pick<SessionManager, 'records' | 'appendRecord'>;
}

const nonVisionImageNote = [
  'IMAGE_REQUIRES_VISUAL_INSPECTION',
  'read confirmed that the image file exists, but the selected primary model cannot see its content through this Tool.',
  'For an asset of the Vevavi take its exact version id from `vevavi_inspect` or `material_search`, and pass it to `image_inspect` as `versionId`, with your `question`.',
  '`image_inspect` takes image assets only, and no video.',
  'Do not infer visual content from a file name, a path or technical metadata.',
].join('\n');

/** The tools that the host brings to a session: those that its agent may use, in the order in which the model sees them. */
export function createPiCustomTools({
  context,
  cwd,
  modelSupportsImages = false,
  browser,
  transcript,
}: PiCustomToolsInput): AgentTool[] {
  const { services, sessionId, repoRoot, artifactRoot, hostRuntimes } = context;
  const customSkills = customSkillsDir(artifactRoot);
  const skillIntake = skillIntakeDir(artifactRoot);
  const pathAliases = piSkillPathAliases({ cwd, repoRoot, artifactRoot });
  const seenFiles = new SeenFiles(cwd, { onSeen: (path) => context.knownCards.noteFile(path), transcript });
  const readOptions = {
    seenFiles,
    projectRoot: cwd,
    managedRoots: [activePackageRootDir(artifactRoot), bundledAppAgentSkillsDir(repoRoot), customSkills, skillIntake],
    pathAliases,
    modelSupportsImages,
    nonVisionImageNote,
    copy: services.conversationCopy,
  };
  // An agent without a project works in a folder that the application keeps for the conversation.
  const definition = services.sessionSettings.getAgentDefinition(sessionId);
  const ownFolder = agentUsesProjectWorkspace(definition) ? [] : [cwd];
  const managedRoots = [customSkills, skillIntake, ...ownFolder];
  const ask = askForMemory(context);
  const writeOptions: ProjectWriteToolOptions = {
    projectRoot: cwd,
    managedRoots,
    pathAliases,
    seenFiles,
    askForManaged: ({ root, ...change }, act) =>
      ownFolder.includes(root) ? act() : ask({ ...change, about: 'skill' }, act),
  };
  const tools = [
    ...approvedExternalReadTools(context, readOptions),
    createProjectBashToolDefinition(cwd, runCommand(context)),
    createElevatedShellTool(context),
    ...createVevaviTools(context),
    ...approvedExternalWriteTools(context, writeOptions, commitProjectFile(context)),
    ...(context.nodeComponents ? [createCustomSkillIntakeTool(context, context.nodeComponents)] : []),
    ...(context.structuredSkillScripts
      ? [createStructuredSkillScriptTool(context, context.structuredSkillScripts)]
      : []),
    createVisualInspectTool(context),
    createUserInteractionTool(context),
    createAmbrelTool(context),
    ...(browser ? [createPiBrowserTool(context, browser, modelSupportsImages)] : []),
  ];
  const onCanvas = ownFolder.length > 0 ? tools : tools.map((tool) => tellingNews(context, tool));
  const usable = toolsForHostShellCapability(onCanvas, hostRuntimes.shell());
  return filterAgentTools(definition, usable, piCreativeToolNames);
}

/** Tools that may write into the folder of the canvas. */
const fileWriters = ['bash', 'shell_exec', 'skill_script', 'edit', 'write'];

/** The answer says what the user has changed on the canvas since the one before. */
function tellingNews({ knownCards }: PiRunContext, tool: AgentTool): AgentTool {
  return {
    ...tool,
    ...(fileWriters.includes(tool.name) && {
      execute: (...call) => knownCards.noteOwnFiles(async () => tool.execute(...call)),
    }),
    news: () => knownCards.tellNews(),
  };
}

/** Commands are durable tasks, too: the run hears after a crash that one was cut off, and none is begun again. */
function runCommand(context: PiRunContext): ExecuteProjectBash {
  const { capabilityRuntime, runId, sessionId } = context;
  return async ({ toolCallId, command, timeoutMs, signal, onOutput }) => {
    const result = await capabilityRuntime.executeModelTool({
      agentRunId: runId,
      sessionId,
      toolCallId,
      modelToolName: PROJECT_SHELL_AGENT_TOOL_NAME,
      input: { command, ...(timeoutMs !== undefined && { timeoutMs }) },
      ...(signal && { signal }),
      onOutput,
    });
    return normalizeProjectShellOutput(result);
  };
}

/** Changes of project files are durable tasks: one that a crash interrupts is finished, and none is made twice. */
function commitProjectFile(context: PiRunContext): CommitProjectFile {
  const { capabilityRuntime, runId, sessionId } = context;
  return async ({ toolCallId, kind, path, content, expectedIdentity, signal }) => {
    await keepCards(context);
    if (kind === 'write') keepReplacedFile(context, path);
    return capabilityRuntime.executeModelTool({
      agentRunId: runId,
      sessionId,
      toolCallId,
      modelToolName: kind,
      input: { path, content, ...(expectedIdentity && { expectedIdentity }) },
      ...(signal && { signal }),
    });
  };
}

/** The file may be that of a card, whose text the user can then bring back. */
async function keepCards({ services, vevaviId }: PiRunContext): Promise<void> {
  try {
    await services.vevaviFileScan.keepContents(vevaviId);
  } catch (error) {
    console.error(`[Agent Runtime] Files of Vevavi ${vevaviId} have no copies from before a change`, error);
  }
}

/** Cards have their versions. Of any other file the trash of the project keeps what the agent replaces. */
function keepReplacedFile({ services, sessionId, vevaviId }: PiRunContext, path: string): void {
  const projectRoot = services.projectWorkspaceQueries.get(sessionId).folder!.path;
  const file = join(projectRoot, path);
  if (!existsSync(file) || dirname(file) === services.vevaviWorkspacePersistence.get(vevaviId)?.vevaviRoot) return;
  const copy = nodeTrashTargetPath(projectRoot, 'replaced', file);
  makeFolder(dirname(copy));
  copyFile(file, copy);
}
