/*
 * Builds the table by which the general code for durable tasks reaches the adapter of each tool.
 * An entry joins the names of a tool to four functions of its adapter: one normalizes the input,
 * one makes the spec, one derives the task id and one decodes the input that was persisted.
 * BoundTasks looks an entry up by capability and item id, and for an open task it runs
 * normalizeInput and then createSpec again to compare the result with the stored spec. The
 * switches are read once, while the table is built, so a later change of the environment does
 * nothing to a table that exists. A tool that is switched off keeps its entry, because tasks it
 * began earlier must still be found.
 */
import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import { VEVAVI_LAYOUT_AGENT_TOOL_NAME } from '../modules/tool-effects/vevavi-layout-effect-service.js';
import {
  AMBREL_CLI_AGENT_TOOL_NAME,
  AMBREL_CLI_EXECUTE_CAPABILITY,
  AMBREL_CLI_EXECUTE_ITEM_ID,
  AMBREL_CLI_EXECUTE_SPEC_VERSION,
  ambrelCliExecuteDurableTaskId,
  createAmbrelCliExecuteDurableTaskSpec,
  decodeAmbrelCliExecuteDurableTaskInput,
  normalizeAmbrelCliExecuteInput,
} from '../tool-adapters/ambrel-cli-execute-adapter.js';
import {
  ASSET_CATALOG_SPEC_VERSION,
  assetCatalogDurableTaskId,
  assetCatalogToolBindings,
  createAssetCatalogDurableTaskSpec,
  decodeAssetCatalogDurableTaskInput,
  normalizeAssetCatalogInput,
} from '../tool-adapters/asset-catalog-adapter.js';
import {
  ASSET_METADATA_AGENT_TOOL_NAME,
  ASSET_METADATA_CAPABILITY,
  ASSET_METADATA_ITEM_ID,
  ASSET_METADATA_SPEC_VERSION,
  assetMetadataDurableTaskId,
  createAssetMetadataDurableTaskSpec,
  decodeAssetMetadataDurableTaskInput,
  normalizeAssetMetadataInput,
} from '../tool-adapters/asset-metadata-adapter.js';
import {
  ASSET_MUTATION_SPEC_VERSION,
  assetMutationDurableTaskId,
  assetMutationToolBindings,
  createAssetMutationDurableTaskSpec,
  decodeAssetMutationDurableTaskInput,
  normalizeAssetMutationInput,
} from '../tool-adapters/asset-mutations-adapter.js';
import {
  BROWSER_INTERACTION_AGENT_TOOL_NAME,
  BROWSER_INTERACTION_CAPABILITY,
  BROWSER_INTERACTION_ITEM_ID,
  BROWSER_INTERACTION_SPEC_VERSION,
  browserInteractionDurableTaskId,
  createBrowserInteractionDurableTaskSpec,
  decodeBrowserInteractionDurableTaskInput,
  normalizeBrowserInteractionInput,
} from '../tool-adapters/browser-interaction-adapter.js';
import {
  createElevatedProjectShellDurableTaskSpec,
  decodeElevatedProjectShellDurableTaskInput,
  ELEVATED_PROJECT_SHELL_AGENT_TOOL_NAME,
  ELEVATED_PROJECT_SHELL_CAPABILITY,
  ELEVATED_PROJECT_SHELL_ITEM_ID,
  ELEVATED_PROJECT_SHELL_SPEC_VERSION,
  elevatedProjectShellDurableTaskId,
  normalizeElevatedProjectShellRequest,
} from '../tool-adapters/elevated-project-shell-adapter.js';
import {
  createHtmlPublishDurableTaskSpec,
  decodeHtmlPublishDurableTaskInput,
  HTML_PUBLISH_AGENT_TOOL_NAME,
  HTML_PUBLISH_CAPABILITY,
  HTML_PUBLISH_ITEM_ID,
  HTML_PUBLISH_SPEC_VERSION,
  htmlPublishDurableTaskId,
  normalizeHtmlPublishInput,
} from '../tool-adapters/html-publish-adapter.js';
import {
  createImageTransformDurableTaskSpec,
  decodeImageTransformDurableTaskInput,
  IMAGE_TRANSFORM_AGENT_TOOL_NAME,
  IMAGE_TRANSFORM_CAPABILITY,
  IMAGE_TRANSFORM_ITEM_ID,
  IMAGE_TRANSFORM_SPEC_VERSION,
  imageTransformDurableTaskId,
  normalizeImageTransformInput,
} from '../tool-adapters/image-transform-adapter.js';
import {
  createProjectFileCommitDurableTaskSpec,
  decodeProjectFileCommitDurableTaskInput,
  normalizeProjectFileCommitInput,
  PROJECT_FILE_COMMIT_SPEC_VERSION,
  projectFileCommitDurableTaskId,
  projectFileCommitToolBindings,
} from '../tool-adapters/project-file-commit-adapter.js';
import {
  createProjectShellDurableTaskSpec,
  decodeProjectShellDurableTaskInput,
  projectShellDurableTaskId,
} from '../tool-adapters/project-shell-adapter.js';
import {
  normalizeProjectShellInput,
  PROJECT_SHELL_AGENT_TOOL_NAME,
  PROJECT_SHELL_CAPABILITY,
  PROJECT_SHELL_ITEM_ID,
  PROJECT_SHELL_SPEC_VERSION,
} from '../tool-adapters/project-shell-contract.js';
import {
  createStructuredSkillScriptDurableTaskSpec,
  decodeStructuredSkillScriptDurableTaskInput,
  normalizeStructuredSkillScriptInput,
  STRUCTURED_SKILL_SCRIPT_AGENT_TOOL_NAME,
  STRUCTURED_SKILL_SCRIPT_CAPABILITY,
  STRUCTURED_SKILL_SCRIPT_ITEM_ID,
  STRUCTURED_SKILL_SCRIPT_SPEC_VERSION,
  structuredSkillScriptDurableTaskId,
} from '../tool-adapters/structured-skill-script-adapter.js';
import {
  decodeVevaviInspectDurableTaskInput,
  VEVAVI_INSPECT_AGENT_TOOL_NAME,
  VEVAVI_INSPECT_SPEC_VERSION,
} from '../tool-adapters/vevavi-inspect-adapter.js';
import {
  createVevaviInspectDurableTaskSpec,
  normalizeVevaviInspectOptions,
  VEVAVI_INSPECT_CAPABILITY,
  VEVAVI_INSPECT_ITEM_ID,
  VevaviInspectDurableTaskExecutionError,
  vevaviInspectDurableTaskId,
} from '../tool-adapters/vevavi-inspect-task.js';
import {
  createVevaviLayoutDurableTaskSpec,
  decodeVevaviLayoutDurableTaskInput,
  normalizeVevaviLayoutOptions,
  VEVAVI_LAYOUT_CAPABILITY,
  VEVAVI_LAYOUT_ITEM_ID,
  VEVAVI_LAYOUT_SPEC_VERSION,
  vevaviLayoutDurableTaskId,
} from '../tool-adapters/vevavi-layout-adapter.js';
import {
  type BoundToolDescriptor,
  BoundToolDurableTaskExecutionError,
  type DecodedToolTaskInput,
} from '../tool-runtime/bound-tool.js';

/**
 * What the table takes from the runtime. The copy and the switches are used as they are when the
 * table is built, while resolveVevaviId is kept and called later, each time a canvas tool decodes
 * its input.
 */
export interface BoundToolDescriptorParts {
  /**
   * Takes either kind of id by its signature, but the code here gives it only the session id of a
   * decoded input.
   */
  resolveVevaviId(sessionOrVevaviId: string): string;
  /**
   * Every entry hands this to its adapter when a spec is made. That includes the spec which
   * requireBoundTask makes anew for an open task, so the copy takes part in that comparison as an
   * input of the adapter.
   */
  copy: ConversationCopy;
  /** Holds the switches of single tools. */
  environment: Readonly<Record<string, string | undefined>>;
  /**
   * The second condition for the asset metadata tool. With false the tool stays off even if its
   * switch is '1'. Off means that #noteCall refuses the call of a run at work; a call of a queued
   * run is let through before enabled is looked at.
   */
  canReadFileMetadata: boolean;
}

/** What distinguishes one tool from the others. */
type DescribedTool = Omit<BoundToolDescriptor, keyof typeof usually> & Partial<BoundToolDescriptor>;

/**
 * The values an entry gets when it says nothing itself. The keys named in this type also decide
 * what DescribedTool leaves optional: take 'enabled' out of the Pick and the compiler demands it
 * of every entry below; add a key and entries may omit it.
 */
const usually: Pick<BoundToolDescriptor, 'enabled' | 'executionError'> = {
  enabled: true,
  // Passes the arguments on untouched, so the signature of executionError and the constructor of
  // the error have to stay in step. The inspection tool is the one entry that puts its own class
  // in place of this.
  executionError: (...failure) => new BoundToolDurableTaskExecutionError(...failure),
};

/** Every tool that runs as a durable task. */
export function createBoundToolDescriptors({
  resolveVevaviId,
  copy,
  environment,
  canReadFileMetadata,
}: BoundToolDescriptorParts): BoundToolDescriptor[] {
  // Wraps the decoder of a tool that works on the canvas, so that its input also carries a
  // vevaviId. The id is looked up at each decoding and not when the table is built. If the stored
  // input names session s1 and s1 resolves to v1, the tool receives the decoded fields with
  // vevaviId v1.
  const onCanvas =
    (decode: (persisted: unknown) => DecodedToolTaskInput) =>
    (persisted: unknown): DecodedToolTaskInput => {
      // Decoding comes first because the session id is known only from its result. If the decoder
      // throws, nothing is looked up.
      const decoded = decode(persisted);
      // The id stands after the spread, so it wins over a vevaviId that the decoder may have
      // returned.
      return { ...decoded, vevaviId: resolveVevaviId(decoded.sessionId) };
    };
  // The order of the entries carries no meaning, but a capability may stand here only once:
  // requireBoundTask takes the first entry with the capability and then insists on its item id, so
  // a second one would never be reached. The switches differ in what an unset variable means.
  // Layout and asset metadata need exactly '1', so unset or 'true' leaves them off; inspection is
  // on unless the value is exactly '0'.
  const tools: DescribedTool[] = [
    {
      capability: AMBREL_CLI_EXECUTE_CAPABILITY,
      itemId: AMBREL_CLI_EXECUTE_ITEM_ID,
      modelToolName: AMBREL_CLI_AGENT_TOOL_NAME,
      specVersion: AMBREL_CLI_EXECUTE_SPEC_VERSION,
      stepKind: 'creative',
      recoveryDetailKey: 'durable.recovery.ambrel',
      normalizeInput: normalizeAmbrelCliExecuteInput,
      // The arrow is needed although it only adds the copy. createSpec is called with the identity
      // of the call as its third argument, and an adapter function given directly would receive
      // that identity where it expects the copy. The same holds for the other entries of this
      // form.
      createSpec: (sessionId, input) => createAmbrelCliExecuteDurableTaskSpec(sessionId, input, copy),
      durableTaskId: ambrelCliExecuteDurableTaskId,
      decodeTaskInput: onCanvas(decodeAmbrelCliExecuteDurableTaskInput),
    },
    ...assetMutationToolBindings.map(({ capability, itemId, modelToolName, stepKind }): DescribedTool => {
      // One decoder serves all the asset mutations, so the capability is fixed here for this
      // binding. Below, a step kind of 'vevavi_mutation' has the decoder wrapped by onCanvas; a
      // mutation of another kind gets no vevaviId from this table.
      const decode = (persisted: unknown) => decodeAssetMutationDurableTaskInput(capability, persisted);
      return {
        capability,
        itemId,
        modelToolName,
        specVersion: ASSET_MUTATION_SPEC_VERSION,
        stepKind,
        recoveryDetailKey: 'durable.recovery.assetMutation',
        // Runs on more than fresh input. requireBoundTask also feeds it the input recovered from a
        // stored spec, so a stricter rule in the normalizer can make open tasks of an earlier
        // release unacceptable.
        normalizeInput: (input) => normalizeAssetMutationInput(capability, input),
        // Must give an equal spec for an equal call. If the adapter begins to produce something
        // that sameExecutionSpec tells apart, findAgain reports a conflict and requireBoundTask
        // throws UnknownBoundTaskError for tasks that are still open.
        createSpec: (sessionId, input) => createAssetMutationDurableTaskSpec({ capability, sessionId, input, copy }),
        // The run and the call are the pair under which a binding is found. The capability is
        // added because the adapter derives the ids of several tools with one function.
        durableTaskId: (agentRunId, toolCallId) => assetMutationDurableTaskId(capability, agentRunId, toolCallId),
        decodeTaskInput: stepKind === 'vevavi_mutation' ? onCanvas(decode) : decode,
      };
    }),
    ...assetCatalogToolBindings.map(
      ({ capability, itemId, modelToolName }): DescribedTool => ({
        capability,
        itemId,
        modelToolName,
        specVersion: ASSET_CATALOG_SPEC_VERSION,
        stepKind: 'read',
        recoveryDetailKey: 'durable.recovery.assetCatalog',
        // The catalog tools share one adapter too, so each of the four functions here closes over
        // the capability of its own binding.
        normalizeInput: (input) => normalizeAssetCatalogInput(capability, input),
        createSpec: (sessionId, input) => createAssetCatalogDurableTaskSpec({ capability, sessionId, input, copy }),
        durableTaskId: (agentRunId, toolCallId) => assetCatalogDurableTaskId(capability, agentRunId, toolCallId),
        // Left without onCanvas: a catalog read is decoded without any lookup of a vevaviId.
        decodeTaskInput: (persisted) => decodeAssetCatalogDurableTaskInput(capability, persisted),
      }),
    ),
    {
      capability: ASSET_METADATA_CAPABILITY,
      itemId: ASSET_METADATA_ITEM_ID,
      modelToolName: ASSET_METADATA_AGENT_TOOL_NAME,
      specVersion: ASSET_METADATA_SPEC_VERSION,
      stepKind: 'read',
      enabled: environment.AMBREL_TOOL_RUNTIME_ASSET_METADATA === '1' && canReadFileMetadata,
      recoveryDetailKey: 'durable.recovery.assetMetadata',
      normalizeInput: normalizeAssetMetadataInput,
      createSpec: (sessionId, input) => createAssetMetadataDurableTaskSpec(sessionId, input, copy),
      durableTaskId: assetMetadataDurableTaskId,
      decodeTaskInput: decodeAssetMetadataDurableTaskInput,
    },
    {
      capability: VEVAVI_LAYOUT_CAPABILITY,
      itemId: VEVAVI_LAYOUT_ITEM_ID,
      modelToolName: VEVAVI_LAYOUT_AGENT_TOOL_NAME,
      specVersion: VEVAVI_LAYOUT_SPEC_VERSION,
      stepKind: 'vevavi_mutation',
      enabled: environment.AMBREL_DURABLE_TASK_VEVAVI_LAYOUT === '1',
      recoveryDetailKey: 'durable.recovery.vevaviLayout',
      normalizeInput: normalizeVevaviLayoutOptions,
      createSpec: (sessionId, input) => createVevaviLayoutDurableTaskSpec(sessionId, input, copy),
      durableTaskId: vevaviLayoutDurableTaskId,
      decodeTaskInput: onCanvas(decodeVevaviLayoutDurableTaskInput),
    },
    {
      capability: VEVAVI_INSPECT_CAPABILITY,
      itemId: VEVAVI_INSPECT_ITEM_ID,
      modelToolName: VEVAVI_INSPECT_AGENT_TOOL_NAME,
      specVersion: VEVAVI_INSPECT_SPEC_VERSION,
      stepKind: 'read',
      enabled: environment.AMBREL_DURABLE_TASK_VEVAVI_INSPECT !== '0',
      recoveryDetailKey: 'durable.recovery.vevaviInspect',
      normalizeInput: normalizeVevaviInspectOptions,
      createSpec: (sessionId, input) => createVevaviInspectDurableTaskSpec(sessionId, input, copy),
      durableTaskId: vevaviInspectDurableTaskId,
      decodeTaskInput: onCanvas(decodeVevaviInspectDurableTaskInput),
      // The inspection fails with an error class of its own, just as refuseConflict gives it a
      // conflict error of its own. Code that tells these errors apart by class depends on this
      // line.
      executionError: (...failure) => new VevaviInspectDurableTaskExecutionError(...failure),
    },
    {
      capability: IMAGE_TRANSFORM_CAPABILITY,
      itemId: IMAGE_TRANSFORM_ITEM_ID,
      modelToolName: IMAGE_TRANSFORM_AGENT_TOOL_NAME,
      specVersion: IMAGE_TRANSFORM_SPEC_VERSION,
      stepKind: 'creative',
      recoveryDetailKey: 'durable.recovery.imageTransform',
      normalizeInput: normalizeImageTransformInput,
      // Although this tool publishes to a collection node, its decoder below is not wrapped, so
      // the table adds no vevaviId to its input.
      createSpec: (sessionId, input) => createImageTransformDurableTaskSpec(sessionId, input, copy),
      durableTaskId: imageTransformDurableTaskId,
      decodeTaskInput: decodeImageTransformDurableTaskInput,
    },
    {
      capability: HTML_PUBLISH_CAPABILITY,
      itemId: HTML_PUBLISH_ITEM_ID,
      modelToolName: HTML_PUBLISH_AGENT_TOOL_NAME,
      specVersion: HTML_PUBLISH_SPEC_VERSION,
      stepKind: 'creative',
      recoveryDetailKey: 'durable.recovery.htmlPublish',
      normalizeInput: normalizeHtmlPublishInput,
      // The input has been through normalizeInput by the time requireBoundTask calls this, so the
      // adapter sees the normalized form and not what the model wrote.
      createSpec: (sessionId, input) => createHtmlPublishDurableTaskSpec(sessionId, input, copy),
      durableTaskId: htmlPublishDurableTaskId,
      decodeTaskInput: decodeHtmlPublishDurableTaskInput,
    },
    ...projectFileCommitToolBindings.map(
      ({ capability, itemId, modelToolName }): DescribedTool => ({
        capability,
        itemId,
        modelToolName,
        specVersion: PROJECT_FILE_COMMIT_SPEC_VERSION,
        stepKind: 'creative',
        recoveryDetailKey: 'durable.recovery.projectCommit',
        normalizeInput: (input) => normalizeProjectFileCommitInput(capability, input),
        // The capability goes into the spec here as well as into the normalizer, the task id and
        // the decoder. All four have to name the same one, or a stored task would not match its
        // descriptor again.
        createSpec: (sessionId, input) =>
          createProjectFileCommitDurableTaskSpec({ capability, sessionId, input, copy }),
        durableTaskId: (agentRunId, toolCallId) => projectFileCommitDurableTaskId(capability, agentRunId, toolCallId),
        decodeTaskInput: (persisted) => decodeProjectFileCommitDurableTaskInput(capability, persisted),
      }),
    ),
    {
      capability: PROJECT_SHELL_CAPABILITY,
      itemId: PROJECT_SHELL_ITEM_ID,
      modelToolName: PROJECT_SHELL_AGENT_TOOL_NAME,
      specVersion: PROJECT_SHELL_SPEC_VERSION,
      stepKind: 'creative',
      recoveryDetailKey: 'durable.recovery.projectShell',
      normalizeInput: normalizeProjectShellInput,
      createSpec: (sessionId, input) => createProjectShellDurableTaskSpec(sessionId, input, copy),
      durableTaskId: projectShellDurableTaskId,
      decodeTaskInput: decodeProjectShellDurableTaskInput,
    },
    {
      capability: ELEVATED_PROJECT_SHELL_CAPABILITY,
      itemId: ELEVATED_PROJECT_SHELL_ITEM_ID,
      modelToolName: ELEVATED_PROJECT_SHELL_AGENT_TOOL_NAME,
      specVersion: ELEVATED_PROJECT_SHELL_SPEC_VERSION,
      stepKind: 'creative',
      recoveryDetailKey: 'durable.recovery.authorizedShell',
      normalizeInput: normalizeElevatedProjectShellRequest,
      // The only entry that hands on the identity. requireBoundTask passes the stored binding for
      // it, so the spec is made again under the run and call that first asked, and not under those
      // of whoever recovers the task.
      createSpec: (sessionId, input, identity) =>
        createElevatedProjectShellDurableTaskSpec({ sessionId, input, identity, copy }),
      durableTaskId: elevatedProjectShellDurableTaskId,
      decodeTaskInput: decodeElevatedProjectShellDurableTaskInput,
    },
    {
      capability: STRUCTURED_SKILL_SCRIPT_CAPABILITY,
      itemId: STRUCTURED_SKILL_SCRIPT_ITEM_ID,
      modelToolName: STRUCTURED_SKILL_SCRIPT_AGENT_TOOL_NAME,
      specVersion: STRUCTURED_SKILL_SCRIPT_SPEC_VERSION,
      stepKind: 'creative',
      recoveryDetailKey: 'durable.recovery.skillScript',
      normalizeInput: normalizeStructuredSkillScriptInput,
      // Not called for a task that has ended: requireBoundTask compares specs only while the
      // status is open. An ended script task therefore stays readable after its spec has changed,
      // as long as its capability, item id and binding still fit this entry.
      createSpec: (sessionId, input) => createStructuredSkillScriptDurableTaskSpec(sessionId, input, copy),
      durableTaskId: structuredSkillScriptDurableTaskId,
      decodeTaskInput: decodeStructuredSkillScriptDurableTaskInput,
    },
    {
      capability: BROWSER_INTERACTION_CAPABILITY,
      itemId: BROWSER_INTERACTION_ITEM_ID,
      modelToolName: BROWSER_INTERACTION_AGENT_TOOL_NAME,
      specVersion: BROWSER_INTERACTION_SPEC_VERSION,
      stepKind: 'creative',
      recoveryDetailKey: 'durable.recovery.browser',
      normalizeInput: normalizeBrowserInteractionInput,
      createSpec: (sessionId, input) => createBrowserInteractionDurableTaskSpec(sessionId, input, copy),
      durableTaskId: browserInteractionDurableTaskId,
      decodeTaskInput: decodeBrowserInteractionDurableTaskInput,
    },
  ];
  // The entry is spread last, so its own values win: a switch that gave false stays false, while
  // image_transform names no switch and gets true. An entry must leave a field out to get the
  // usual value, since an explicit undefined would be copied over it.
  return tools.map((tool) => ({ ...usually, ...tool }));
}
