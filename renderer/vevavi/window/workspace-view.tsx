import { type CSSProperties, type ReactNode, useEffect, useRef } from 'react';
import { AgentWorkspace } from '../../agent/panel/agent-workspace.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { shownVevaviTitle } from '../../app/locale/sample-names.js';
import { useActiveVevavi, useWorkspace } from '../../app/replica/use-workspace.js';
import { claimFocus } from '../../app/ui/claim-focus.js';
import { ArtifactViewer } from '../artifact/artifact-viewer.js';
import type { VevaviInitialPrompt } from '../context/agent-commands.js';
import type { AppView } from '../context/window-parts.js';
import { VevaviDialogHost } from '../dialogs/vevavi-dialog-host.js';
import { useVevaviContext } from '../workspace/use-vevavi-context.js';
import { dragOverVevavi, dropOnConversation, pasteInConversation } from '../workspace/vevavi-drops.js';
import { AgentPanelResizeHandle } from './agent-panel-resize-handle.js';
import { SidebarColumn } from './sidebar-column.js';
import { useAgentPanelWidth } from './use-agent-panel-width.js';
import { VevaviStage } from './vevavi-stage.js';
import { WindowNotices } from './window-notices.js';

/** A canvas between the list of canvases and the agent. Each column draws itself when its own slice of the state changes. */
export function WorkspaceView({
  initialPrompt,
  onAppViewChange,
}: {
  initialPrompt?: VevaviInitialPrompt;
  onAppViewChange(view: AppView): void;
}): ReactNode {
  const context = useVevaviContext();
  return (
    <>
      <WorkspaceColumns
        sidebar={<SidebarColumn onAppViewChange={onAppViewChange} />}
        agent={
          // biome-ignore lint/a11y/noStaticElementInteractions: things may be dropped wherever the conversation shows.
          <div
            className="agent-column"
            onDragEnter={dragOverVevavi}
            onDragOver={dragOverVevavi}
            onDrop={(event) => void dropOnConversation(context, event)}
            onPaste={(event) => void pasteInConversation(context, event)}
          >
            <AgentWorkspace initialPrompt={initialPrompt} />
          </div>
        }
      >
        <VevaviHeading />
        <VevaviStage context={context} />
        <WindowNotices context={context} />
      </WorkspaceColumns>
      {/* Above everything: the artifact viewer, then the dialogs of the canvas. */}
      <ArtifactViewer context={context} />
      <VevaviDialogHost />
    </>
  );
}

/** Takes the focus when the canvas opens, and says where one is. */
function VevaviHeading(): ReactNode {
  const { t } = useLocale();
  const title = useActiveVevavi((vevavi) => vevavi.title);
  const projectName = useWorkspace(
    ({ snapshot }) => snapshot?.projects.find(({ id }) => id === snapshot.activeProjectId)?.name,
  );
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => claimFocus(() => heading.current), []);
  return (
    <h1 ref={heading} className="unseen" tabIndex={-1}>
      {shownVevaviTitle(title, projectName ?? '', t)}
    </h1>
  );
}

/** Where the columns stand. Their content comes from outside, so that it is not drawn while the user drags the border. */
function WorkspaceColumns({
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
      <main className="workspace__middle">
        {children}
        <AgentPanelResizeHandle width={width} />
      </main>
      {agent}
    </div>
  );
}
