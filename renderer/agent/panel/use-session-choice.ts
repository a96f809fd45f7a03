import { type RefObject, useEffect, useRef, useState } from 'react';
import { isModalLayerOpen } from '../../app/ui/presence-layer.js';
import { afterFrames } from '../../app/ui/use-focus-scheduler.js';
import { composerDrafts } from '../composer/composer-drafts.js';
import type { ComposerEditorHandle } from '../composer/composer-editor.js';
import { newSessionDraftKey } from '../composer/use-composer.js';
import type { AgentWorkspaceProps } from './agent-workspace-props.js';

export interface SessionChoice {
  /** A new conversation is being written. It is created with its first message. */
  drafting: boolean;
  draftKey: string;
  create(): void;
  select(sessionId: string): void;
  focusEditor(): void;
}

export function useSessionChoice(
  props: Pick<AgentWorkspaceProps, 'session' | 'onCreateSession' | 'onSelectSession'>,
  editor: RefObject<ComposerEditorHandle | null>,
): SessionChoice {
  const { session } = props;
  const [draftingBeside, setDraftingBeside] = useState<string>();
  const drafting = draftingBeside === session.id;
  const draftKey = drafting ? newSessionDraftKey(session.id) : session.id;
  // Another text may have to be drawn first.
  const focusEditor = () => void afterFrames(1, () => editor.current?.focus());

  const focusAfterSwitch = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once the chosen conversation is shown.
  useEffect(() => {
    if (focusAfterSwitch.current) focusEditor();
    focusAfterSwitch.current = false;
  }, [session.id]);

  const create = () => {
    if (!drafting && !isUnused(session, draftKey)) {
      setDraftingBeside(session.id);
      props.onCreateSession();
    }
    focusEditor();
  };
  useNewConversationKey(create);
  return {
    drafting,
    draftKey,
    focusEditor,
    create,
    select(sessionId) {
      setDraftingBeside(undefined);
      if (sessionId === session.id) return focusEditor();
      focusAfterSwitch.current = true;
      props.onSelectSession(sessionId);
    },
  };
}

/** Then it is as good as a new one. */
function isUnused({ title, messages, runs }: AgentWorkspaceProps['session'], draftKey: string): boolean {
  const wasUsed = runs.length > 0 || messages.some(({ role }) => role === 'user');
  return !wasUsed && !title.trim() && !composerDrafts.read(draftKey).text.trim();
}

function useNewConversationKey(create: () => void): void {
  const newest = useRef(create);
  useEffect(() => {
    newest.current = create;
  });
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey;
      if (!isCommand || event.key.toLowerCase() !== 'n' || event.defaultPrevented || isModalLayerOpen()) return;
      event.preventDefault();
      newest.current();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);
}
