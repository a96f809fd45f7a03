import type { VevaviNodeWork } from '../../../shared/contracts/agent-commands.js';
import type { ProjectFileLocation } from '../../../shared/contracts/assets.js';
import type { MediaKind, Rectangle, RequestedKind } from '../../../shared/contracts/foundation.js';
import type { VevaviNodeGenerationSpec, VevaviNodeKind } from '../../../shared/contracts/vevavi.js';
import type { PendingVevaviExecution } from './pending-vevavi-execution.js';

// What the model is told of cards. It reads these records as JSON: members come in this order, and one without a value
// is absent.

export interface VevaviAgentAsset {
  name: string;
  kind: MediaKind;
  availability: 'asset' | 'project_file' | 'unavailable';
  assetVersionId?: string;
  projectFile?: ProjectFileLocation;
  /** The path of a copy that may be read where it lies. */
  absolutePath?: string;
  width?: number;
  height?: number;
  isDamaged?: true;
}

/** How the present content was made. */
export interface VevaviGenerationProvenance {
  description: string;
  provider?: string;
  command?: string;
  userIntent?: string;
  effectivePrompt?: string;
  parameters?: VevaviGenerationParameters;
}

export interface VevaviGenerationParameters {
  model?: string;
  aspectRatio?: string;
  resolution?: string;
  durationSeconds?: number;
  batch?: number;
  quality?: string;
  background?: string;
  audio?: string;
}

export interface VevaviAgentItems {
  itemCount: number;
  /** Items beyond those in `assets`. */
  omittedAssetCount: number;
  assets: VevaviAgentAsset[];
}

/** The card that a run writes to. */
export interface VevaviTargetContext {
  nodeId: string;
  title: string;
  kind: VevaviNodeKind;
  state: 'draft' | 'ready';
  frame: Rectangle;
  contentKind?: string;
  description?: string;
  /** The prompt is what the run is told. */
  draft?: Omit<VevaviDraftContext, 'prompt'>;
  currentContent: {
    revisionId?: string;
    revisionNumber?: number;
    contentKind?: string;
  } & VevaviAgentItems & { previousGeneration?: VevaviGenerationProvenance };
}

/** What a card is to become, as it stands there now. */
export interface VevaviDraftContext {
  requestedKind?: RequestedKind;
  prompt?: string;
  generation?: VevaviNodeGenerationSpec;
}

/** A card that a run takes as input. */
export interface VevaviReferenceContext extends VevaviAgentItems {
  /** How the user's text names it, or the group that it is told of with: `[^1]`. */
  token: string;
  nodeId: string;
  /** The selected group whose member the card is. */
  groupId?: string;
  /** Members of this group for which there was no room. */
  omittedMemberCount?: number;
  title: string;
  kind: VevaviNodeKind;
  frame: Rectangle;
  contentKind?: string;
  description?: string;
  draft?: VevaviDraftContext;
}

export interface PreparedVevaviNodeWork extends VevaviNodeWork {
  targetContext: VevaviTargetContext;
  referenceAssets: VevaviReferenceContext[];
  pendingExecutions: PendingVevaviExecution[];
}

export interface VevaviTextFill {
  targetNodeId: string;
  text: string;
  title?: string;
  prompt?: string;
  sourceNodeIds: readonly string[];
  agentRunId?: string;
  /** The card at which the user has ordered the work. */
  orderedAtNodeId?: string;
}
