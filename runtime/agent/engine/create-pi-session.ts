/*
 * Opens the agent session for one run and wires it to everything that the run shares with the
 * application. The credential comes first, then the model, the settings and the resources; after
 * that the transcript is opened and handed to each part that reads or writes it, and a browser is
 * taken last. The caller gets the session and, where there is a browser, a way to let go of it.
 * Failures on the way are thrown, among them a model that cannot be found and a memory that does
 * not load.
 */
import { mkdirSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import {
  type AgentSession,
  createAgentSession,
  LoopSettings,
  type MemoryExtensionOptions,
  type Model,
  ModelRuntime,
  ResourceLoader,
  SessionManager,
} from '../../../packages/agent-loop/index.js';
import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import type { BrowserAutomationSession } from '../../browser/browser-automation.js';
import { keepBrowser, takeBrowser } from '../../browser/kept-browser.js';
import { agentBrowserFolder, missingBrowserReason } from '../../browser/start-agent-browser.js';
import { createPiGatewayStreamSimple } from '../../gateway/pi-gateway-stream.js';
import { createTovinModelDefinitions, tovinModelThinkingConfiguration } from '../../gateway/tovin-models.js';
import { AMBREL_LLM_GATEWAY_PROVIDER_ID, type RuntimeCredential } from '../../host-link/runtime-auth-token-client.js';
import { agentResponseWithoutSessionTitle } from '../../modules/conversation/agent-session-title.js';
import { piSessionStorageLocation, prepareSessionTranscript } from '../../modules/conversation/session-storage.js';
import type { Services } from '../../store/store-services.js';
import { buildAmbrelSystemPrompt } from '../prompt/ambrel-system-prompt.js';
import { askForMemory } from '../tools/ask-for-memory.js';
import { compactMemoryExtensionToolDefinitions, memoryExtensionPath } from '../tools/memory-extension-tools.js';
import { createPiCustomTools } from '../tools/pi-custom-tools.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { piToolNames } from '../tools/pi-tool-names.js';
import { publishGatewayTransition } from './pi-lifecycle-activity.js';
import { isLeftToNextStart } from './pi-run-engine.js';
import type { PiSession } from './pi-session-cleanup.js';
import { ownWords } from './run-instructions.js';
import { tellBroughtConversation } from './tell-brought-conversation.js';
import { tellMissedTasks } from './tell-missed-tasks.js';
import { tellStoppedOrders } from './tell-stopped-orders.js';

export type { PiSession } from './pi-session-cleanup.js';

/**
 * The working folder depends on the conversation, while agentDir is one folder under the artifact
 * root for all of them.
 */
interface Folders {
  cwd: string;
  agentDir: string;
}

/** Opens the conversation for an agent: its model, its tools, its memory, and all that was said so far. */
export async function createPiSession(context: PiRunContext): Promise<PiSession> {
  const { services, runId, sessionId, authTokenClient, signal, models, thinkingLevel } = context;
  // Stands before everything that writes: a run that is stopped here or gets no credential has
  // made no folder and touched no transcript.
  const credential = await authTokenClient.getLLMGatewayCredential({ signal });
  const folders = {
    cwd: context.projectShell.agentLocation(sessionId).displayPath,
    agentDir: join(context.artifactRoot, 'pi-agent'),
  };
  const transcript = prepareSessionTranscript(services.sessionTranscripts, context.agentDataRoot, sessionId);
  // Creates agentDir along with the folder in it, and does nothing when both exist.
  mkdirSync(join(folders.agentDir, 'skills'), { recursive: true });

  const { modelRuntime, model } = connectModel(context, credential);
  const definition = services.sessionSettings.getAgentDefinition(sessionId);
  const settings = createSettings(folders);
  // Undefined when a browser can be used. Otherwise the reason goes into the system prompt and no
  // browser is taken below.
  const missingBrowser = missingBrowserReason();
  const resourceLoader = await loadResources(context, { ...folders, settings, definition, missingBrowser });
  const modelSupportsImages = model.input.includes('image');
  const { level, budgets } = tovinModelThinkingConfiguration(model.id, models, thinkingLevel);
  // The one manager of this transcript: the calls below, the known cards, the custom tools and the
  // session all work on the same object, so each sees what the others have appended.
  const sessionManager = SessionManager.open(transcript.transcriptPath, transcript.directory);
  tellBroughtConversation(context, transcript.transcriptPath, sessionManager);
  tellStoppedOrders(context, sessionManager);
  tellMissedTasks(context, sessionManager);
  context.knownCards.open(sessionManager);
  // After all that may fail, as on a full disk: it can have a page open, and nobody else would end it.
  const browserOptions = { profileRoot: agentBrowserFolder(context.artifactRoot), locale: services.getAppLocale() };
  const browser = missingBrowser ? undefined : takeBrowser(sessionId, browserOptions);
  const customTools = createPiCustomTools({
    context,
    cwd: folders.cwd,
    modelSupportsImages,
    browser,
    transcript: sessionManager,
  });
  const session = await createAgentSession({
    cwd: folders.cwd,
    modelRuntime,
    model,
    customTools,
    resourceLoader,
    settings,
    ...(level && { thinkingLevel: level }),
    ...(budgets && { thinkingBudgets: budgets }),
    tools: piToolNames(customTools, definition),
    sessionManager,
    taskBeganAt: Date.parse(services.agentRunReads.get(runId)!.createdAt),
    // Read anew at each call, so a cancellation that comes after the opening counts too. A run
    // that is left to the next start is not stopped for good, even if its status is cancelled.
    isStoppedForGood: () => !isLeftToNextStart(context) && services.agentRuns.getStatus(runId) === 'cancelled',
  });
  session.subscribe((event) => {
    if (event.type === 'turn_start') context.knownCards.hearAnswers();
    // A compaction that ended with an error message leaves the known words as they are.
    if (event.type === 'compaction_end' && !event.errorMessage) context.knownCards.forgetWords();
  });
  if (!browser) return { session };
  prepareWhenCalled(session, browser);
  // Asked when the browser is let go, not now, since the conversation may be deleted during the
  // run.
  const isGone = () => !services.sessions.findNavigationRecord(sessionId);
  // Kept under the session id and with the same options, so that takeBrowser can find it for the
  // next run. Without a record of the conversation there is no next run, and the browser is
  // closed.
  const close = () => (isGone() ? browser.close() : keepBrowser(sessionId, browser, browserOptions));
  return { session, browser: { close } };
}

/** The browser starts while the model still writes what to do with it. */
function prepareWhenCalled(session: AgentSession, browser: BrowserAutomationSession): void {
  // Only the start of a call matters. At that moment its name is known while its arguments are
  // still being written, and the update's index tells which block of the message it is.
  session.subscribe((event) => {
    if (event.type !== 'message_update' || event.update.type !== 'toolcall_start') return;
    const call = event.message.content[event.update.index];
    if (call?.type === 'toolCall' && call.name === 'browser') browser.prepare();
  });
}

/** The gateway is the only way to a model. */
function connectModel(
  context: PiRunContext,
  { openApiBaseUrl }: RuntimeCredential,
): { modelRuntime: ModelRuntime; model: Model } {
  const { authTokenClient, credentials, models, notify } = context;
  // With ||, a blank id counts as none: two spaces are trimmed to an empty string, and the model
  // of the credentials is used.
  const modelId = context.modelId?.trim() || credentials.tovinModel;
  // The credential store, the OAuth settings and the stream below come from the same client, so
  // they work with one sign-in.
  const modelRuntime = new ModelRuntime({ credentials: authTokenClient.createPiOAuthCredentialStore() });
  modelRuntime.registerProvider({
    id: AMBREL_LLM_GATEWAY_PROVIDER_ID,
    name: 'Ambrel LLM Gateway',
    baseUrl: `${openApiBaseUrl}/v1/llm`,
    oauth: authTokenClient.piOAuthConfig(),
    api: 'anthropic-messages',
    stream: createPiGatewayStreamSimple({
      authTokenClient,
      onTransition: (transition) => publishGatewayTransition(context, transition),
      onBilling: ({ balance_after: powerBalanceAmount }) =>
        notify({ type: 'account.power-balance.observed', source: 'llm_gateway', powerBalanceAmount }),
    }),
    models: createTovinModelDefinitions(modelId, models),
  });
  // Finds only what was registered just above. When the definitions hold no model with this id,
  // the run fails here, before a session exists.
  const model = modelRuntime.findModel(AMBREL_LLM_GATEWAY_PROVIDER_ID, modelId);
  if (!model) throw new Error(`Selected model is temporarily unavailable: ${modelId}`);
  return { modelRuntime, model };
}

/** Retrying is left to the gateway's stream, which knows whether anything of an answer has been seen. */
function createSettings(folders: Folders): LoopSettings {
  const settings = new LoopSettings({ ...folders, projectTrusted: true });
  // Both retry counts are zero because retries at these levels would multiply with those of the
  // stream: two here and three there would make up to twelve requests of one.
  settings.applyOverrides({
    retry: { enabled: false, maxRetries: 0, baseDelayMs: 1_500 },
    provider: { timeoutMs: 120_000, maxRetries: 0, maxRetryDelayMs: 15_000 },
    // A project of strangers could let each message send all that was ever said.
    compaction: { enabled: true, reserveTokens: 16_384, keepRecentTokens: 20_000 },
  });
  return settings;
}

/**
 * Loads the memory as the only extension named by path, together with the system prompt. A memory
 * that fails to load ends the run, while errors from other places are passed over.
 */
async function loadResources(
  context: PiRunContext,
  {
    cwd,
    agentDir,
    settings,
    definition,
    missingBrowser,
  }: Folders & { settings: LoopSettings; definition: AgentDefinition; missingBrowser: string | undefined },
): Promise<ResourceLoader> {
  const { services, repoRoot, memoryDatabase, sessionId } = context;
  const memoryPath = memoryExtensionPath(repoRoot);
  const { id: project } = services.projectWorkspaceQueries.get(sessionId);
  const { seenMemories, sharedFolders } = services;
  const memoryOptions: MemoryExtensionOptions = {
    database: memoryDatabase,
    project,
    // A function, so the list is made when the extension asks for it and includes conversations
    // that were added since.
    listTranscripts: () => listSearchableTranscripts(context),
    // The session title is taken out first, and ownWords works on what is left.
    wordsOf: (text) => ownWords(agentResponseWithoutSessionTitle(text)),
    askFirst: askForMemory(context),
    seen: seenMemories,
  };
  const resourceLoader = new ResourceLoader({
    cwd,
    agentDir,
    settings,
    extensionPaths: [memoryPath],
    extensionOptions: { ...memoryOptions },
    overrideExtensions: (extensions) =>
      compactMemoryExtensionToolDefinitions(extensions, memoryPath, services.conversationCopy),
    systemPrompt: buildAmbrelSystemPrompt({
      context,
      cwd,
      definition,
      missingBrowser,
      // Skills count as own only while the project has no work of others. The conversation is
      // named only for runs that answer in it; a run for a card leaves it out.
      seenSkills: (skills) =>
        seenMemories.seenSkills(skills, {
          areOwn: !sharedFolders.hasWorkOfOthers(project),
          ...(!context.nodeWork && { sessionId }),
        }),
    }),
  });
  // Has to finish before the errors are read, as they come from this loading.
  await resourceLoader.reload();
  // True for a path in the folder of the extension or below it. With the extension in /m/memory,
  // an error in /m/memory/db.ts gives db.ts and counts, while one in /m/skills/a.md gives
  // ../skills/a.md and does not.
  const failure = resourceLoader.errors.find(({ path }) => !relative(dirname(memoryPath), path).startsWith('..'));
  if (failure) throw new Error(`The memory of the Agent cannot be loaded from ${failure.path}: ${failure.error}`);
  return resourceLoader;
}

/**
 * Derived from what the extension expects, so a change there shows up here when types are checked.
 * The path must stay optional in it, because a place can be returned without one.
 */
type TranscriptPlace = ReturnType<MemoryExtensionOptions['listTranscripts']>[number];

/** All conversations of the workspace. An agent searches those of its project; for others the user is asked. */
function listSearchableTranscripts({
  services,
  agentDataRoot,
}: {
  services: Services<'sessionTranscripts' | 'sessions'>;
  agentDataRoot: string;
}): TranscriptPlace[] {
  const storages = services.sessionTranscripts.listStorage();
  // Several transcripts can belong to one id. The set makes sure that its sessions are read once
  // and not once for each transcript.
  const vevaviIds = [...new Set(storages.map(({ vevaviId }) => vevaviId))];
  const sessions = vevaviIds.flatMap((vevaviId) => services.sessions.listForVevavi(vevaviId));
  const titles = new Map(sessions.map(({ id, title }) => [id, title]));
  return storages.map((storage) => {
    const { sessionId, projectId: project } = storage;
    // A transcript whose session is not in the list gets an empty title and is still returned.
    const place = { sessionId, project, title: titles.get(sessionId) ?? '' };
    // Caught for each storage, so one folder that cannot be reached costs only its own path and
    // not the whole list.
    try {
      return { ...place, path: piSessionStorageLocation(agentDataRoot, storage).transcriptPath };
    } catch {
      // The folder of its project is away, and the transcript with it.
      return place;
    }
  });
}
