/*
 * Builds the tools with which an agent run searches materials and music and brings tracks, library
 * materials and project files onto the canvas. All of them are built around the one run context.
 * The two searches only read and answer directly, while music_use and vevavi_asset_project hand
 * their work, along with the toolCallId, to deliverOnce or vevaviMutation, so that a repeated call
 * does not place a second card. Collecting into the personal library checks the version, asks the
 * user and only then runs.
 */
import { Type } from '@sinclair/typebox';
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import { mediaKinds } from '../../../shared/files/media-formats.js';
import { runApproved } from './approved-call.js';
import { closedObject, defineTool, listOf, oneOf, textOf } from './define-tool.js';
import { deliverOnce } from './deliver-once.js';
import { jsonResult } from './json-result.js';
import type { PiRunContext } from './pi-run-context.js';
import { placedCard } from './placed-card.js';
import { createPublishTool } from './publish-project-file-tool.js';
import { readableMaterials } from './readable-materials.js';
import { contextualSources, scopedTarget } from './run-scope.js';
import { executePiHostCapability, vevaviMutation } from './vevavi-tool-steps.js';

/**
 * Shared by both searches. A number outside 1 to 100 does not fit the parameters, whereas 51 to
 * 100 is allowed and lowered in material_search.
 */
const limit = Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }));
/** The catalog gives no more at once; the model may ask for more, and goes on with the cursor. */
const longestAssetPage = 50;
/** Enough for a first look. */
const usualAssetPage = 10;
const versionId = textOf(1, 240);
/**
 * Used in the description and in the prompt snippet of music_search, so that both send the user to
 * the same place.
 */
const musicSettingsLink = '[Open Music Package Settings](#ambrel-settings-music-package)';

/** Tools for what lies ready to be used: materials, music and files of the project. */
export function createMaterialTools(context: PiRunContext): AgentTool[] {
  // Read once, while the tools are built: a package set on the context afterwards does not reach
  // them.
  const { services, sessionId, musicPackage } = context;
  return [
    defineTool({
      name: 'material_search',
      label: 'Search Materials',
      description: `Search available material Asset Versions, ${usualAssetPage} at a time unless you name a limit.`,
      promptSnippet: 'Search material versions',
      parameters: closedObject({
        query: Type.Optional(textOf(0, 120)),
        kind: Type.Optional(oneOf([...mediaKinds])),
        scopeId: Type.Optional(Type.String({ minLength: 1 })),
        cursor: Type.Optional(Type.Integer({ minimum: 0 })),
        limit,
      }),
      // Without a limit the page has 10 entries; 30 stays 30 and 100 becomes 50. The other search
      // fields pass through unchanged.
      execute: (_toolCallId, { limit: wanted = usualAssetPage, ...search }) => {
        const page = services.materialLibraryQueries.list(sessionId, {
          ...search,
          limit: Math.min(wanted, longestAssetPage),
        });
        // The model reads the form that readableMaterials gives the page. Since details comes
        // after the spread, it holds the full page whatever jsonResult put there.
        return { ...jsonResult(readableMaterials(page)), details: page };
      },
    }),
    defineTool({
      name: 'music_search',
      label: 'Search Music Package',
      description: `Search the user-downloaded local music package by category or keyword. IMPORTANT: This Tool never downloads the music package. If the package is not installed, clearly tell the user they must use ${musicSettingsLink} and download the music package before music_search can be used. Pass a returned trackId to music_use.`,
      promptSnippet: `Search downloaded music; provide ${musicSettingsLink} when it is missing`,
      parameters: closedObject({
        query: Type.Optional(textOf(0, 120)),
        category: Type.Optional(textOf(0, 120)),
        limit,
      }),
      // Throws when the package is not installed, which is the case the description prepares the
      // model for. The limit is not lowered here.
      execute: (_toolCallId, args) => jsonResult(musicPackage.list(args)),
    }),
    defineTool({
      name: 'music_use',
      label: 'Use Music Track',
      description:
        'Place a music-package track in an audio Node. Node context supplies the current Node; on the main Vevavi, specify targetNodeId or create a new Node.',
      promptSnippet: 'Place a music-package track on Vevavi',
      executionMode: 'sequential',
      parameters: closedObject({
        trackId: textOf(1, 240),
        targetNodeId: Type.Optional(textOf(1, 200)),
        sourceNodeIds: Type.Optional(listOf(Type.String({ minLength: 1 }), 0, 40)),
      }),
      async execute(toolCallId, input) {
        // The sources of the context stand in only when the field is missing; an empty list from
        // the model stays empty.
        const { trackId, sourceNodeIds = contextualSources(context) } = input;
        const targetNodeId = scopedTarget(context, input.targetNodeId);
        // The key is left out when there is no target, and the track then gets a new card.
        const track = { trackId, sourceNodeIds, ...(targetNodeId !== undefined && { targetNodeId }) };
        return jsonResult(
          await deliverOnce(context, { toolCallId, toolName: 'music_use', input }, async (settle) => {
            // Filled by the callback below, which has to run before use resolves. The callback
            // also settles the answer, at the moment when the ids of the placed cards are known.
            let answer!: object;
            await musicPackage.use(track, ({ nodeIds }) => {
              // Describes the first card, so use must report at least one id.
              answer = { nodeIds, ...placedCard(context, nodeIds[0]!) };
              settle(answer);
            });
            return answer;
          }),
        );
      },
    }),
    collectTool(context),
    defineTool({
      name: 'vevavi_asset_project',
      label: 'Place Material on Vevavi',
      description: 'Project a material Revision onto the Vevavi as a Node.',
      promptSnippet: 'Project a material Revision as a Node',
      executionMode: 'sequential',
      parameters: closedObject({ versionId }),
      execute: (toolCallId, input) => {
        const { materialProjections } = services;
        // The mutation runs inside this callback, so the placing happens while withFilesToPlace
        // has the files of the version in hand.
        return materialProjections.withFilesToPlace(sessionId, [input.versionId], () =>
          vevaviMutation(context, { toolCallId, toolName: 'vevavi_asset_project', input }, () => {
            // Takes a list and gives one result for each entry, here the only one.
            const placed = materialProjections.place(sessionId, [input])[0]!;
            return { ...placed, ...placedCard(context, placed.nodeId) };
          }),
        );
      },
    }),
    createPublishTool(context),
  ];
}

function collectTool(context: PiRunContext): AgentTool {
  const { approvalRuntime, services, runId: agentRunId, sessionId } = context;
  // One name for the definition, the approval and the host capability, which must agree on the
  // tool.
  const modelToolName = 'asset_catalog_collect';
  return defineTool({
    name: modelToolName,
    label: 'Collect Material',
    description:
      'Copy a material Revision into the personal library. No tool puts materials into collections, marks them as favorites, tags, renames or removes them: name the materials to the user, who selects them in the Material Library and does it there.',
    promptSnippet: 'Collect a material Revision',
    executionMode: 'sequential',
    parameters: closedObject({ versionId }),
    // A call without a signal of its own follows that of the run, and the same signal covers both
    // the question and the work after it.
    async execute(toolCallId, input, signal = context.signal) {
      // Also refuses what could not be collected after a yes.
      const { detail } = services.assetFabric.requireMaterialLibraryVersionForProjection(sessionId, input.versionId);
      const name = services.safeAssetLabel(detail.name);
      // Waits for the user's decision. The key of the session grant names no version, so
      // allow_session is not tied to this one material.
      const approval = await approvalRuntime.request({
        agentRunId,
        sessionId,
        toolCallId,
        modelToolName,
        input,
        signal,
        capability: 'asset.catalog.collect',
        title: `Collect “${name}”?`,
        summary: 'Keep using this material from the personal library without modifying the original.',
        notice: { kind: 'assetCatalog.collect', name },
        riskClass: 'R3',
        allowedDecisions: ['deny', 'allow_once', 'allow_session'],
        sessionGrant: {
          key: 'asset.catalog.collect:personal',
          label: 'Allow material collection in this conversation',
        },
      });
      // The work is passed as a function, so it starts only after a yes; a refusal rejects the
      // call instead. From the result, kept takes the details alone.
      return runApproved(context, approval, {
        run: () => executePiHostCapability(context, { toolCallId, modelToolName, input, signal }),
        kept: ({ details }) => details,
        failure: 'Asset collection failed',
      });
    },
  });
}
