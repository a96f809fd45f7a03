import type { MemoryDatabase } from '../../../packages/agent-loop/index.js';
import type { ModelOption } from '../../../shared/contracts/application.js';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type { RuntimeEvent } from '../../../shared/contracts/runtime-messages.js';
import type { AmbrelCliService } from '../../ambrel-cli/ambrel-cli-service.js';
import type { SessionMusicPackage } from '../../components/session-music-package.js';
import type { AgentModelCredentials } from '../../gateway/load-credentials.js';
import type { RuntimeAuthTokenClient } from '../../host-link/runtime-auth-token-client.js';
import type { BundledNodeComponentRunner } from '../../infrastructure/process/bundled-node-component-runner.js';
import type { HostRuntimes } from '../../infrastructure/process/host-runtimes.js';
import type { DurableActivityInput } from '../../modules/agent-execution/application/agent-activity-event-service.js';
import type { StructuredSkillScriptService } from '../../modules/skill-runtime/structured-skill-script-service.js';
import type {
  PreparedVevaviNodeWork,
  VevaviReferenceContext,
} from '../../modules/vevavi-agent/vevavi-agent-context.js';
import type { ProjectShellService } from '../../project-tools/project-shell.js';
import type { StoreServices } from '../../store/store-services.js';
import type { LiveBrowserInteractionRegistry } from '../../tool-adapters/live-browser-interaction-registry.js';
import type { CapabilityRuntime } from '../../tool-runtime/bound-tool.js';
import type { ApprovalRuntime } from '../approvals/pi-approval-service.js';
import type { GenerationExecutionPolicy } from './generation-execution-policy.js';
import type { KnownCards } from './known-cards.js';

/** What every run of the process works with. */
export interface PiRunServices {
  services: StoreServices;
  capabilityRuntime: CapabilityRuntime;
  /** The program that tells what generation offers and has made; what costs runs as a durable task. */
  ambrelCli: Pick<AmbrelCliService, 'run' | 'prepare'>;
  approvalRuntime: ApprovalRuntime;
  browserInteractions: LiveBrowserInteractionRegistry;
  projectShell: Pick<ProjectShellService, 'agentLocation'>;
  authTokenClient: RuntimeAuthTokenClient;
  credentials: AgentModelCredentials;
  hostRuntimes: HostRuntimes;
  /** Absent where the application has no Node.js of its own. */
  nodeComponents?: BundledNodeComponentRunner;
  structuredSkillScripts?: StructuredSkillScriptService;
  memoryDatabase: MemoryDatabase;
  repoRoot: string;
  artifactRoot: string;
  agentDataRoot: string;
  /** Where the user gets more power or another plan. */
  membershipPage?: string;
  notify(event: RuntimeEvent): void;
  publishLifecycleActivity?(input: DurableActivityInput): void;
}

/** One stretch of a run: from its start, or from where it was interrupted. */
export interface PiRun {
  runId: string;
  sessionId: string;
  vevaviId: string;
  signal?: AbortSignal;
  /** Shows pages anew what the agent of this conversation does. */
  notifySnapshot(): void;
  musicPackage: SessionMusicPackage;
  knownCards: KnownCards;
  /** Given when the run is about one card: the card that it writes to, and what it may take from. */
  nodeWork?: Pick<PreparedVevaviNodeWork, 'targetNodeId' | 'references'>;
  /** The policy that guards paid generation; without it nobody does. */
  generationExecutionPolicy?: GenerationExecutionPolicy;
  modelId?: string;
  thinkingLevel?: ThinkingLevel;
  models: readonly ModelOption[];
  runBudgetLimits?: Partial<PiRunBudgetLimits>;

  // What the first message is about. A resumed run has none of it.
  selectedNodeIds?: readonly string[];
  referenceAssets?: VevaviReferenceContext[];
}

export interface PiRunBudgetLimits {
  maxDurationMs: number;
  maxTurns: number;
  maxToolCalls: number;
  maxAutoRetryAttempts: number;
}

/** What the engine and every tool of a run get. */
export interface PiRunContext extends PiRunServices, PiRun {
  /** When the user has let it begin or go on, also by an answer: undo first takes back what they have done since. */
  begunAt: string;
}
