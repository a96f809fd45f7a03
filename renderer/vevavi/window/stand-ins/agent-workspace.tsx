/*
 * Fills the panel's place in the layout with an empty `aside` that has the real class name, and
 * answers both questions about references with nothing.
 */
import type { ReactNode } from 'react';
import type { AgentWorkspaceProps } from '../../../agent/panel/agent-workspace.js';
import type { VevaviReference } from '../../../agent/references/vevavi-references.js';

/** Holds the place of `agent/panel/agent-workspace.tsx`. */
export function AgentWorkspace(_props: AgentWorkspaceProps): ReactNode {
  return <aside className="agent-panel" />;
}

// These two hold the place of `agent/references/vevavi-references.ts`.
type Vevavi = Pick<AgentWorkspaceProps['session'], 'nodes' | 'edges'>;

export function vevaviSelectionReferences(
  _vevavi: Vevavi,
  _selectedNodeIds: string[],
): { references: VevaviReference[] } | undefined {
  // A selection without references is `undefined`, not an object with an empty list.
  return undefined;
}

export function vevaviNodeReferences(_vevavi: Vevavi): VevaviReference[] {
  return [];
}
