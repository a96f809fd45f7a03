/*
 * Adds one card to the canvas per call: a text note if there is text, otherwise a draft for an
 * image or video. A call first merges the model's arguments with what the user confirmed, then
 * looks for a place, writes the card through `vevaviMutation`, and finally notes where it came to
 * stand for the calls that follow. Contradictory settings throw before anything is written. Both
 * kinds of card answer with their id and frame, so the model can go on arranging without reading
 * the canvas.
 */
import { type Static, Type } from '@sinclair/typebox';
import type { AgentTool, AgentToolResult } from '../../../packages/agent-loop/index.js';
import { cutText } from '../../../platform/file-names.js';
import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { vevaviGenerationAspectRatios } from '../../../shared/contracts/image-generation-brief.js';
import type { VevaviNodeGenerationSpec } from '../../../shared/contracts/vevavi.js';
import { VEVAVI_TEXT_RESIZE_BOUNDS } from '../../../shared/contracts/vevavi-card-sizes.js';
import { draftSettings } from '../../../shared/generation/draft-settings.js';
import { estimateVevaviNodeSize } from '../../modules/vevavi/layout/vevavi-node-size.js';
import { cardFrame } from './card-frame.js';
import { resolutions } from './confirmed-generation-settings.js';
import { closedObject, defineTool, listOf, oneOf, textOf } from './define-tool.js';
import { draftPrompt } from './draft-prompt.js';
import { assertCurrentRunGenerationChoice, confirmedGenerationSettings } from './generation-execution-policy.js';
import type { PiRunContext } from './pi-run-context.js';
import { noteContent, PlacesInTurn } from './places-in-turn.js';
import { vevaviMutation } from './vevavi-tool-steps.js';

const toolName = 'vevavi_create_node';
const generatedKind = ['image', 'video'] as const;

/**
 * Only `parameters` takes free names. Its values are text, so a batch of four arrives as `4` and
 * is converted where it is counted.
 */
export const draftGeneration = closedObject({
  kind: oneOf(generatedKind),
  model: Type.Optional(textOf(1, 160)),
  aspectRatio: Type.Optional(oneOf(vevaviGenerationAspectRatios)),
  resolution: Type.Optional(oneOf(resolutions)),
  durationSeconds: Type.Optional(Type.Integer({ minimum: 1, maximum: 60 })),
  parameters: Type.Optional(
    Type.Record(Type.String(), textOf(1, 160), { description: 'Options by name, as the canvas tells them' }),
  ),
});

/**
 * No field is required by the schema. Which ones belong together is checked in `execute` and
 * `confirmedIntent`.
 */
const parameters = closedObject({
  title: Type.Optional(textOf(1, 160)),
  text: Type.Optional(
    textOf(1, 12_000, 'Content for an ordinary text note only. Never use this for an image/video generation step.'),
  ),
  requestedKind: Type.Optional(oneOf(generatedKind, 'Required for an image/video generation Draft.')),
  interactionStepId: Type.Optional(
    textOf(
      1,
      120,
      'The matching request_user_interaction step id. Required when creating a Draft from a reviewed generation plan so the confirmed model and parameters are persisted exactly.',
    ),
  ),
  prompt: Type.Optional(
    textOf(1, 12_000, 'The editable generation prompt persisted on an image/video Draft. Do not put it in text.'),
  ),
  generation: Type.Optional(draftGeneration),
  sourceNodeIds: Type.Optional(listOf(Type.String({ minLength: 1 }), 0, 100)),
  width: Type.Optional(
    Type.Integer({
      minimum: 220,
      maximum: VEVAVI_TEXT_RESIZE_BOUNDS.maxWidth,
      description: 'Width of a text note, which is then as high as its text.',
    }),
  ),
  row: Type.Optional(
    Type.Integer({
      minimum: 1,
      maximum: 100,
      description: 'The row in which it stands among Nodes without sources that are created in the same turn.',
    }),
  ),
});

/**
 * The model cannot choose a position: it is no parameter, and `execute` adds it.
 */
type NewNode = Static<typeof parameters> & { position?: Point };

export function createVevaviNodeTool(context: PiRunContext): AgentTool {
  // One instance serves all calls of this tool, so a later call can take account of the cards
  // noted before it.
  const places = new PlacesInTurn(context, toolName);
  return defineTool({
    name: toolName,
    label: 'Create Vevavi Node',
    description:
      'Create a Vevavi Node. For a planned generation step, create a typed Draft with requestedKind, prompt, generation settings, and upstream sourceNodeIds; creating the Draft itself is free and does not run generation.',
    promptSnippet: 'Create a Vevavi Node or a configured generation Draft',
    executionMode: 'sequential',
    parameters,
    execute(toolCallId, args, _signal, _onUpdate, turn) {
      // This also runs for notes, so a `generation` whose kind differs from `requestedKind`, or
      // that comes without one, is refused even beside `text`.
      const intent = confirmedIntent(context, args);
      if (intent.generation && intent.generation.kind !== args.requestedKind) {
        throw new Error('Generation kind must match requestedKind');
      }
      // Text of blanks only becomes empty and leads to a draft. Where there is text, the note wins
      // and `prompt` and `generation` go unused.
      const text = args.text?.trim();
      const position = places.find(toolCallId, args, turn?.calls);
      const result = text
        ? createNote(context, toolCallId, { ...args, position }, text)
        : createDraft(context, toolCallId, { ...args, position }, intent);
      // Reached only when the card was created: a call that throws leaves no place behind.
      places.note(args, result.details as Parameters<PlacesInTurn['note']>[1]);
      return result;
    },
  });
}

interface DraftIntent {
  sourceNodeIds: string[];
  generation?: VevaviNodeGenerationSpec;
}

/**
 * What the user has approved in a form holds over what the model says. One step may stand for many Drafts, each with
 * sources of its own: it gives their order, and none can come in that it does not have.
 */
function confirmedIntent(
  context: PiRunContext,
  { interactionStepId, requestedKind, generation, sourceNodeIds = [] }: NewNode,
): DraftIntent {
  if (interactionStepId === undefined) return { sourceNodeIds, ...(generation && { generation }) };
  if (!requestedKind) throw new Error('Interaction step settings require an image or video Draft');
  const settings = confirmedGenerationSettings(context, interactionStepId, requestedKind);
  if (!settings) throw new Error(`Interaction step settings are unavailable: ${interactionStepId}`);
  // If the form lists no references, the sources of the call stand in for them.
  const { sourceNodeIds: confirmedSources = sourceNodeIds, ...confirmed } = settings;
  // Filtering the confirmed list keeps the order of the form: with `a, b, c` confirmed, a call
  // with `c, a, x` gets `a, c`. If none of its sources were confirmed, or it names none, it gets
  // all three.
  const own = confirmedSources.filter((id) => sourceNodeIds.includes(id));
  // Later spreads win, so confirmed settings replace those of the model. `parameters` is replaced
  // as a whole, not merged: a `batch` that only the model gave is lost.
  return {
    sourceNodeIds: own.length ? own : confirmedSources,
    generation: { kind: requestedKind, ...generation, ...confirmed },
  };
}

function createDraft(
  context: PiRunContext,
  toolCallId: string,
  { requestedKind, interactionStepId, ...args }: NewNode,
  { generation, sourceNodeIds }: DraftIntent,
): AgentToolResult {
  const { services, sessionId } = context;
  // A draft with neither prompt, kind nor settings skips this check, as it says nothing yet about
  // a generation.
  if (args.prompt || requestedKind || generation) assertCurrentRunGenerationChoice(context, sourceNodeIds);
  const title = args.title?.trim();
  const prompt = args.prompt && draftPrompt(context, args.prompt.trim(), sourceNodeIds);
  const settings = generation && draftSettings(generation);
  // Holds the values after merging, not the raw arguments. The position is not among them.
  const input = { title, requestedKind, interactionStepId, prompt, generation: settings, sourceNodeIds };
  return vevaviMutation(context, { toolCallId, toolName, input }, () => {
    const nodeId = services.vevaviNodeCreations.addDraft({
      sessionOrVevaviId: sessionId,
      sourceNodeIds,
      position: args.position ?? (settings && placeOfFirst(context, settings, sourceNodeIds)),
      ...(requestedKind && { requestedKind }),
      ...(settings && { generation: settings }),
      initial: { ...(title && { title }), ...(prompt && { prompt }) },
    });
    // The sources are returned because they may differ from those the model passed.
    return {
      nodeId,
      status: 'created',
      nodeType: 'draft',
      lifecycle: 'draft',
      sourceNodeIds,
      ...cardFrame(context, nodeId),
    };
  });
}

/** The first of several results comes in the draft: where there is room for the others beside it. */
function placeOfFirst(
  { services, sessionId }: PiRunContext,
  { parameters, aspectRatio = '1:1' }: VevaviNodeGenerationSpec,
  sourceNodeIds: string[],
): Point | undefined {
  const count = Number(parameters?.batch ?? 1);
  // Written as a negation so that `NaN`, from a batch that is no number, also counts as a single
  // result.
  if (!(count > 1)) return undefined;
  const [width = 1, height = 1] = aspectRatio.split(':').map(Number);
  const items = [{ id: '', name: '', kind: 'image' as const, width, height }];
  const result = estimateVevaviNodeSize({ kind: 'artifact', data: { title: '', items } });
  const draft = estimateVevaviNodeSize({ kind: 'artifact', data: { title: '', draft: {} } });
  // The first place must hold the draft now and a result later, so it takes the larger of each
  // side: a draft of 300 × 200 and a result of 240 × 320 need 300 × 320.
  const first = { width: Math.max(result.width, draft.width), height: Math.max(result.height, draft.height) };
  // A batch of 4 gives the first size and three of a result. Only the first place is used here;
  // the others just make sure that the room is looked for as a whole.
  const sizes = [first, ...Array<Size>(count - 1).fill(result)];
  return services.vevaviNodePlacement.nextForResults(sessionId, sizes, { sourceNodeIds })[0];
}

function createNote(
  context: PiRunContext,
  toolCallId: string,
  { sourceNodeIds = [], ...args }: NewNode,
  text: string,
): AgentToolResult {
  const { services, sessionId, runId } = context;
  // `||` rather than `??`, since a title of blanks or a first line of only `#` ends up empty and
  // must fall through to the next choice.
  const title = args.title?.trim() || titleOf(text) || services.workspaceCopy('vevavi.textNodeTitle');
  const { width } = args;
  const input = { title, text, ...(width !== undefined && { width }), sourceNodeIds };
  return vevaviMutation(context, { toolCallId, toolName, input }, () => {
    const nodeId = services.vevaviNodeCreations.addNodeWithSources({
      sessionOrVevaviId: sessionId,
      kind: 'instruction',
      data: { eyebrow: 'NODE FILE', title, ...noteContent(text, width) },
      sourceNodeIds,
      position: args.position,
      agentRunId: runId,
    });
    return { nodeId, status: 'created', ...cardFrame(context, nodeId) };
  });
}

/** The first line, which may be a Markdown heading. */
function titleOf(text: string): string {
  // The caller has trimmed the text, so the first line is not blank. `## Plan` gives `Plan`. The
  // limit of 160 is that of the `title` parameter, and the last trim removes a space left at the
  // cut.
  const [line = ''] = text.split('\n');
  return cutText(line.replace(/^#+\s*/, ''), 160).trim();
}
