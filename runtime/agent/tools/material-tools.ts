import { posix } from 'node:path';
import { type Static, Type } from '@sinclair/typebox';
import type { AgentTool, AgentToolResult } from '../../../packages/agent-loop/index.js';
import { runApproved } from './approved-call.js';
import { canvasChangeTool } from './canvas-change-tools.js';
import { closedObject, defineTool, listOf, textOf } from './define-tool.js';
import { jsonResult } from './json-result.js';
import type { PiRunContext } from './pi-run-context.js';
import { contextualSources, scopedTarget } from './run-scope.js';
import { executePiHostCapability, publishAgentState } from './vevavi-tool-steps.js';

const limit = Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }));
/** The catalog gives no more at once; the model may ask for more, and goes on with the cursor. */
const longestAssetPage = 50;
const versionId = textOf(1, 240);
const musicSettingsLink = '[Open Music Package Settings](#ambrel-settings-music-package)';

/** For what lies ready to be used: materials, music and files of the project. */
export function createMaterialTools(context: PiRunContext): AgentTool[] {
  const { services, sessionId, musicPackage } = context;
  return [
    defineTool({
      name: 'material_search',
      label: 'Search Materials',
      description: 'Search available material Asset Versions.',
      promptSnippet: 'Search material versions',
      parameters: closedObject({
        query: Type.Optional(textOf(0, 120)),
        scopeId: Type.Optional(Type.String({ minLength: 1 })),
        cursor: Type.Optional(Type.Integer({ minimum: 0 })),
        limit,
      }),
      execute: (_toolCallId, { limit: wanted, ...search }) =>
        jsonResult(
          services.materialLibraryQueries.list(sessionId, {
            ...search,
            ...(wanted !== undefined && { limit: Math.min(wanted, longestAssetPage) }),
          }),
        ),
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
      execute: (_toolCallId, args) => jsonResult(musicPackage.list(args)),
    }),
    canvasChangeTool(context, {
      name: 'music_use',
      label: 'Use Music Track',
      description:
        'Place a music-package track in an audio Node. Node context supplies the current Node; on the main Vevavi, specify targetNodeId or create a new Node.',
      promptSnippet: 'Place a music-package track on Vevavi',
      parameters: closedObject({
        trackId: textOf(1, 240),
        targetNodeId: Type.Optional(textOf(1, 200)),
        sourceNodeIds: Type.Optional(listOf(Type.String({ minLength: 1 }), 0, 40)),
      }),
      change: ({ trackId, targetNodeId, sourceNodeIds = contextualSources(context) }) => {
        const target = scopedTarget(context, targetNodeId);
        return musicPackage.use({
          trackId,
          sourceNodeIds,
          ...(target !== undefined && { targetNodeId: target }),
        });
      },
    }),
    collectTool(context),
    canvasChangeTool(context, {
      name: 'vevavi_asset_project',
      label: 'Place Material on Vevavi',
      description: 'Project a material Revision onto the Vevavi as a Node.',
      promptSnippet: 'Project a material Revision as a Node',
      parameters: closedObject({ versionId }),
      change: (args) => services.materialLibrary.projectVersion(sessionId, args.versionId),
    }),
    publishTool(context),
  ];
}

function collectTool(context: PiRunContext): AgentTool {
  const { approvalRuntime, runId: agentRunId, sessionId } = context;
  const modelToolName = 'asset_catalog_collect';
  return defineTool({
    name: modelToolName,
    label: 'Collect Material',
    description: 'Collect a material Revision into the personal catalog.',
    promptSnippet: 'Collect a material Revision',
    executionMode: 'sequential',
    parameters: closedObject({ versionId }),
    async execute(toolCallId, input, signal = context.signal) {
      const approval = await approvalRuntime.request({
        agentRunId,
        sessionId,
        toolCallId,
        modelToolName,
        input,
        signal,
        capability: 'asset.catalog.collect',
        title: 'Collect this material?',
        summary: 'Keep using this material from the personal library without modifying the original.',
        notice: { kind: 'assetCatalog.collect' },
        riskClass: 'R3',
        allowedDecisions: ['deny', 'allow_once', 'allow_session'],
        sessionGrant: {
          key: 'asset.catalog.collect:personal',
          label: 'Allow material collection in this conversation',
        },
      });
      return runApproved(context, approval, {
        run: () => executePiHostCapability(context, { toolCallId, modelToolName, input, signal }),
        kept: ({ details }) => details,
        failure: 'Asset collection failed',
      });
    },
  });
}

const publishParameters = closedObject({
  projectRelativePath: textOf(1, 1_024, 'Path relative to the current Project working directory.'),
  title: Type.Optional(textOf(1, 160)),
  description: Type.Optional(textOf(1, 1_200)),
  sourceNodeIds: Type.Optional(
    listOf(
      Type.String({ minLength: 1 }),
      0,
      100,
      'Vevavi Node IDs that directly contributed to this file. With targetNodeId, valid missing input edges are connected atomically as part of publication.',
    ),
  ),
  targetNodeId: Type.Optional(
    Type.String({
      minLength: 1,
      description:
        'Node to update. In node scope, omit to use the contextual target; in main scope, omit to create a Node.',
    }),
  ),
});

function publishTool(context: PiRunContext): AgentTool {
  return defineTool({
    name: 'project_file_publish',
    label: 'Publish Project File',
    description:
      'Publish a file from the current Project as Vevavi Node content. When updating a target Node, the Host validates and atomically adds any missing provenance edges declared by sourceNodeIds; do not call vevavi_connect solely to prepare publication.',
    promptSnippet: 'Project a local file as a Vevavi Node',
    executionMode: 'sequential',
    parameters: publishParameters,
    execute: (_toolCallId, args) => publishProjectFile(context, args),
  });
}

async function publishProjectFile(
  context: PiRunContext,
  args: Static<typeof publishParameters>,
): Promise<AgentToolResult> {
  const { services, sessionId, runId: agentRunId } = context;
  const { folder } = services.projectWorkspaceQueries.get(sessionId);
  if (!folder) throw new Error('Current Project has no bound working directory');
  const { projectRelativePath, title = posix.basename(projectRelativePath) } = args;
  const file = { cwdId: folder.id, projectRelativePath };
  const item = services.projectArtifactDeliveryService.createProjectFileArtifactCandidate(sessionId, {
    ...file,
    ...(args.title !== undefined && { name: args.title }),
  });
  const targetNodeId = scopedTarget(context, args.targetNodeId);
  const delivery = await services.piArtifactCollectionDelivery.deliver(sessionId, {
    title,
    agentRunId,
    provider: 'pi.project-file',
    items: [item],
    parameters: file,
    description: args.description ?? services.workspaceCopy('asset.projectFileDescription'),
    sourceNodeIds: args.sourceNodeIds ?? contextualSources(context),
    ...(targetNodeId !== undefined && { targetNodeId }),
    event: services.conversationCopy('artifact.localPublished', { title }),
  });
  publishAgentState(context);
  return jsonResult({
    nodeId: delivery.nodeId,
    versionId: delivery.items[0]?.assetRef?.versionId,
    projectFile: delivery.projectFiles[0],
    sourceConnections: { status: 'ready', autoConnectedNodeIds: delivery.connectedSourceNodeIds },
    status: 'delivered',
  });
}
