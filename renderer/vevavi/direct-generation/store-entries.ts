import type { RuntimeCommandOf } from '../../../shared/contracts/runtime-commands.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { directVideoModels } from '../../../shared/generation/direct-video-models.js';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { tellPageSteps } from '../../app/replica/page-steps.js';
import type { DirectGenerationRequest } from '../context/node-bar-inputs.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { nodeDraft } from '../rules/node-content.js';
import { barKey, promptKeys, textKey } from './prompt-steps.js';
import { cardEntry } from './use-card-entry.js';
import { isWritingAt } from './use-is-writing.js';

/** What the user has set for a picture or film. */
export interface GenerationSettings {
  /** Counts as long as the card itself asks for the same model as then. */
  model?: { id: string; insteadOf: string };
  parameters?: Record<string, string>;
}

/** What the user has entered for a text. */
export interface TextRequest {
  prompt: string;
  modelId: string;
}

/**
 * Gives drafts what was entered at their bars, so that everybody reads it at the card: the agent, a copy, another computer.
 * At a finished card it is a wish that the user has not sent yet, and stays in the page, with its steps for undo.
 */
export async function storeEntries(
  context: Pick<VevaviContext, 'conversation' | 'invoke'>,
  nodeId?: string,
): Promise<void> {
  const { conversation, invoke } = context;
  if (!conversation) return;
  const cards = conversation.nodes.filter(({ id }) => !nodeId || id === nodeId);
  for (const { id } of cards) for (const key of promptKeys(id)) composerDrafts.leave(key);
  tellPageSteps();
  for (const node of cards.filter(nodeDraft)) {
    const entry = entryAt(node);
    if (!entry) {
      // What was stored while its user was still writing there is the card's alone now.
      if (!isWritingAt(node.id)) leaveStored(node.id);
      continue;
    }
    const card = { sessionId: conversation.id, nodeId: node.id };
    const command = { type: 'vevavi.node.update', ...card } as const;
    // Undo then leads back to the words of the text, and leaves the new card there.
    if (entry.isOverText) await invoke({ type: 'vevavi.node.leave', ...card });
    let isStored = true;
    // One after the other, so that each can be undone alone.
    for (const part of ['words', 'choices'] as const) {
      const intent = entry[part];
      if (!intent || !isStored) continue;
      const lastStep = lastStepId(context);
      isStored = Boolean(await invoke({ ...command, ...intent }));
      // What is first asked of a new card goes with that, and has no step but for who is still writing there.
      const isStep = lastStepId(context) !== lastStep;
      if (isStored && (isStep || !isWritingAt(node.id))) composerDrafts.leaveToCanvas(entry.key, part);
    }
    if (isStored) entry.settle();
  }
}

/**
 * Gives a finished card what is ordered there now, one step after the other. So undo first takes back what comes of it, and
 * then the settings and words from which that was made.
 */
export async function storeOrder(
  { conversation, invoke }: Pick<VevaviContext, 'conversation' | 'invoke'>,
  nodeId: string,
  { prompt, modelId, parameters }: Pick<DirectGenerationRequest, 'prompt' | 'modelId' | 'parameters'>,
): Promise<void> {
  const node = conversation?.nodes.find(({ id }) => id === nodeId);
  if (!node || nodeDraft(node)) return;
  const key = barKey(nodeId);
  const entry = cardEntry<GenerationSettings>(key);
  const [isWritten, settings] = [composerDrafts.written(key) !== undefined, entry.read()];
  const kind = directVideoModels.some(({ id }) => id === modelId) ? 'video' : 'image';
  const intentOf = (step: { text: string } | { chosen: unknown }): Intent => {
    if ('text' in step) return { prompt: step.text };
    const chosen = step.chosen as GenerationSettings;
    return { generation: { kind, model: chosen.model?.id, parameters: chosen.parameters } };
  };
  const made = composerDrafts.made(key).map(intentOf);
  // An earlier window may have left them without their steps.
  if (isWritten && !made.some((intent) => intent.prompt !== undefined)) made.push({ prompt });
  if (settings && !made.some(({ generation }) => generation)) {
    made.push({ generation: { kind, model: modelId, parameters } });
  }
  for (const intent of made) {
    const command = { type: 'vevavi.node.update', sessionId: conversation!.id, nodeId } as const;
    if (!(await invoke({ ...command, ...intent }))) return;
  }
  composerDrafts.leaveToCanvas(key, 'words');
  composerDrafts.leaveToCanvas(key, 'choices');
  if (isWritten) composerDrafts.takeInitialPrompt(key, prompt);
  if (entry.read() === settings) entry.forget();
}

/** Gives a finished text what is ordered there now: undo takes the words back, also when nothing came of them. */
export async function storeTextOrder(
  { conversation, invoke }: Pick<VevaviContext, 'conversation' | 'invoke'>,
  nodeId: string,
  { prompt, before }: { prompt: string; before: string },
): Promise<void> {
  const node = conversation?.nodes.find(({ id }) => id === nodeId);
  if (!node || nodeDraft(node) || prompt === before) return;
  const command = { type: 'vevavi.node.update', sessionId: conversation!.id, nodeId } as const;
  if (!(await invoke({ ...command, prompt: before, isSteppedTo: true })) || !(await invoke({ ...command, prompt })))
    return;
  const key = textKey(nodeId);
  const entry = cardEntry<TextRequest>(key);
  composerDrafts.leaveToCanvas(key, 'words');
  if (entry.read()?.prompt?.trim() === prompt) entry.put({ prompt: undefined });
}

function leaveStored(nodeId: string): void {
  for (const key of promptKeys(nodeId)) if (!composerDrafts.written(key)) composerDrafts.leaveFirstWords(key);
}

/** Gives a draft at once what undo or redo has led to in its bar, so that the card says the same. */
export async function storeSteppedTo(
  context: Pick<VevaviContext, 'conversation' | 'invoke'>,
  nodeId: string,
): Promise<void> {
  const { conversation, invoke } = context;
  const node = conversation?.nodes.find(({ id }) => id === nodeId);
  const entry = node && nodeDraft(node) && entryAt(node);
  if (!conversation || !entry) return;
  // Only a step of the canvas leads back to a prompt that follows its text.
  if (entry.isOverText) return storeEntries(context, nodeId);
  const { words, choices } = entry;
  const command = { type: 'vevavi.node.update', sessionId: conversation.id, nodeId, isSteppedTo: true } as const;
  if (await invoke({ ...command, ...words, ...choices })) entry.settle();
}

/** Changes a reference after the words before it have got their own step, so that undo takes back what came last. */
export async function changeReferences(
  context: Pick<VevaviContext, 'conversation' | 'invoke'>,
  nodeId: string,
  change: () => Promise<void>,
): Promise<void> {
  await storeEntries(context, nodeId);
  await change();
}

const lastStepId = ({ conversation }: Pick<VevaviContext, 'conversation'>) =>
  conversation?.vevaviHistory?.entries.find(({ direction }) => direction === 'undo')?.id;

type Intent = Pick<RuntimeCommandOf<'vevavi.node.update'>, 'prompt' | 'generation'>;

interface Entry {
  key: string;
  words?: Intent;
  /** The model and its settings. */
  choices?: Intent;
  /** The words take the place of those that the prompt had from a text, and not from its card. */
  isOverText?: boolean;
  /** Lets the page forget it, but not what was entered since. */
  settle(): void;
}

function entryAt(node: VevaviNode): Entry | undefined {
  return nodeDraft(node)?.requestedKind === 'text' ? textEntry(node) : mediaEntry(node);
}

function textEntry(node: VevaviNode): Entry | undefined {
  const key = textKey(node.id);
  const entry = cardEntry<TextRequest>(key);
  const entered = entry.read();
  if (!entered) return undefined;
  const { prompt, modelId } = entered;
  const isNew = prompt !== undefined && prompt !== nodeDraft(node)?.prompt;
  return {
    key,
    words: isNew ? { prompt } : undefined,
    choices: modelId ? { generation: { kind: 'text', model: modelId } } : undefined,
    settle: () => entry.read() === entered && entry.forget(),
  };
}

function mediaEntry(node: VevaviNode): Entry | undefined {
  const { prompt: stored, requestedKind } = nodeDraft(node) ?? {};
  const key = barKey(node.id);
  const entry = cardEntry<GenerationSettings>(key);
  const [written, settings] = [composerDrafts.written(key), entry.read()];
  const { initialPrompt: begunWith = '' } = written ?? {};
  // Whoever has changed the card since did not know of these words. They stay in its bar.
  const prompt = written && (stored === undefined || begunWith === stored) ? written.text.trim() : undefined;
  if (prompt === undefined && !settings) return undefined;
  const { model, parameters } = settings ?? {};
  const kind = requestedKind === 'video' ? 'video' : 'image';
  return {
    key,
    words: prompt === undefined ? undefined : { prompt },
    choices: settings && { generation: { kind, model: model?.id, parameters } },
    isOverText: prompt !== undefined && stored === undefined && begunWith !== '',
    settle() {
      if (prompt !== undefined) composerDrafts.takeInitialPrompt(key, prompt);
      if (entry.read() === settings) entry.forget();
    },
  };
}
