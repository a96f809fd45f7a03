import type { CSSProperties, ReactNode } from 'react';
import { AgentPanelResizeHandle } from './agent-panel-resize-handle.js';
import { useAgentPanelWidth } from './use-agent-panel-width.js';

/** Where the columns stand. Their content comes from outside, so that it is not drawn while the user drags the border. */
export function WorkspaceColumns({
  sidebar,
  agent,
  children,
}: {
  sidebar: ReactNode;
  agent: ReactNode;
  children: ReactNode;
}): ReactNode {
  const width = useAgentPanelWidth();
  return (
    <div
      className={`workspace ${width.agentPanelResizing ? 'is-resizing' : ''}`}
      style={{ '--agent-panel-width': `${width.agentPanelWidth}px` } as CSSProperties}
    >
      {sidebar}
      <main className="workspace__middle">{children}</main>
      <div className="agent-column">
        <AgentPanelResizeHandle width={width} />
        {agent}
      </div>
    </div>
  );
}
