import { type CSSProperties, type ReactNode, useEffect, useRef } from 'react';
import { claimFocus } from '../../app/ui/claim-focus.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { ArtifactViewer } from '../artifact/artifact-viewer.js';
import type { VevaviInitialPrompt } from '../context/agent-commands.js';
import type { ShownConversation } from '../context/shown-conversation.js';
import type { AppView, WindowParts } from '../context/window-parts.js';
import { VevaviShortcutsDialog } from '../dialogs/vevavi-shortcuts-dialog.js';
import { useVevaviStage } from '../workspace/use-vevavi-stage.js';
import { AgentColumn } from './agent-column.js';
import { SidebarColumn } from './sidebar-column.js';
import { useAgentPanelWidth } from './use-agent-panel-width.js';
import { VevaviStage } from './vevavi-stage.js';

/** A canvas between the list of canvases and the agent. */
export function WorkspaceView({
  parts,
  conversation,
  initialPrompt,
  notices,
  onAppViewChange,
}: {
  parts: WindowParts;
  conversation: ShownConversation;
  initialPrompt?: VevaviInitialPrompt;
  notices: ReactNode;
  onAppViewChange(view: AppView): void;
}): ReactNode {
  const width = useAgentPanelWidth();
  const stage = useVevaviStage(parts, conversation);
  const { view } = parts;
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => claimFocus(() => heading.current), []);
  return (
    <>
      <div
        className={`workspace ${width.agentPanelResizing ? 'is-resizing' : ''}`}
        style={{ '--agent-panel-width': `${width.agentPanelWidth}px` } as CSSProperties}
      >
        <SidebarColumn
          parts={parts}
          activeVevaviId={conversation.vevaviId}
          onBack={() => onAppViewChange('projects')}
        />
        <main className="workspace__middle">
          <h1 ref={heading} className="unseen" tabIndex={-1}>
            {parts.state.snapshot?.activeVevavi?.title}
          </h1>
          <VevaviStage {...stage} />
          {notices}
        </main>
        <AgentColumn
          parts={parts}
          conversation={conversation}
          initialPrompt={initialPrompt}
          width={width}
          onApprovalRespond={stage.context.respondApproval}
        />
      </div>
      {/* Above everything: the artifact viewer, then the dialogs of the canvas. */}
      <ArtifactViewer context={stage.context} />
      <PresenceLayer value={view.state.shortcutsOpen || undefined} modal>
        {(_, phase) => <VevaviShortcutsDialog phase={phase} onClose={() => view.update({ shortcutsOpen: false })} />}
      </PresenceLayer>
    </>
  );
}
