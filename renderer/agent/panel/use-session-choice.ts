import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import type { ActiveSession } from '../../../shared/contracts/application.js';
import { useActiveSession, useWorkspaceReplica } from '../../app/replica/use-workspace.js';
import { hear } from '../../app/ui/hear.js';
import { isModalLayerOpen } from '../../app/ui/presence-layer.js';
import { pressedKey } from '../../app/ui/pressed-key.js';
import { useVevaviView, useWindowParts } from '../../vevavi/context/window-parts.js';
import { composerDrafts } from '../composer/composer-drafts.js';
import type { ComposerEditorHandle } from '../composer/composer-editor.js';
import { newSessionDraftKey } from '../composer/use-composer.js';

export type SessionChoice = ReturnType<typeof useSessionChoice>;

export function useSessionChoice(editor: RefObject<ComposerEditorHandle | null>) {
  const replica = useWorkspaceReplica();
  const sessionId = useActiveSession(({ id }) => id);
  const place = useActiveSession(({ vevaviId, agentDefinition }) => `${vevaviId} ${agentDefinition.id}`);
  const { view, navigation } = useWindowParts();
  /** A new conversation is being written. It is created with its first message. */
  const drafting = useVevaviView(({ newSessionsBeside }) => newSessionsBeside[place] === sessionId);
  const setDraftingBeside = (id?: string) =>
    view.update(({ newSessionsBeside }) => ({ newSessionsBeside: { ...newSessionsBeside, [place]: id } }));
  const draftKey = drafting ? newSessionDraftKey(sessionId) : sessionId;
  // At once, as the user may write at once. The text that belongs there is drawn before the next key is heard.
  const focusEditor = () => editor.current?.focus();

  const focusAfterSwitch = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once another conversation is shown.
  useEffect(() => {
    // By whatever way it was opened: who comes back to the one before wants to see that.
    if (!drafting) setDraftingBeside(undefined);
    if (focusAfterSwitch.current) focusEditor();
    focusAfterSwitch.current = false;
  }, [sessionId]);

  const create = () => {
    const session = replica.getState().snapshot?.activeSession;
    if (!drafting && session && !isUnused(session, draftKey)) setDraftingBeside(session.id);
    focusEditor();
  };
  useNewConversationKey(create);
  return {
    drafting,
    draftKey,
    focusEditor,
    create,
    select(selectedId: string) {
      setDraftingBeside(undefined);
      if (selectedId === sessionId) return focusEditor();
      focusAfterSwitch.current = true;
      void navigation.selectAgentSession(selectedId);
    },
  };
}

/** Whether the conversation is as good as a new one. */
function isUnused({ title, messages, runs }: ActiveSession, draftKey: string): boolean {
  const wasUsed = runs.length > 0 || messages.some(({ role }) => role === 'user');
  return !wasUsed && !title.trim() && !composerDrafts.read(draftKey).text.trim();
}

function useNewConversationKey(create: () => void): void {
  const keydown = useEffectEvent((event: KeyboardEvent) => {
    const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey;
    if (!isCommand || pressedKey(event) !== 'n' || event.defaultPrevented || isModalLayerOpen()) return;
    event.preventDefault();
    create();
  });
  useEffect(() => hear(window, { keydown }), []);
}
