/*
 * Works out new card data from changes to titles, prompts, settings and text, and answers with
 * changes instead of writing them into the state. updateNodeMetadata and setNodeResizeMode answer
 * with a patch beside the full data, both made by dataChange. updateDraftIntent and
 * materializeText answer with a content change that also carries the kind and place of the card.
 * Except in materializeText, a request that alters nothing yields no change, which for objects
 * rests on sameJsonValue.
 */
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import type {
  VevaviNodeData,
  VevaviNodeDraft,
  VevaviNodeGenerationSpec,
  VevaviNodeKind,
} from '../../../../shared/contracts/vevavi.js';
import { draftSettings } from '../../../../shared/generation/draft-settings.js';
import { replaceReferenceTokens } from '../../../../shared/generation/prompt-references.js';
import { isRecord } from '../../../../shared/values/is-record.js';
import {
  activeNode,
  heldNode,
  requireNode,
  requireNodes,
  type VevaviDocumentNode,
  type VevaviDocumentState,
} from './vevavi-document-state.js';
import { singleLine, titleForNodeText } from './vevavi-node-text.js';

export interface VevaviNodeUpdate {
  nodeId: string;
  title?: string;
  description?: string;
  badge?: string;
  /** What a draft is to become, or what the user has ordered at a card that shows something already. */
  prompt?: string;
  generation?: VevaviNodeGenerationSpec;
}

export interface VevaviNodeDataChange {
  nodeId: string;
  /** All of the new data. */
  data: VevaviNodeData;
  /** Only the members that change. */
  patch: Partial<VevaviNodeData>;
}

export interface VevaviNodeContentChange {
  nodeId: string;
  kind: VevaviNodeKind;
  x: number;
  y: number;
  data: VevaviNodeData;
}

export type VevaviDraftContent = Pick<VevaviNodeDraft, 'requestedKind' | 'generation'> & { prompt: string };

export interface VevaviTextContent {
  text: string;
  title?: string;
  prompt?: string;
  /** Whether the card is to be no wider than its words, as for the first text that the user writes on it. */
  fitsWords?: boolean;
}

/** The last update given for a node counts. */
export function updateNodeMetadata(
  state: VevaviDocumentState,
  updates: readonly VevaviNodeUpdate[],
  origin: 'user' | 'agent',
): { changes: readonly VevaviNodeDataChange[] } {
  // Updates for the same node are not merged: a title in the first and a badge in the second leave
  // only the badge.
  const requested = new Map(updates.map((update) => [update.nodeId, update]));
  const nodes = requireNodes([...requested.keys()], (nodeId) => heldNode(state, nodeId));
  return {
    changes: nodes.flatMap((node) => dataChange(node, metadataMembers(node, requested.get(node.id)!, origin))),
  };
}

function metadataMembers(
  node: VevaviDocumentNode,
  { title, description, badge, prompt, generation }: VevaviNodeUpdate,
  origin: 'user' | 'agent',
): Partial<VevaviNodeData> {
  const { data } = node;
  const members: Partial<VevaviNodeData> = {};
  // At a finished content card the user's prompt and settings are kept as the next intent. In all
  // other cases they must belong to a draft, so an agent that sends a prompt for a card without
  // one gets the error of withIntent.
  const isMade = origin === 'user' && !data.draft && isContentNode(node);
  if (isMade) Object.assign(members, nextIntent(data, { prompt, generation }));
  const draft = isMade ? undefined : withIntent(data, { prompt, generation });
  if (draft) {
    members.draft = draft;
    // A title that was taken from the prompt follows it, too.
    const [before, now] = [data.draft, draft].map((asked) => replaceReferenceTokens(asked?.prompt ?? '', () => ' '));
    // A prompt of nothing but references is blank once its tokens are spaces, and then the title
    // stays. A draft without a title does not get one here either.
    if (data.title && now?.trim()) members.title = titleForNodeText(now, { ...data, description: before });
  }
  // Comes after the title derived from the prompt, so a title given in the same update wins.
  if (title !== undefined) members.title = singleLine(title);
  // Counts even if the given title equals the present one: dataChange then drops the title but
  // keeps this member.
  if (title !== undefined && data.isUnnamed) members.isUnnamed = false;
  if (description !== undefined) members.description = description.trim();
  if (badge !== undefined) members.badge = singleLine(badge);
  // Agents often write a text and leave its title to us.
  if (origin === 'agent' && members.description !== undefined && !members.title) {
    // A title that came with the description is kept unless it is blank. With `??` a title just
    // cleared is passed on as empty, and the old one does not come back.
    members.title = titleForNodeText(members.description, { ...data, title: members.title ?? data.title });
  }
  return members;
}

/** What comes next at a card that shows something already. */
function nextIntent(
  { nextGeneration }: VevaviNodeData,
  { prompt, generation }: Pick<VevaviNodeUpdate, 'prompt' | 'generation'>,
): Pick<VevaviNodeData, 'prompt' | 'nextGeneration'> {
  // Equal settings are left out below because dataChange compares by identity and would take a new
  // object with the same values for a change.
  const next = generation && draftSettings(generation, nextGeneration);
  return {
    ...(prompt !== undefined && { prompt: prompt.trim() }),
    ...(next && !sameJsonValue(next, nextGeneration) && { nextGeneration: next }),
  };
}

/** The draft with another prompt or other settings, if that changes it. */
function withIntent(
  { draft }: VevaviNodeData,
  { prompt, generation }: Pick<VevaviNodeUpdate, 'prompt' | 'generation'>,
): VevaviNodeDraft | undefined {
  // Has to come before the draft check, or an update of the title alone would fail on each card
  // without a draft.
  if (prompt === undefined && !generation) return undefined;
  if (!isRecord(draft)) throw new Error('Only a card that is still to be made has a prompt and settings of its own');
  const changed: VevaviNodeDraft = {
    ...draft,
    ...(prompt !== undefined && { prompt: prompt.trim() }),
    ...(generation && { generation: draftSettings(generation, draft.generation) }),
  };
  // Undefined also keeps the title from being derived again when the prompt is the same as before.
  return sameJsonValue(changed, draft) ? undefined : changed;
}

/**
 * Keeps the members that differ by `!==`, so callers must leave out objects that are equal in
 * value. If the title is already 'A' and the badge is new, the patch holds the badge alone. The
 * empty list lets flatMap skip a node without changes.
 */
function dataChange({ id, data }: VevaviDocumentNode, members: Partial<VevaviNodeData>): VevaviNodeDataChange[] {
  const changed = Object.entries(members).filter(([name, value]) => value !== data[name as keyof VevaviNodeData]);
  if (changed.length === 0) return [];
  const patch: Partial<VevaviNodeData> = Object.fromEntries(changed);
  return [{ nodeId: id, data: { ...data, ...patch }, patch }];
}

/** Only a card that shows a single medium can be drawn out of its shape. */
export function setNodeResizeMode(
  state: VevaviDocumentState,
  nodeId: string,
  mode: 'preserve' | 'free',
): { changes: readonly VevaviNodeDataChange[] } {
  const node = requireNode(state, nodeId);
  if (node.kind !== 'source' && node.kind !== 'collection' && node.kind !== 'artifact') {
    throw new Error('Only media Nodes support changing the resize mode');
  }
  const { items, resizeMode = 'preserve' } = node.data;
  if (!Array.isArray(items) || items.length !== 1) {
    throw new Error('Only single-media Nodes support changing the resize mode');
  }
  // A card without a resizeMode counts as 'preserve', so asking for 'preserve' there changes
  // nothing.
  return { changes: resizeMode === mode ? [] : dataChange(node, { resizeMode: mode }) };
}

export function updateDraftIntent(
  state: VevaviDocumentState,
  nodeId: string,
  { prompt, requestedKind, generation }: VevaviDraftContent,
): { change?: VevaviNodeContentChange } {
  const node = requireTarget(state, nodeId);
  const { draft } = node.data;
  if (!isRecord(draft)) throw new Error('Target Node is not a Draft Node');
  // Settings replace the earlier ones as a whole, unlike in withIntent: a model chosen before is
  // gone if the new settings name none. Without new settings or a new kind the old ones stay,
  // while the prompt is always written.
  const data: VevaviNodeData = {
    ...node.data,
    draft: {
      ...draft,
      ...(requestedKind && { requestedKind }),
      ...(generation && { generation: draftGeneration(generation) }),
      prompt: prompt.trim(),
    },
  };
  return sameJsonValue(data, node.data) ? {} : { change: contentChange(node, node.kind, data) };
}

/** Whatever else a caller sends along is not kept. */
function draftGeneration(given: VevaviNodeGenerationSpec): VevaviNodeGenerationSpec {
  const { kind, model, aspectRatio, resolution, durationSeconds, parameters } = given;
  return {
    kind,
    ...(model !== undefined && { model }),
    ...(aspectRatio !== undefined && { aspectRatio }),
    ...(resolution !== undefined && { resolution }),
    ...(durationSeconds !== undefined && { durationSeconds }),
    ...(parameters !== undefined && { parameters }),
  };
}

/** Makes a text card of any node. */
export function materializeText(
  state: VevaviDocumentState,
  nodeId: string,
  content: VevaviTextContent,
): { change: VevaviNodeContentChange } {
  const node = requireTarget(state, nodeId);
  const text = content.text.trim();
  if (!text) throw new Error('Text output must not be empty');
  // The members named here are left behind, and with the draft goes its prompt. Whatever is not
  // named stays, such as a prompt of the card itself if the content brings none.
  const { draft, items, badge, previewUrl, localPath, agentRunId, agentToolCallId, ...kept } = node.data;
  // `kept` is spread first so that the new members win. A blank title falls through `||` to one
  // made from the text.
  const data: VevaviNodeData = {
    ...kept,
    eyebrow: 'NODE FILE',
    title: singleLine(content.title ?? '') || titleForNodeText(text, node.data),
    description: text,
    contentKind: 'text',
    ...(content.prompt !== undefined && { prompt: content.prompt }),
    ...(content.fitsWords && { fitsWords: true }),
  };
  // The kind becomes 'instruction' whatever it was, and the change is answered even if the card
  // had this text already.
  return { change: contentChange(node, 'instruction', data) };
}

function requireTarget(state: VevaviDocumentState, nodeId: string): VevaviDocumentNode {
  const node = activeNode(state, nodeId);
  if (!node) throw new Error('Target Node does not exist');
  return node;
}

function contentChange(
  { id, x, y }: VevaviDocumentNode,
  kind: VevaviNodeKind,
  data: VevaviNodeData,
): VevaviNodeContentChange {
  return { nodeId: id, kind, x, y, data };
}

/** The order of members does not count, and one without a value is as good as none. */
function sameJsonValue(left: unknown, right: unknown): boolean {
  if (Object.is(left, right)) return true;
  if (Array.isArray(left) && Array.isArray(right)) {
    return left.length === right.length && left.every((element, at) => sameJsonValue(element, right[at]));
  }
  if (!isRecord(left) || !isRecord(right)) return false;
  // Takes the names of both sides, so a member that only the right one has is seen. One that is
  // missing reads as undefined: { a: 1, b: undefined } equals { a: 1 }.
  const names = new Set([...Object.keys(left), ...Object.keys(right)]);
  return [...names].every((name) => sameJsonValue(left[name], right[name]));
}
