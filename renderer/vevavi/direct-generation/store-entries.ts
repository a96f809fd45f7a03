import type { RuntimeCommandOf } from '../../../shared/contracts/runtime-commands.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { nodeDraft } from '../rules/node-content.js';
import { barKey } from './use-bar-prompt.js';
import { cardEntry } from './use-card-entry.js';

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

/** The key under which the bar of a text card keeps it. */
export const textKey = (nodeId: string) => `write ${nodeId}`;

/**
 * Gives drafts what was entered at their bars, so that everybody reads it at the card: the agent, a copy, another computer.
 * At a finished card it is a wish that the user has not sent yet, and stays in the page.
 */
export async function storeEntries(
  context: Pick<VevaviContext, 'conversation' | 'invoke'>,
  nodeId?: string,
): Promise<void> {
  const { conversation, invoke } = context;
  if (!conversation) return;
  const drafts = conversation.nodes.filter((node) => nodeDraft(node) && (!nodeId || node.id === nodeId));
  for (const node of drafts) {
    const entry = entryAt(node);
    if (!entry) continue;
    const command = { type: 'vevavi.node.update', sessionId: conversation.id, nodeId: node.id } as const;
    let isStored = true;
    // One after the other, so that each can be undone alone.
    for (const part of ['words', 'choices'] as const) {
      const intent = entry[part];
      if (!intent || !isStored) continue;
      const lastStep = lastStepId(context);
      isStored = Boolean(await invoke({ ...command, ...intent }));
      // What is first asked of a new card goes with that, and has no step.
      if (lastStepId(context) !== lastStep) composerDrafts.leaveToCanvas(entry.key, part);
    }
    if (isStored) entry.settle();
  }
}

/** Keeps the order in which a reference was changed and words were written, so that undo takes back what came last. */
export async function changeReferences(
  context: Pick<VevaviContext, 'conversation'>,
  nodeId: string,
  change: () => Promise<void>,
): Promise<void> {
  const lastStep = lastStepId(context);
  await change();
  if (lastStepId(context) !== lastStep) composerDrafts.addStepOfCanvas(barKey(nodeId));
}

const lastStepId = ({ conversation }: Pick<VevaviContext, 'conversation'>) =>
  conversation?.vevaviHistory?.entries.find(({ direction }) => direction === 'undo')?.id;

type Intent = Pick<RuntimeCommandOf<'vevavi.node.update'>, 'prompt' | 'generation'>;

interface Entry {
  key: string;
  words?: Intent;
  /** The model and its settings. */
  choices?: Intent;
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
  const { prompt: stored = '', requestedKind } = nodeDraft(node) ?? {};
  const key = barKey(node.id);
  const entry = cardEntry<GenerationSettings>(key);
  const [written, settings] = [composerDrafts.written(key), entry.read()];
  // Whoever has changed the card since did not know of these words. They stay in its bar.
  const prompt = written && (written.initialPrompt ?? '') === stored ? written.text.trim() : undefined;
  if (prompt === undefined && !settings) return undefined;
  const { model, parameters } = settings ?? {};
  const kind = requestedKind === 'video' ? 'video' : 'image';
  return {
    key,
    words: prompt === undefined ? undefined : { prompt },
    choices: settings && { generation: { kind, model: model?.id, parameters } },
    settle() {
      if (prompt !== undefined) composerDrafts.takeInitialPrompt(key, prompt);
      if (entry.read() === settings) entry.forget();
    },
  };
}
