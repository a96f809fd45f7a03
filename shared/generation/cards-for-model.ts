import type { NodeRevision, VevaviNode } from '../contracts/vevavi.js';
import { isRecord } from '../values/is-record.js';

/** Tools that make pictures from others, which nobody describes. */
const toolProviders: ReadonlySet<unknown> = new Set([
  'builtin.image.transform.sharp',
  'ambrel.cli.removebg',
  'ambrel.cli.expandimage',
]);

export const isMadeByTool = (revision: NodeRevision | undefined): boolean =>
  isRecord(revision?.recipe) && toolProviders.has(revision.recipe.provider);

type Card = Pick<VevaviNode, 'file'>;

/**
 * Leaves out the pictures from which a tool has made this card's own: who changes a crop does not mean the whole photo.
 */
export function withoutOrigins<Reference extends Card>(card: Card, references: readonly Reference[]): Reference[] {
  const origins = new Set(toolRevisions(card).flatMap(({ sourceRevisionIds }) => sourceRevisionIds));
  return references.filter(({ file }) => !file?.revisions.some(({ id }) => origins.has(id)));
}

/** The cards whose files a model gets, in their order: the references, or else the card itself. */
export function cardsForModel<Node extends Card>(card: Node, references: readonly Node[]): Node[] {
  const others = withoutOrigins(card, references);
  return toolRevisions(card).length || !others.length ? [card, ...others] : others;
}

const toolRevisions = ({ file }: Card): NodeRevision[] => file?.revisions.filter(isMadeByTool) ?? [];
