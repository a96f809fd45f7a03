/*
 * Sets up an agent session for a test, with a scripted model service and a temporary folder of its
 * own. The service starts first because its address goes into the model, which both the session
 * and its model runtime receive. Requests then travel through the package's own streaming
 * functions over HTTP to the service. Reopened sessions share the folder, transcript path, model
 * and service, but `events` follows the first session alone, and `close` disposes only that one,
 * so a test disposes those it reopens.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  type AgentSession,
  type AgentSessionEvent,
  type AgentSessionOptions,
  type AgentTool,
  createAgentSession,
  LoopSettings,
  type LoopSettingsOverrides,
  type Model,
  ModelRuntime,
  parseTranscriptEntries,
  ResourceLoader,
  SessionManager,
  streamAnthropicMessages,
  streamOpenAICompletions,
  type TranscriptEntry,
  textResult,
} from '../index.js';
import { ScriptedModelService } from './scripted-model-service.js';

/**
 * Changes replace whole members: passing `compat` or `cost` drops all the defaults inside it, so
 * give such an object in full.
 */
export const testModel = (baseUrl: string, changes: Partial<Model> = {}): Model => ({
  id: 'test-model',
  name: 'Test model',
  api: 'anthropic-messages',
  provider: 'test',
  baseUrl,
  reasoning: false,
  input: ['text', 'image'],
  cost: { input: 1, output: 2, cacheRead: 0, cacheWrite: 0 },
  contextWindow: 200_000,
  maxTokens: 8_000,
  compat: {
    supportsStore: false,
    supportsDeveloperRole: false,
    supportsReasoningEffort: false,
    maxTokensField: 'max_tokens',
    supportsLongCacheRetention: false,
    requiresReasoningContentOnAssistantMessages: false,
  },
  ...changes,
});

/** A tool that answers with its own name unless told otherwise. */
export const testTool = (name: string, changes: Partial<AgentTool> = {}): AgentTool => ({
  name,
  label: name,
  description: `The tool ${name}`,
  parameters: { type: 'object' },
  execute: async () => textResult(`${name} ran`),
  ...changes,
});

export interface TestAgent {
  service: ScriptedModelService;
  session: AgentSession;
  events: AgentSessionEvent[];
  /**
   * Serves as working directory and agent directory, and holds the transcript; `close` deletes it.
   */
  folder: string;
  /** The transcript as it is on disk now. */
  transcript(): TranscriptEntry[];
  /** Another session over the same transcript, as after a restart. */
  reopen(): Promise<AgentSession>;
  close(): Promise<void>;
}

/** A session on a folder and a model service of its own. */
export async function openTestAgent(
  options: Partial<Pick<AgentSessionOptions, 'customTools' | 'tools' | 'isStoppedForGood'>> & {
    model?: Partial<Model>;
    /**
     * Applied at every opening, so a reopened session runs under the same overrides.
     */
    settings?: LoopSettingsOverrides;
    systemPrompt?: string;
  } = {},
): Promise<TestAgent> {
  const service = await ScriptedModelService.start();
  const folder = mkdtempSync(join(tmpdir(), 'agent-loop-'));
  const transcriptPath = join(folder, 'session', 'transcript.jsonl');
  const model = testModel(service.baseUrl, options.model);
  // Without `tools` the names of all custom tools are passed on: tools `a` and `b` give `['a',
  // 'b']`. An empty list given explicitly stays empty.
  const { customTools = [], tools = customTools.map((tool) => tool.name) } = options;

  // Each call builds new settings, runtime, loader and session manager, so a reopened session gets
  // its conversation from the transcript path and not from the first session's objects.
  const open = async () => {
    const settings = new LoopSettings({ cwd: folder, agentDir: folder, projectTrusted: true });
    settings.applyOverrides(options.settings ?? {});
    const common = { cwd: folder, agentDir: folder, settings };
    const systemPrompt = options.systemPrompt ?? 'You are a test.';
    return createAgentSession({
      cwd: folder,
      settings,
      modelRuntime: testModelRuntime(model),
      model,
      tools,
      customTools,
      ...(options.isStoppedForGood && { isStoppedForGood: options.isStoppedForGood }),
      resourceLoader: new ResourceLoader({ ...common, extensionPaths: [], systemPrompt }),
      sessionManager: SessionManager.open(transcriptPath, join(folder, 'session')),
    });
  };
  const session = await open();
  const events: AgentSessionEvent[] = [];
  // Subscribed once the session exists, so anything emitted during its creation is not in the
  // list.
  session.subscribe((event) => events.push(event));
  return {
    service,
    session,
    events,
    folder,
    // Reads the file anew on each call, and throws as long as no file has been written.
    transcript: () => parseTranscriptEntries(readFileSync(transcriptPath, 'utf8')),
    reopen: open,
    // The order matters: the session is disposed while its service and folder still exist, and the
    // folder goes last.
    async close() {
      await session.dispose();
      await service.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

function testModelRuntime(model: Model): ModelRuntime {
  // An infinite expiry lies after any clock time, so a comparison with the present never finds the
  // token expired.
  const tokens = { access: 'test-key', refresh: '', expires: Number.POSITIVE_INFINITY };
  const credential = { type: 'oauth' as const, ...tokens };
  const runtime = new ModelRuntime({
    credentials: {
      read: async () => credential,
      list: async () => [{ providerId: 'test', type: 'oauth' }],
      // The store is fixed: a change is ignored and answered with the same credential, and a
      // deletion has no effect.
      modify: async () => credential,
      delete: async () => {},
    },
  });
  runtime.registerProvider({
    id: 'test',
    name: 'Test',
    baseUrl: model.baseUrl,
    oauth: {
      name: 'Test',
      login: async () => tokens,
      refreshToken: async () => tokens,
      getApiKey: ({ access }) => access,
    },
    api: 'anthropic-messages',
    // The called model's `api` decides, not the provider's below, so a test switches protocol with
    // `model: { api: 'openai-completions' }` alone.
    stream: (called, context, streamOptions) =>
      (called.api === 'openai-completions' ? streamOpenAICompletions : streamAnthropicMessages)(
        called,
        context,
        streamOptions,
      ),
    models: [model],
  });
  return runtime;
}
