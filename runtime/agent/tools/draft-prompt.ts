import { promptFromAgent } from '../../../shared/generation/prompt-references.js';
import type { VevaviNodeUpdate } from '../../modules/vevavi/domain/vevavi-document.js';
import type { PiRunContext } from './pi-run-context.js';

/**
 * The prompt of a draft as it is stored: cards that the agent names by their marks in the message, or else by their place
 * among the sources, are named by their ids, so that it means the same ones for everybody and for good.
 */
export function draftPrompt(
  { referenceAssets, nodeWork }: Pick<PiRunContext, 'referenceAssets' | 'nodeWork'>,
  prompt: string,
  sourceNodeIds?: readonly string[],
): string {
  const inputs = referenceAssets ?? nodeWork?.references ?? [];
  return promptFromAgent(prompt, (mark) => {
    const marked = inputs.find(({ token }) => token === mark)?.nodeId;
    if (!marked) return sourceNodeIds?.[Number(mark.slice(2, -1)) - 1];
    if (!sourceNodeIds || sourceNodeIds.includes(marked)) return marked;
    throw new Error(`The prompt names ${mark}, which the draft would not get. Add ${marked} to sourceNodeIds`);
  });
}

/** What an agent writes on a card: its text, or the prompt of a picture or film that is still to be made. */
export function writtenByAgent(
  context: PiRunContext,
  nodeId: string,
  text: string,
): Pick<VevaviNodeUpdate, 'description' | 'prompt'> {
  const { services, vevaviId } = context;
  const kind = services.vevaviDocuments.findActiveDocumentNode(vevaviId, nodeId)?.data.draft?.requestedKind;
  if (kind !== 'image' && kind !== 'video') return { description: text };
  const relations = services.vevaviDocuments.listNodeRelations(vevaviId, nodeId);
  const sourceNodeIds = relations.flatMap(({ source, target }) => (target === nodeId ? source : []));
  return { prompt: draftPrompt(context, text, sourceNodeIds) };
}
