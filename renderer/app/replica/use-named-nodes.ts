import { useState } from 'react';
import type { ActiveVevavi, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { useActiveVevavi } from './use-workspace.js';

/** The cards of the open canvas for whoever names them. One that only lies elsewhere leaves the list as it is. */
export function useNamedNodes(): VevaviNode[] {
  const [keepNamedAlike] = useState(namedAlikeKeeper);
  return useActiveVevavi(keepNamedAlike);
}

/** Answers the list before as long as its names hold. That is as good at any time, so it may be asked while React draws. */
function namedAlikeKeeper(): (vevavi: ActiveVevavi) => VevaviNode[] {
  let kept: VevaviNode[] = [];
  let asked = kept;
  return ({ nodes }) => {
    if (nodes === asked) return kept;
    asked = nodes;
    const isSame = nodes.length === kept.length && nodes.every((node, index) => areNamedAlike(node, kept[index]));
    if (!isSame) kept = nodes;
    return kept;
  };
}

function areNamedAlike(node: VevaviNode, other: VevaviNode | undefined): boolean {
  return node === other || (node.id === other?.id && node.kind === other.kind && node.data === other.data);
}
