import './window.css';
import { type ReactNode, useRef, useState } from 'react';
import { FatalScreen } from '../../app/errors/fatal-screen.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import type { VevaviInitialPrompt } from '../context/agent-commands.js';
import { shownConversation } from '../context/shown-conversation.js';
import type { AppView } from '../context/window-parts.js';
import { ProjectsView } from './projects-view.js';
import { useAppUpdate } from './use-app-update.js';
import { useWindowParts } from './use-window-parts.js';
import { WindowNotices } from './window-notices.js';
import { WorkspaceView } from './workspace-view.js';

/** The main window once somebody is signed in. */
export function WorkspaceWindow(): ReactNode {
  const [appView, setAppView] = useState<AppView>('projects');
  const [initialPrompt, setVevaviInitialPrompt] = useState<VevaviInitialPrompt>();
  const parts = useWindowParts({ setAppView, setVevaviInitialPrompt });
  const { snapshot, error, setError } = parts.state;
  const update = useAppUpdate(setError);
  const leftProjectId = useRef<string>(undefined);

  if (!snapshot) return error ? <FatalScreen message={error} /> : <OpeningScreen />;
  const notices = <WindowNotices update={update} error={error} onDismissError={() => setError(null)} />;
  const conversation = shownConversation(snapshot);
  // The runtime may close the canvas whatever the user last chose: its project was deleted, for example.
  if (appView === 'projects' || !conversation) {
    return (
      <ProjectsView
        parts={parts}
        notices={notices}
        leftProjectId={leftProjectId.current}
        onAppViewChange={setAppView}
      />
    );
  }
  leftProjectId.current = snapshot.activeProjectId;
  return (
    <WorkspaceView
      parts={parts}
      conversation={conversation}
      initialPrompt={initialPrompt}
      notices={notices}
      onAppViewChange={setAppView}
    />
  );
}

function OpeningScreen(): ReactNode {
  const { t } = useLocale();
  return (
    <main className="start-screen" aria-busy="true">
      <Icon name="sparkle" />
      <p role="status">{t('app.loading.workspace')}</p>
    </main>
  );
}
