/*
 * Puts a file from the agent's project folder on the canvas as the content of a card. Each call
 * runs inside deliverOnce and takes one of two ways: a file that already has a card of its own and
 * needs no copy only gets that card retitled and connected, while anything else is delivered as an
 * artifact to a target card or a new one. An HTML page may first be swapped for a self-contained
 * copy, and its measurements join the answer. Both ways check the medium and measure the page
 * before they write title, edges or content, and both hand their answer to settle.
 */
import { basename, posix, relative, resolve } from 'node:path';
import { type Static, Type } from '@sinclair/typebox';
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import { vevaviFileKind } from '../../../platform/vevavi-file-kind.js';
import type { PlacedCollection } from '../../modules/artifact-delivery/pi-artifact-collection-delivery-service.js';
import type { PageMeasure } from '../../modules/artifact-verification/artifact-verification-service.js';
import { assertWholeMedium } from '../../modules/artifact-verification/assert-whole-medium.js';
import type { VevaviDocumentNode } from '../../modules/vevavi/domain/vevavi-document.js';
import { publishedFileProvider } from '../../modules/vevavi-agent/inspected-content.js';
import { readFileAside } from '../../project-folder/project-files.js';
import { closedObject, defineTool, listOf, textOf } from './define-tool.js';
import { deliverOnce } from './deliver-once.js';
import { jsonResult } from './json-result.js';
import type { PiRunContext } from './pi-run-context.js';
import { placedCard } from './placed-card.js';
import { contextualSources, scopedTarget } from './run-scope.js';
import { selfContainedPage } from './self-contained-page.js';

/**
 * Leaving out sourceNodeIds and giving an empty list differ: without it the contextual sources are
 * used and old edges stay, while an empty list says that there are no sources, so edges that stem
 * from the replaced content are taken away.
 */
const publishParameters = closedObject({
  projectRelativePath: textOf(1, 1_024, 'Path relative to the current Project working directory.'),
  title: Type.Optional(textOf(1, 160, 'Of the Node. An existing Node keeps its own title if this is omitted.')),
  description: Type.Optional(textOf(1, 1_200)),
  sourceNodeIds: Type.Optional(
    listOf(
      Type.String({ minLength: 1 }),
      0,
      100,
      'Vevavi Node IDs that directly contributed to this file. With targetNodeId, valid missing input edges are connected atomically as part of publication, and edges from what only the replaced file was made of are removed.',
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

type PublishInput = Static<typeof publishParameters>;

const toolName = 'project_file_publish';

export function createPublishTool(context: PiRunContext): AgentTool {
  return defineTool({
    name: toolName,
    label: 'Publish Project File',
    description:
      'Publish a file from the current Project as Vevavi Node content. When updating a target Node, the Host validates and atomically adds any missing provenance edges declared by sourceNodeIds; do not call vevavi_connect solely to prepare publication.',
    promptSnippet: 'Project a local file as a Vevavi Node',
    executionMode: 'sequential',
    parameters: publishParameters,
    execute: async (toolCallId, input) => jsonResult(await publishOnce(context, toolCallId, input)),
  });
}

async function publishOnce(context: PiRunContext, toolCallId: string, input: PublishInput): Promise<unknown> {
  return deliverOnce(context, { toolCallId, toolName, input }, async (settle) => {
    const path = await publishedPath(context, input);
    const own = findCardOf(context, input);
    // With no target, given or contextual, the file's own card counts as the target. If the file
    // belongs to card `a` and the target is `b`, this is false and the content is delivered to
    // `b`.
    const isForOwnCard = own && (scopedTarget(context, input.targetNodeId) ?? own.nodeId) === own.nodeId;
    // A path that differs from the requested one means that a copy was made. The card's file is
    // then not what is to be shown, so even its own card has to go through publish.
    if (isForOwnCard && path === input.projectRelativePath) {
      await assertWholeMedium(vevaviFileKind(own.path), own.path, basename(own.path));
      const page = await measuredPage(context, own.path);
      // The title, the edges and the answer are made within one synchronous callback, which is why
      // the page is measured before it.
      const answer = context.knownCards.noteOwnChange(() => ({
        ...answerWithCard(context, input, own.nodeId),
        ...page,
      }));
      settle(answer);
      return answer;
    }
    // Assigned only in the callback below, so the return relies on publish having called it by the
    // time it resolves.
    let placed!: object;
    const file = { path, ownNodeId: isForOwnCard ? own.nodeId : undefined };
    await publish(context, input, file, (collection, page) => {
      placed = { ...answerFor(collection), ...placedCard(context, collection.nodeIds[0]!), ...page };
      settle(placed);
    });
    return placed;
  });
}

/** The path of what is published. For a page that others could not open as it is, that is a copy. */
async function publishedPath({ services, sessionId }: PiRunContext, input: PublishInput): Promise<string> {
  const { projectRelativePath: path } = input;
  const { folder } = services.projectWorkspaceQueries.get(sessionId);
  // Without a folder the path passes through unchanged. No own card is found then either, so the
  // call reaches publish, which throws for the missing folder.
  if (!folder || vevaviFileKind(path) !== 'html') return path;
  return selfContainedPage(folder.path, path, fileNameOf(input));
}

/**
 * One file is published per call, so the first node and the first item are the whole result. The
 * fields match those of answerWithCard, so the model reads the same shape either way.
 */
function answerFor({ nodeIds, items, connectedSourceNodeIds }: PlacedCollection) {
  return {
    nodeId: nodeIds[0],
    versionId: items[0]?.assetRef?.versionId,
    sourceConnections: { status: 'ready', autoConnectedNodeIds: connectedSourceNodeIds },
    status: 'delivered',
  };
}

async function publish(
  context: PiRunContext,
  input: PublishInput,
  { path, ownNodeId }: { path: string; ownNodeId: string | undefined },
  beforeCommit: (placed: PlacedCollection, page: MeasuredPage) => void,
): Promise<void> {
  const { services, sessionId, vevaviId, runId: agentRunId, knownCards } = context;
  const { folder } = services.projectWorkspaceQueries.get(sessionId);
  if (!folder) throw new Error('Current Project has no bound working directory');
  const { projectRelativePath } = input;
  const targetNodeId = ownNodeId ?? scopedTarget(context, input.targetNodeId);
  // Looked up before delivery, because disconnectOutdated later compares this node's revision with
  // the one that is current by then.
  const target = services.vevaviDocuments.findActiveDocumentNode(vevaviId, targetNodeId ?? '');
  // A given title wins, then the target's, then the name of the requested file. An empty title on
  // the target also falls through to the file name, and the name of a copy never shows up here.
  const title = input.title ?? (target?.data.title || posix.basename(projectRelativePath));
  const file = { cwdId: folder.id, projectRelativePath: path };
  const item = await services.projectArtifactDeliveryService.readProjectFileArtifactCandidate(sessionId, {
    ...file,
    name: fileNameOf(input),
  });
  // A rejection here comes before deliver, so the target keeps its content.
  await assertWholeMedium(item.kind, item.localPath!, posix.basename(projectRelativePath));
  const options = {
    title,
    agentRunId,
    orderedAt: context.begunAt,
    provider: publishedFileProvider,
    items: [item],
    parameters: file,
    description: input.description ?? services.workspaceCopy('asset.projectFileDescription'),
    sourceNodeIds: input.sourceNodeIds ?? contextualSources(context),
    ...(targetNodeId !== undefined && { targetNodeId, replaceTargetTitle: input.title !== undefined }),
    event: services.conversationCopy('artifact.localPublished', { title }),
  };
  // Measured ahead of deliver, since the callback given to it awaits nothing and needs the result
  // at hand.
  const page = await measuredPage(context, item.localPath!);
  // Its own card goes on showing the same page.
  if (targetNodeId !== undefined && !ownNodeId) knownCards.requireKnown([targetNodeId]);
  await services.piArtifactCollectionDelivery.deliver(sessionId, options, (placed) => {
    beforeCommit(placed, page);
    knownCards.noteFilled(placed.nodeIds);
  });
  // Runs only when an existing card was the target and the call named its sources. Contextual
  // sources are a mere default and no reason to remove edges.
  if (target && input.sourceNodeIds) disconnectOutdated(context, target);
}

/** Leaves the card connected with what its new content is made of, and with what the user has connected. */
function disconnectOutdated({ services, vevaviId, begunAt }: PiRunContext, earlier: VevaviDocumentNode): void {
  const { vevaviDocuments: documents, vevaviRelations, vevaviRevisions } = services;
  const currentId = documents.findActiveDocumentNode(vevaviId, earlier.id)?.currentRevisionId;
  // The file may have got a card of its own.
  if (currentId === earlier.currentRevisionId) return;
  const versions = documents.listNodeRevisions([earlier.id]).get(earlier.id) ?? [];
  const sourcesOf = (id?: string) => versions.find((version) => version.id === id)?.sourceRevisionIds ?? [];
  const [before, now] = [sourcesOf(earlier.currentRevisionId), sourcesOf(currentId)];
  const incoming = documents.listEdges(vevaviId).filter(({ target }) => target === earlier.id);
  const revisions = documents.listNodeRevisions(incoming.map(({ source }) => source));
  // An edge goes if some revision of its source card fed the old content and none feeds the new.
  // All revisions count because the source may have changed since: with revisions s1 and s2, old
  // content made from s1 and new from s2, the edge stays. A source found in neither list, such as
  // one the user connected, stays too.
  const outdated = incoming.filter(({ source }) => {
    const isAmong = (ids: readonly string[]) => revisions.get(source)?.some(({ id }) => ids.includes(id));
    return isAmong(before) && !isAmong(now);
  });
  if (outdated.length > 0) vevaviRevisions.asAgent(() => vevaviRelations.disconnect(vevaviId, outdated), begunAt);
}

type MeasuredPage = { page?: PageMeasure };

async function measuredPage({ services, signal }: PiRunContext, path: string): Promise<MeasuredPage> {
  if (vevaviFileKind(path) !== 'html') return {};
  const page = await services.artifactVerification.measurePage(await readFileAside(path), signal);
  // An absent measurement gives an empty object, so spreading it adds no `page` key to the answer.
  return page ? { page } : {};
}

/** The card of a file in the folder of the canvas, which is made as soon as somebody looks there. */
function findCardOf(
  { services, sessionId, vevaviId }: PiRunContext,
  { projectRelativePath }: PublishInput,
): { nodeId: string; path: string } | undefined {
  const { folder } = services.projectWorkspaceQueries.get(sessionId);
  const workspace = services.vevaviWorkspacePersistence.get(vevaviId);
  if (!folder || !workspace) return undefined;
  const path = resolve(folder.path, projectRelativePath);
  const name = relative(workspace.vevaviRoot, path);
  // The scan has to come before the listing, or a file that was just written would have no card to
  // be found.
  services.vevaviFileScan.scan(vevaviId);
  const card = services.vevaviDocuments.listCardFileNames(vevaviId).find(({ filePath }) => filePath === name);
  return card && { nodeId: card.id, path };
}

/** Another card for the same file, or another version of it, would say nothing new. */
function answerWithCard(context: PiRunContext, { title, sourceNodeIds }: PublishInput, nodeId: string) {
  const { services, vevaviId } = context;
  // A card named as its own source is dropped, so that it is not connected to itself.
  const sources = (sourceNodeIds ?? contextualSources(context)).filter((source) => source !== nodeId);
  if (title !== undefined) {
    services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, title }] });
  }
  if (sources.length > 0) {
    services.vevaviRelations.connect(
      vevaviId,
      sources.map((source) => ({ source, target: nodeId })),
    );
  }
  // Read after the update, so that the answer reflects the card as it now is.
  const { data } = services.vevaviDocuments.findDocumentNode(vevaviId, nodeId)!;
  return {
    nodeId,
    versionId: data.items?.[0]?.assetRef?.versionId,
    sourceConnections: { status: 'ready', autoConnectedNodeIds: sources },
    status: 'delivered',
    ...placedCard(context, nodeId),
  };
}

/** Copies of the file are named after its item, and without the extension no program would open them. */
function fileNameOf({ projectRelativePath: path, title = posix.basename(path) }: PublishInput): string {
  const extension = posix.extname(path);
  // The case of the extension is ignored: for `a.pdf`, the title `Report` becomes `Report.pdf`,
  // while `Report.PDF` stays. A file without an extension leaves the title as it is.
  return title.toLowerCase().endsWith(extension.toLowerCase()) ? title : `${title}${extension}`;
}
