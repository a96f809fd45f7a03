import type { ArtifactItem } from '../../shared/contracts/assets.js';
import type { ConversationCopy, PersistedConversationCopyKey } from '../../shared/copy/persisted-conversation-copy.js';
import type { ToolJson } from '../kernel/tool-json.js';
import type { ArtifactManifestLifecycle } from '../modules/artifact-store/artifact-manifest.js';
import type { ArtifactVerificationRequirement } from '../modules/artifact-verification/artifact-verification.js';
import type { ArtifactTool, MadeArtifact } from '../modules/tool-effects/artifact-effect-service.js';
import type { Services } from '../store/store-services.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolEffect, ToolEffectHandler, ToolGate, ToolOutcome } from '../tool-runtime/tool-effects.js';
import { adapterContract, assetVersionHandle, servesExecution } from './adapter-shape.js';

/* Tools that make one new file of pictures of the conversation: another picture, or a page. */

/** Writing the new file is the one effect that is carried out. It reads the pictures itself. */
const publicationOrdinal = 1;

export interface ArtifactAdapterOptions {
  id: string;
  version: string;
  capability: string;
  specVersion: number;
  kind: ArtifactTool['kind'];
  /** How the file is made. Calls that were begun in another way are not taken up again. */
  method: string;
  /** The versions of the pictures that are read. */
  sourceVersionIds(input: ToolJson): string[];
  /** Held beside those of the pictures. */
  resourceKeys?: readonly string[];
  requiredGate: ToolGate;
  progress: { making: PersistedConversationCopyKey; published: PersistedConversationCopyKey };
}

export function createArtifactAdapter(options: ArtifactAdapterOptions, copy: ConversationCopy): ToolAdapter {
  const { id, version, capability, specVersion, kind, method, resourceKeys = [], requiredGate, progress } = options;
  return {
    ...adapterContract({ id, version, capabilities: [capability], specVersion, tags: [method] }),
    effectEnvelope: ['asset.read', 'artifact.write'],
    plan({ sessionId, input }) {
      const versionIds = options.sourceVersionIds(input);
      const handles = versionIds.map((versionId) => assetVersionHandle(sessionId, versionId)).sort();
      return {
        schema: 'ambrel.tool-effects.v1',
        capability,
        specVersion,
        resourceKeys: [
          'artifact-publish:local:mutation',
          ...handles.map((handle) => `${handle}:read`),
          ...resourceKeys,
        ].sort(),
        effects: [
          { ordinal: 0, type: 'asset.read', handles, dataClass: 'confidential' },
          { ordinal: publicationOrdinal, type: 'artifact.write', kinds: [kind], count: 1 },
        ],
        idempotency: 'effect_key',
        recovery: 'replay',
        cancellation: 'cooperative',
        requiredGates: [requiredGate],
      };
    },
    async invoke({ input, signal }, control) {
      signal.throwIfAborted();
      await control.reportProgress(35, copy(progress.making));
      const outcome = await control.executeEffect(publicationOrdinal, input);
      await control.reportProgress(95, copy(progress.published));
      return outcome;
    },
  };
}

export interface ArtifactEffectParts {
  services: Services<
    'artifactEffects' | 'artifactObjectManifestService' | 'artifactVerification' | 'durableTaskAtomicEffects'
  >;
  artifactRoot: string;
}

/** How and where the file is written. */
export interface ArtifactPlace {
  sessionId: string;
  /** The run for which it is made, and its call. */
  agentRunId: string;
  agentToolCallId: string;
  artifactRoot: string;
  executionId: string;
  manifestLifecycle: ArtifactManifestLifecycle;
  signal: AbortSignal;
}

export interface ArtifactMaking<Input extends ToolJson, Artifact extends ArtifactItem> {
  tool: ArtifactTool;
  adapter: Pick<ToolAdapter, 'id' | 'digest' | 'offers'>;
  capability: string;
  normalizeInput(request: unknown): Input;
  make(input: Input, place: ArtifactPlace): Promise<Artifact>;
  /** What the file has to be, for whoever looks at it. */
  requirementOf(
    input: Input,
    artifact: Artifact,
  ): Required<Pick<ArtifactVerificationRequirement, 'goal' | 'criteria' | 'sourceItemIds'>>;
  publish(made: MadeArtifact<Input, Artifact>): Promise<ToolOutcome>;
}

/** Makes the file, has it verified and publishes it; or gives what an earlier attempt has published. */
export function createArtifactEffectHandler<Input extends ToolJson, Artifact extends ArtifactItem>(
  { services, artifactRoot }: ArtifactEffectParts,
  { tool, adapter, capability, ...making }: ArtifactMaking<Input, Artifact>,
): ToolEffectHandler {
  return {
    type: 'artifact.write',
    supports: (execution) => servesExecution(adapter, execution),
    async execute(execution) {
      const { effect, sessionId, durableTaskId, itemId, receiptId, signal } = execution;
      if (!grantsOneFile(effect, tool.kind)) throw new Error(`${capability} effect grant is invalid`);
      const input = making.normalizeInput(execution.request);
      const published = services.artifactEffects.find(tool, execution, input);
      if (published) return published;

      const { modelToolName } = tool;
      const caller = { sessionId, capability, modelToolName };
      const owner = services.durableTaskAtomicEffects.getToolEffectIdentity(durableTaskId, itemId, caller);
      // The same for every attempt, so that each one finds what those before it have written.
      const artifactExecutionId = `local.${tool.kind}.publish:${receiptId}`;
      const { agentRunId, agentToolCallId } = owner;
      const artifact = await making.make(input, {
        sessionId,
        agentRunId,
        agentToolCallId,
        artifactRoot,
        executionId: artifactExecutionId,
        manifestLifecycle: services.artifactObjectManifestService.lifecycle({
          sessionId,
          agentToolCallId,
          ownerKind: 'tool_receipt',
          ownerId: receiptId,
        }),
        signal,
      });
      const verification = await services.artifactVerification.verifyArtifacts({
        ...owner,
        sessionId,
        items: [artifact],
        requirement: { capability, provider: adapter.id, ...making.requirementOf(input, artifact) },
        signal,
      });
      return making.publish({ ...owner, execution, input, artifact, artifactExecutionId, verification });
    },
  };
}

function grantsOneFile(effect: ToolEffect, kind: string): boolean {
  return (
    effect.type === 'artifact.write' &&
    effect.ordinal === publicationOrdinal &&
    effect.count === 1 &&
    effect.kinds.length === 1 &&
    effect.kinds[0] === kind
  );
}
