import { isNodeText } from '../../../shared/files/node-text-files.js';
import type { VevaviFragmentNode } from './vevavi-fragment.js';

/** Whether the card stands for a text file from outside and shows all that is in it. */
export function showsTextFile({ kind, data }: VevaviFragmentNode): boolean {
  const { items: [item, ...others] = [], draft, description } = data;
  const isAlone = item?.kind === 'file' && others.length === 0;
  return (
    kind === 'instruction' &&
    isAlone &&
    draft === undefined &&
    description !== undefined &&
    isNodeText(item.name, item.size ?? 0)
  );
}

/** The card as one that was written here: without its file, its text would stand in none from now on. */
export function asWrittenText(node: VevaviFragmentNode): VevaviFragmentNode {
  const { items, ...data } = node.data;
  return { ...node, data: { ...data, contentKind: 'text' } };
}
