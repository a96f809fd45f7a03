/*
 * Puts together a store, a project shell and the tools on one database and one folder, and makes
 * single calls through the coordinator. The paths for agent data, projects and artifacts all lie
 * below that folder, so opening again needs the same folder as well as the same database to find
 * what was left.
 */
import { join } from 'node:path';
import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { TaskScope } from '../kernel/task-scope.js';
import type { HtmlArtifactRenderer } from '../modules/artifact-verification/artifact-verification.js';
import { composeProjectShell } from '../start-up/compose-project-shell.js';
import { createWorkspaceStore } from '../store/store.js';
import { createRuntimeToolComposition } from './runtime-tool-composition.js';

export interface DurableToolsOptions {
  environment?: Record<string, string>;
  /** Finds every page fit to be published unless given. */
  htmlRenderer?: HtmlArtifactRenderer;
  onVevaviDocumentDelta?(delta: VevaviDocumentDelta): void;
}

const contentBrowser: HtmlArtifactRenderer = {
  // Imported on first use, so callers that bring their own renderer do not load the fixture.
  renderHtml: async () => (await import('../modules/artifact-verification/html-render-fixture.js')).shownPage,
};

/** For tests: a workspace with all tools of the application. Opened again on its database, it is the next start. */
export function openDurableTools(
  database: SQLiteConnection,
  folder: string,
  { environment = {}, htmlRenderer = contentBrowser, onVevaviDocumentDelta }: DurableToolsOptions = {},
) {
  const { services } = createWorkspaceStore(database, {
    schemaReady: true,
    bootstrap: 'deferred',
    agentDataRoot: join(folder, 'agent'),
    managedProjectsRoot: join(folder, 'Projects'),
    artifactReviewers: { htmlRenderer },
    onVevaviDocumentDelta,
  });
  services.setAppLocale('en-US');
  const artifactRoot = join(folder, 'artifacts');
  const tools = createRuntimeToolComposition({
    database,
    services,
    scope: new TaskScope({ owner: 'test' }),
    artifactRoot,
    environment,
    ...composeProjectShell({ repoRoot: folder, scratchRoot: folder, artifactRoot }, services),
  });
  return { services, tools };
}

export interface DurableToolCall {
  agentRunId: string;
  sessionId: string;
  modelToolName: string;
  input: object;
}

/** Every call of a tool within a run is the same one. */
export function callDurableTool({ tools }: ReturnType<typeof openDurableTools>, call: DurableToolCall) {
  // The id comes from the tool name alone, such as 'html_publish call'. Repeating a call gives the
  // stored output, and another input under the same run is rejected; a second effect needs a new
  // run.
  return tools.durableTaskCoordinator.executeModelTool({ ...call, toolCallId: `${call.modelToolName} call` });
}
