/*
 * Measures the processor time that this process spends on a streamed answer, once through a whole
 * agent session with live activity and once through a bare fetch that parses the events and counts
 * them. A child process serves the answer, and nothing can connect until prepare has read the
 * addresses from the first line it prints. Both sides run inside processorTime, which hands the
 * answer to the gateway before each measurement, and both throw when the answer comes back
 * incomplete.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import {
  type AgentSessionEvent,
  createAgentSession,
  LoopSettings,
  ModelRuntime,
  ResourceLoader,
  SessionManager,
} from '../packages/agent-loop/index.js';
import {
  controlLocalServices,
  type LocalServices,
  type LocalServicesAddresses,
  type LocalServicesControl,
} from '../packages/local-services/index.js';
import { LiveAgentActivity } from '../runtime/agent/transcripts/live-agent-activity.js';
import { createSignedInClient } from '../runtime/gateway/local-sign-in-fixture.js';
import { createPiGatewayStreamSimple } from '../runtime/gateway/pi-gateway-stream.js';
import { createTovinModelDefinition } from '../runtime/gateway/tovin-models.js';
import {
  AMBREL_LLM_GATEWAY_PROVIDER_ID,
  type RuntimeAuthTokenClient,
} from '../runtime/host-link/runtime-auth-token-client.js';
import type { AgentActivity } from '../shared/contracts/agent-execution.js';
import type { Benchmark } from './benchmark.js';

const modelId = 'hy3';
const wordCount = 20_000;
/**
 * The words are numbered, "word-0 word-1 word-2", so a word that is lost, doubled or out of order
 * makes the comparison with this text fail.
 */
const text = Array.from({ length: wordCount }, (_, at) => `word-${at}`).join(' ');
/** One copy of the growing text for each event would be more than a gigabyte. */
const mostKeptBytes = 20 * 1024 * 1024;

/** The gateway, in a process of its own: only the work of its clients counts. */
let gateway: ChildProcess;
let gatewayUrl: string;
let control: LocalServicesControl;
let authTokenClient: RuntimeAuthTokenClient;
let collectGarbage: () => void;
let folder: string;

export default {
  name: 'an answer of 20,000 words, beside reading its JSON',
  target: 3,

  async prepare() {
    const program = fileURLToPath(new URL('../packages/local-services/main.ts', import.meta.url));
    gateway = spawn(process.execPath, [program, '--any-port'], {
      stdio: ['ignore', 'pipe', 'inherit', 'ipc'], // it ends with us
    });
    // The event arrives as an array of its arguments, of which the first is the line of JSON with
    // the addresses.
    const [line] = await once(createInterface({ input: gateway.stdout! }), 'line');
    const addresses: LocalServicesAddresses & Pick<LocalServices, 'controlUrl'> = JSON.parse(line);
    gatewayUrl = `${addresses.openApiBaseUrl}/v1/llm`;
    control = controlLocalServices(addresses.controlUrl);
    ({ authTokenClient } = createSignedInClient({ addresses, signIn: control.signIn }));
    // V8 gives the gc function only to contexts created after the flag is set, so it is fetched
    // from a new one and this process needs no flag when it starts.
    setFlagsFromString('--expose-gc');
    collectGarbage = runInNewContext('gc');
    folder = mkdtempSync(join(tmpdir(), 'ambrel-bench-'));
  },

  /** All that happens in a run, from the network to the activity that pages are told of. */
  async subject() {
    // Opened before the heap and the clock are read, so setting up a session counts toward neither
    // limit.
    const session = await openSession();
    // Kept, as a page might; each event holds the message that it belongs to.
    const updates: AgentSessionEvent[] = [];
    session.subscribe((event) => updates.push(event));
    let shown: AgentActivity | undefined;
    const publish = (activity: AgentActivity) => {
      shown = structuredClone(activity); // as on its way to the host
    };
    const live = new LiveAgentActivity({ runId: 'run', locale: () => 'en-US', publish });
    session.subscribe((event) => live.observe(event));
    // Collecting before both readings leaves out garbage, so the difference is what can still be
    // reached. The array of updates is read again after the second collection and therefore counts
    // in full.
    collectGarbage();
    const heapBefore = process.memoryUsage().heapUsed;
    const time = await processorTime(() => session.prompt('Tell me a story'));
    collectGarbage();
    const keptBytes = process.memoryUsage().heapUsed - heapBefore;
    // Besides the exact text, at least one event for each word is required, or the memory check
    // would pass on a run that had few events to keep.
    if (session.lastAssistantText() !== text || updates.length < wordCount) throw new Error('The answer is not whole');
    // Only the first 20,000 characters are compared, so an activity that carries a shortened text
    // passes as long as its beginning is right.
    if (shown?.status !== 'completed' || !shown.content?.startsWith(text.slice(0, 20_000))) {
      throw new Error('The pages do not know the answer');
    }
    if (keptBytes > mostKeptBytes) throw new Error(`The events of the answer hold ${keptBytes} bytes`);
    await session.dispose();
    return time;
  },

  async baseline() {
    let words = 0;
    const time = await processorTime(async () => {
      words = await countWords();
    });
    // countWords counts events with content, not the words inside them, so this holds only while
    // the gateway sends each word in an event of its own.
    if (words !== wordCount) throw new Error('The answer is not whole');
    return time;
  },

  dispose() {
    gateway.kill();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

/** Milliseconds that this process has worked, whatever it waited for. */
async function processorTime(work: () => Promise<void>): Promise<number> {
  // Sent before the first reading, so that passing the long text to the gateway is not counted for
  // either side.
  await control.script({ service: 'chat', chat: { parts: [{ text }] } });
  const before = process.cpuUsage();
  await work();
  // Given the earlier reading, cpuUsage returns the difference in microseconds: 4,500 of user and
  // 500 of system time make 5 milliseconds.
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1_000;
}

async function openSession() {
  const modelRuntime = new ModelRuntime({ credentials: authTokenClient.createPiOAuthCredentialStore() });
  modelRuntime.registerProvider({
    id: AMBREL_LLM_GATEWAY_PROVIDER_ID,
    name: 'Ambrel',
    baseUrl: gatewayUrl,
    oauth: authTokenClient.piOAuthConfig(),
    api: 'openai-completions',
    stream: createPiGatewayStreamSimple({ authTokenClient }),
    models: [createTovinModelDefinition(modelId, 'openai-completions')],
  });
  // Settings, resources and session files all use the temporary folder, which dispose removes.
  // Each session has a random file name there, so no run continues the conversation of another.
  const place = { cwd: folder, agentDir: folder };
  const settings = new LoopSettings({ ...place, projectTrusted: true });
  return createAgentSession({
    cwd: folder,
    modelRuntime,
    model: modelRuntime.findModel(AMBREL_LLM_GATEWAY_PROVIDER_ID, modelId)!,
    tools: [],
    customTools: [],
    resourceLoader: new ResourceLoader({ ...place, settings, extensionPaths: [], systemPrompt: '' }),
    sessionManager: SessionManager.open(join(folder, `${crypto.randomUUID()}.jsonl`), folder),
    settings,
  });
}

/** The least that any client does with the stream. */
async function countWords(): Promise<number> {
  const { accessToken } = await authTokenClient.getLLMGatewayCredential();
  const response = await fetch(`${gatewayUrl}/chat/completions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json' },
    body: JSON.stringify({ model: modelId, stream: true, messages: [{ role: 'user', content: 'Tell me a story' }] }),
  });
  const decoder = new TextDecoder();
  let unfinished = '';
  let words = 0;
  for await (const chunk of response.body!) {
    // A chunk can end in the middle of a line or of a character. The decoder holds back an
    // incomplete character, and the last piece after the split waits in unfinished for the next
    // chunk; after a closing line break that piece is empty.
    const lines = (unfinished + decoder.decode(chunk, { stream: true })).split('\n');
    unfinished = lines.pop() ?? '';
    for (const line of lines) {
      // The brace in the prefix passes over blank lines and an end marker that is not JSON.
      // Cutting six characters removes "data: " and leaves the brace for the parser. An event with
      // an empty list of choices counts as no word.
      if (line.startsWith('data: {') && JSON.parse(line.slice(6)).choices[0]?.delta.content) words += 1;
    }
  }
  return words;
}
