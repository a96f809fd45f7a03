/*
 * Works out what a text bar starts with, from the node's draft, its own data and the recipe of its
 * current revision. The same prompt also serves to tell whether an earlier run still matches the
 * text.
 */
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { withoutGenerationSettings } from '../../agent/references/node-work.js';
import type { TextGenerationBarInput } from '../context/node-bar-inputs.js';
import { currentRevision, nodeDraft } from '../rules/node-content.js';
import { revisionRecipe } from '../rules/revision-recipe.js';

export function initialTextPrompt(node: VevaviNode, historicalPrompt = ''): string {
  const asked = nodeDraft(node)?.prompt;
  // An emptied draft counts too: `''` is not undefined and stays empty.
  if (asked !== undefined) return withoutGenerationSettings(asked);
  // Undo has taken back what was ordered here.
  if (node.data.prompt === '') return '';
  const recipe = revisionRecipe(currentRevision(node));
  // Skips empty strings, so the recipe steps in when the node has no prompt.
  const written = [node.data.prompt, recipe.prompt].find(Boolean) ?? '';
  return withoutGenerationSettings(written) || historicalPrompt.trim();
}

/** Whether the text still asks for what was ordered then. A run is titled with the beginning of that. */
export function asksForSame(node: VevaviNode, { title }: Pick<AgentRun, 'title'>): boolean {
  // `ordered` is also the fallback, so a node without any prompt of its own counts as asking for
  // the same.
  const ordered = withoutGenerationSettings(title);
  return initialTextPrompt(node, ordered).startsWith(ordered);
}

export function initialTextModel({
  node,
  models,
  defaultModel,
}: Pick<TextGenerationBarInput, 'node' | 'models' | 'defaultModel'>): string {
  const { generation } = revisionRecipe(currentRevision(node));
  const wanted = [nodeDraft(node)?.generation, generation].find(({ kind } = {}) => kind === 'text')?.model;
  const known = (id: string | undefined) => models.find((model) => model.id === id)?.id;
  // A model that is no longer in the list gives way to the default, then to the first one, then to
  // `''`.
  return known(wanted) ?? known(defaultModel) ?? models[0]?.id ?? '';
}
