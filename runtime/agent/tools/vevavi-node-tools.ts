/*
 * Gives the agent its tools for reading the canvas and for changing what the cards say. An
 * inspection notes in knownCards what the model was shown, and the tools that write text ask the
 * same knownCards before they replace any. Changes run either inside canvasChangeTool or inside
 * one of the step wrappers, which record the call together with its input. Cards that the user has
 * deleted are dropped from an update and named in the answer, so that the rest can still go
 * through.
 */
import { Type } from '@sinclair/typebox';
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import type { VevaviInspection } from '../../modules/vevavi-agent/vevavi-inspection.js';
import { canvasChangeTool } from './canvas-change-tools.js';
import { cardFrame, withNewFrames } from './card-frame.js';
import { createVevaviNodeTool, draftGeneration } from './create-vevavi-node-tool.js';
import { closedObject, defineTool, listOf, textOf } from './define-tool.js';
import { writtenByAgent } from './draft-prompt.js';
import { jsonResult } from './json-result.js';
import type { PiRunContext } from './pi-run-context.js';
import { readableInspection } from './readable-inspection.js';
import { contextualSources, scopedTarget } from './run-scope.js';
import { checkpointedVevaviMutation, executePiHostCapability, vevaviMutation } from './vevavi-tool-steps.js';

const nodeId = Type.String({ minLength: 1 });
/**
 * Used for trashing and restoring, which need at least one card. The inspection has a list of its
 * own that may be empty.
 */
const nodeIds = listOf(nodeId, 1, 100);

/** Tools for reading the canvas, and for what its cards say. */
export function createVevaviNodeTools(context: PiRunContext): AgentTool[] {
  const { services, sessionId, runId: agentRunId, nodeWork, knownCards } = context;
  return [
    inspectTool(context),
    renameTool(context),
    createVevaviNodeTool(context),
    canvasChangeTool(context, {
      name: 'vevavi_update_nodes',
      label: 'Update Vevavi Nodes',
      description:
        'Update editable fields on one or more Vevavi Nodes. The text of an image/video Draft is its prompt; generation changes only the settings that you name.',
      promptSnippet: 'Update Vevavi Nodes',
      parameters: closedObject({
        updates: listOf(
          closedObject({
            nodeId,
            title: Type.Optional(textOf(0, 160)),
            text: Type.Optional(textOf(0, 12_000)),
            generation: Type.Optional(draftGeneration),
          }),
          1,
          100,
        ),
      }),
      change({ updates: wished }) {
        // Deleted cards are taken out first, so that they are reported as deleted and not also as
        // unknown.
        const deletedByUser = knownCards.findDeletedByUser(wished.map(({ nodeId }) => nodeId));
        const updates = wished.filter(({ nodeId }) => !deletedByUser.includes(nodeId));
        // Only a change of text requires that the card is known; a new title or new settings do
        // not. The comparison with undefined matters, because an empty text is a change as well:
        // it clears the card.
        const withText = updates.filter(({ text }) => text !== undefined);
        const unknown = knownCards.findUnknown(withText.map(({ nodeId }) => nodeId));
        // An unknown card loses its whole update, including a title sent along with the text.
        // Example: a gets a title, b gets a text but is unknown, c is deleted. Then only a is
        // updated, b is explained in notUpdated, and c stands in deletedByUser.
        const known = updates.filter(({ nodeId }) => !unknown?.nodeIds.includes(nodeId));
        // Throws only if unknown cards leave nothing to do. As long as one update remains, the
        // reason goes into the answer instead.
        if (unknown && known.length === 0) throw new Error(unknown.reason);
        // The update runs as a callback of withNewFrames, which gets the ids of the same cards.
        // Text is taken out of each update and comes back through writtenByAgent; where none was
        // given, the key stays absent, so that the service does not take it for a new text.
        const updated = withNewFrames(
          context,
          known.map(({ nodeId }) => nodeId),
          () =>
            services.vevaviNodeContentMutations.update({
              sessionOrVevaviId: sessionId,
              updates: known.map(({ text, ...update }) => ({
                ...update,
                ...(text !== undefined && writtenByAgent(context, update.nodeId, text)),
              })),
              revision: { origin: 'agent', agentRunId, ...(nodeWork && { sourceNodeIds: contextualSources(context) }) },
              orderedAtNodeId: scopedTarget(context),
            }),
        );
        // The reason under notUpdated tells the model about a partial update that would otherwise
        // look complete.
        return {
          ...updated,
          ...(unknown && { notUpdated: unknown.reason }),
          ...(deletedByUser.length > 0 && { deletedByUser }),
        };
      },
    }),
    fillTextTool(context),
    canvasChangeTool(context, {
      name: 'vevavi_delete_nodes',
      label: 'Delete Vevavi Nodes',
      description: 'Move Vevavi Nodes into a recoverable trashed state.',
      promptSnippet: 'Trash Vevavi Nodes',
      parameters: closedObject({ nodeIds }),
      change: (args) => services.vevaviNodeTrash.remove(sessionId, args.nodeIds),
    }),
    canvasChangeTool(context, {
      name: 'vevavi_restore_nodes',
      label: 'Restore Vevavi Nodes',
      description: 'Restore Vevavi Nodes from the trashed state.',
      promptSnippet: 'Restore Vevavi Nodes',
      parameters: closedObject({ nodeIds }),
      change: (args) => services.vevaviTrashRestore.restore(sessionId, args.nodeIds),
    }),
    canvasChangeTool(context, {
      name: 'vevavi_set_current_revision',
      label: 'Set Current Node Revision',
      description: 'Set an available Revision as the current content of a Node.',
      promptSnippet: 'Set the current Node Revision',
      parameters: closedObject({ nodeId, revisionId: Type.String({ minLength: 1 }) }),
      change: (args) => services.vevaviNodeCurrentRevisions.setCurrent({ sessionId, ...args }),
    }),
  ];
}

function inspectTool(context: PiRunContext): AgentTool {
  return defineTool({
    name: 'vevavi_inspect',
    label: 'Inspect Vevavi',
    description:
      'Read the current Vevavi semantic graph: Node meaning and dimensions, group membership, current generation prompts, Revision provenance, and directed dependency edges. All data comes from the local Runtime. Use this first for Vevavi organization; image inspection is unnecessary.',
    promptSnippet: 'Read the local Vevavi semantic graph',
    parameters: closedObject({
      cursor: Type.Optional(Type.Integer({ minimum: 0 })),
      limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 })),
      includeItems: Type.Optional(
        Type.Boolean({
          description: 'Set true when Asset identity is needed; otherwise nodes omit items and assetRef.versionId.',
        }),
      ),
      query: Type.Optional(textOf(0, 120)),
      nodeIds: Type.Optional(listOf(nodeId, 0, 100)),
    }),
    async execute(toolCallId, input, signal) {
      const call = { toolCallId, modelToolName: 'vevavi_inspect', input, signal };
      // Unlike the changes in this module, reading goes through the capability runtime. The
      // details are then taken as an inspection by a cast, with no check at run time.
      const { details } = await executePiHostCapability(context, call);
      const inspection = details as VevaviInspection;
      // Only what this answer contains is noted, so a page, a query or a list of ids makes just
      // the returned cards known. For nodes, the description and prompt are noted with the id;
      // groups are passed on whole.
      context.knownCards.noteShown([
        ...inspection.nodes.map(({ id, description, prompt }) => ({ id, description, prompt })),
        ...inspection.groups,
      ]);
      const inSight = context.services.vevaviNodePlacement.seenPart(context.vevaviId);
      // The model reads the shortened, readable form, while details keeps the complete inspection.
      // It must stand after the spread, or the details of jsonResult would take its place.
      return { ...jsonResult(readableInspection(inspection, inSight)), details };
    },
  });
}

function renameTool(context: PiRunContext): AgentTool {
  const { services, vevaviId, runId } = context;
  return defineTool({
    name: 'vevavi_rename',
    label: 'Rename Vevavi',
    description: 'Rename the current Vevavi.',
    promptSnippet: 'Rename the current Vevavi',
    executionMode: 'sequential',
    parameters: closedObject({ title: textOf(1, 80) }),
    execute(toolCallId, args) {
      // Runs of white space become one space: '  My   board ' turns into 'My board'. The record of
      // the call, the rename and the answer all use this form.
      const title = args.title.trim().replace(/\s+/g, ' ');
      // The folder of the canvas is renamed too, and its journal must be committed before that.
      return checkpointedVevaviMutation(context, { toolCallId, toolName: 'vevavi_rename', input: { title } }, () => {
        services.workspaceCatalogLifecycle.renameVevavi(vevaviId, title, runId);
        return { vevaviId, title };
      });
    },
  });
}

function fillTextTool(context: PiRunContext): AgentTool {
  const { services, sessionId, runId: agentRunId } = context;
  return defineTool({
    name: 'vevavi_fill_node_text',
    label: 'Fill Vevavi Node Text',
    description: 'Deliver the first text Revision to a Draft Node or revise an existing text Node.',
    promptSnippet: 'Deliver text into the target Vevavi Node',
    executionMode: 'sequential',
    parameters: closedObject({
      targetNodeId: Type.Optional(nodeId),
      title: Type.Optional(textOf(1, 160)),
      text: textOf(1, 12_000),
    }),
    execute(toolCallId, { title, text, ...args }) {
      // Without an id in the arguments, the target can still come from the scope of the run.
      // Everything below uses this resolved id, not the given one.
      const targetNodeId = scopedTarget(context, args.targetNodeId);
      // Stops before a step is begun, so that no call is recorded for a text without a target.
      if (!targetNodeId) throw new Error('Provide the target Node to fill');
      // The inputs of the run belong to its own card. Another one has none of them.
      const sourceNodeIds = targetNodeId === scopedTarget(context) ? contextualSources(context) : [];
      // One object serves as the recorded input and as the arguments of fillText, which keeps the
      // two from drifting apart. A missing title is left out instead of being set to undefined.
      const input = { targetNodeId, ...(title !== undefined && { title }), text, sourceNodeIds };
      return vevaviMutation(context, { toolCallId, toolName: 'vevavi_fill_node_text', input }, () => {
        // Stands inside the effect and before the write: if the card is not known, the error
        // leaves its text as it was.
        context.knownCards.requireKnown([targetNodeId]);
        // The target of the text and orderedAtNodeId can differ. The latter is the card of the
        // run, even when the text goes to another one.
        const filled = services.vevaviAgentContext.fillText(sessionId, {
          ...input,
          agentRunId,
          orderedAtNodeId: scopedTarget(context),
        });
        // The frame is read after the text is in place, so that the answer describes the filled
        // card.
        return { ...filled, ...cardFrame(context, targetNodeId) };
      });
    },
  });
}
