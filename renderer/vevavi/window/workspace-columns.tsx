import type { CSSProperties, DragEvent, ReactNode } from 'react';
import { AgentPanelResizeHandle } from './agent-panel-resize-handle.js';
import { useAgentPanelWidth } from './use-agent-panel-width.js';

/** Where the columns stand. Their content comes from outside, so that it is not drawn while the user drags the border. */
export function WorkspaceColumns({
  sidebar,
  agent,
  onAgentDragOver,
  onAgentDrop,
  children,
}: {
  sidebar: ReactNode;
  agent: ReactNode;
  onAgentDragOver(event: DragEvent): void;
  onAgentDrop(event: DragEvent): void;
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
      {/* biome-ignore lint/a11y/noStaticElementInteractions: things may be dropped wherever the conversation shows. */}
      <div className="agent-column" onDragOver={onAgentDragOver} onDrop={onAgentDrop}>
        <AgentPanelResizeHandle width={width} />
        {agent}
      </div>
    </div>
  );
}
