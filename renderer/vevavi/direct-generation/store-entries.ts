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
  { conversation, invoke }: Pick<VevaviContext, 'conversation' | 'invoke'>,
  nodeId?: string,
): Promise<void> {
  if (!conversation) return;
  const drafts = conversation.nodes.filter((node) => nodeDraft(node) && (!nodeId || node.id === nodeId));
  for (const node of drafts) {
    const entry = entryAt(node);
    const command = { type: 'vevavi.node.update', sessionId: conversation.id, nodeId: node.id } as const;
    if (entry && (await invoke({ ...command, ...entry.intent }))) entry.settle();
  }
}

interface Entry {
  intent: Pick<RuntimeCommandOf<'vevavi.node.update'>, 'prompt' | 'generation'>;
  /** Lets the page forget it, but not what was entered since. */
  settle(): void;
}

function entryAt(node: VevaviNode): Entry | undefined {
  return nodeDraft(node)?.requestedKind === 'text' ? textEntry(node) : mediaEntry(node);
}

function textEntry({ id }: VevaviNode): Entry | undefined {
  const entry = cardEntry<TextRequest>(textKey(id));
  const entered = entry.read();
  if (!entered) return undefined;
  const { prompt, modelId } = entered;
  return {
    intent: { prompt, ...(modelId && { generation: { kind: 'text', model: modelId } }) },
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
    intent: { prompt, ...(settings && { generation: { kind, model: model?.id, parameters } }) },
    settle() {
      if (prompt !== undefined) composerDrafts.takeInitialPrompt(key, prompt);
      if (entry.read() === settings) entry.forget();
    },
  };
}
