import { useEffect, useEffectEvent, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { parsePiSessionSlashCommand } from '../../../shared/agents/session-slash-commands.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { vevaviSelectionFootnoteToken } from '../../../shared/vevavi/vevavi-reference.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspaceReplica } from '../../app/replica/use-workspace.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import type { ComposerReference } from '../references/composer-reference.js';
import type { VevaviSelection } from '../references/vevavi-references.js';
import { composerDrafts, type Draft, type Typing, withoutPreviews, withText } from './composer-drafts.js';
import { withPlainSlash } from './menu-queries.js';
import { sentMessages } from './sent-messages.js';

const newSessionPrefix = 'new-session:';

/** The draft of a conversation that its first message will create, started while another one is shown. */
export const newSessionDraftKey = (shownSessionId: string) => newSessionPrefix + shownSessionId;

const takenPrompts = new WeakSet<object>();

export interface ComposerEdit {
  text: string;
  caret: number;
  /** Cards that the new words name. */
  attach?: ComposerReference[];
  typing?: Typing;
}

export type Composer = ReturnType<typeof useComposer>;
export type ComposerMessage = NonNullable<ReturnType<Composer['take']>>;

export function useComposer(input: {
  draftKey: string;
  /** None beside the material library. */
  selection?: VevaviSelection;
  /** Where another screen has begun. Each time it does so is an object of its own. */
  initialPrompt?: { readonly value: string; typed(): Promise<string> };
  /** The user goes on writing there. */
  onInitialPrompt?(): void;
}) {
  const { draftKey, selection, initialPrompt } = input;
  const onInitialPrompt = useEffectEvent(() => input.onInitialPrompt?.());
  const { t } = useLocale();
  const replica = useWorkspaceReplica();
  const draft = useSyncExternalStore(composerDrafts.subscribe, () => composerDrafts.read(draftKey));
  const { isUsed, markUsed } = useSelectionUse(draftKey, selection);
  const room = Math.max(0, commandLimits.selectedNodes - draft.attachments.length);
  const selected = useMemo(() => selection?.references.slice(0, room), [selection, room]);
  const references = selected ?? nothing;
  useEffect(() => {
    if (selected) composerDrafts.select(draftKey, selected);
  }, [draftKey, selected]);
  useUnheardMessages(draftKey);
  useEffect(() => {
    // Only once, or it would come back over what the user wrote.
    if (!initialPrompt || takenPrompts.has(initialPrompt)) return;
    takenPrompts.add(initialPrompt);
    void initialPrompt.typed().then((typed) => {
      const { text } = composerDrafts.read(draftKey);
      // Who has begun to write after the same words goes on there.
      const beginning = text.startsWith(initialPrompt.value) ? text : initialPrompt.value;
      composerDrafts.writeText(draftKey, beginning + typed);
      onInitialPrompt();
    });
  }, [draftKey, initialPrompt]);

  return {
    draft,
    /** The selected cards, which go with each message. Those that the text names come first when there is not room for all. */
    references,
    /** Whether an earlier message has shown them: until others are selected, the canvas alone does. */
    isSelectionKnown: isUsed,
    /** How many selected cards there is no room for. */
    leftOutCount: selection ? selection.count - references.length : 0,
    /** Answers the draft as it then is. */
    edit({ text, caret, attach = [], typing }: ComposerEdit): Draft {
      const before = composerDrafts.read(draftKey);
      const after = withText({ ...before, attachments: [...before.attachments, ...attach] }, text, caret);
      composerDrafts.write(draftKey, after, typing);
      return after;
    },
    undo: () => composerDrafts.undo(draftKey),
    redo: () => composerDrafts.redo(draftKey),
    /** The message, and an empty composer; nothing when there is nothing to say. */
    take() {
      const written = composerDrafts.read(draftKey);
      const isGone = missingCards(replica);
      const cards = [...references, ...written.attachments];
      const nodeIds = [...new Set(cards.filter((card) => !isGone(card)).map(({ token }) => token))];
      const titles = new Map(cards.map(({ token, title }) => [token, title]));
      const named = (nameOf: (nodeId: string, title: string) => string) =>
        withPlainSlash(replaceReferenceTokens(written.text, (id) => nameOf(id, titles.get(id) ?? '')).trim());
      const text = named((id, title) =>
        nodeIds.includes(id) ? vevaviSelectionFootnoteToken(nodeIds.indexOf(id)) : `“${title}”`,
      );
      if (!text) return undefined;
      const gone = written.attachments.filter(isGone).map(({ title }) => title);
      const sent = sentMessages.add(draftKey, text, withoutPreviews(written));
      composerDrafts.clear(draftKey);
      if (gone.length) {
        // Sending begins without the errors from before.
        setTimeout(() => replica.setError(t('agent.composer.missingCards', { names: gone.join(', ') })));
      }
      if (references.length && reachesAgent(text)) markUsed(draftKey, true);
      return {
        text,
        /** The selected cards, then the named ones: the footnotes of the text count on this order. */
        nodeIds,
        /** The text for a reader who gets no cards with it: it says itself which ones are meant. */
        textWithCards: [
          named((id, title) => nameWithId({ token: id, title })),
          ...references.filter(({ token }) => !written.text.includes(token)).map(nameWithId),
        ].join('\n'),
        /** Call one of these when it is known what has become of the message. Until then it outlives the window. */
        arrived: () => sentMessages.forget(sent),
        /** Brings back a message that did not get through, by default into the draft that it came from. */
        putBack(into = draftKey) {
          sentMessages.forget(sent);
          composerDrafts.putBack(into, written);
          if (references.length) markUsed(into, false);
        },
      };
    },
  };
}

const nothing: ComposerReference[] = [];

const nameWithId = ({ token, title }: Pick<ComposerReference, 'token' | 'title'>) => `“${title}” (${token})`;

/** Says of a card whether it has left the canvas. */
function missingCards(replica: WorkspaceReplica): (card: ComposerReference) => boolean {
  const nodes = replica.getState().snapshot?.activeVevavi?.nodes;
  const present = new Set(nodes?.map(({ id }) => id));
  return ({ token }) => nodes !== undefined && !present.has(token);
}

/** Puts back what was sent before the window closed, or the computer stopped, and never reached the conversation. */
function useUnheardMessages(draftKey: string): void {
  const replica = useWorkspaceReplica();
  const keyBefore = useRef(draftKey);
  useEffect(() => {
    const { current: before } = keyBefore;
    keyBefore.current = draftKey;
    if (before !== draftKey && before.startsWith(newSessionPrefix)) sentMessages.move(before, draftKey);
    const told = replica.getState().snapshot?.activeSession?.messages ?? [];
    for (const { text, sentAt, draft } of sentMessages.takeLeft(draftKey)) {
      const isTold = told.some(
        ({ role, content, createdAt }) => role === 'user' && createdAt >= sentAt && content.trim() === text,
      );
      if (!isTold) composerDrafts.putBack(draftKey, draft);
    }
  }, [draftKey, replica]);
}

/** Commands like "/help" leave the selected cards for the message that follows. */
function reachesAgent(text: string): boolean {
  const command = parsePiSessionSlashCommand(text);
  return !command || ('prompt' in command && command.prompt !== undefined);
}

/**
 * Whether the selection has already gone with a message of this conversation. A message that starts a new conversation counts
 * for that one too.
 */
function useSelectionUse(draftKey: string, selection?: VevaviSelection) {
  const selected = [selection?.count, ...(selection?.references.map(({ token }) => token) ?? [])].join('\0');
  const [use, setUse] = useState<{ selected: string; draftKeys: string[]; startedFrom?: string }>({
    selected,
    draftKeys: [],
  });
  let current = use;
  if (use.selected !== selected) current = { selected, draftKeys: [] };
  else if (use.startedFrom && use.startedFrom !== draftKey)
    current = { selected, draftKeys: [...use.draftKeys, draftKey] };
  if (current !== use) setUse(current);

  const markUsed = (key: string, used: boolean) =>
    setUse((now) => {
      const others = now.draftKeys.filter((other) => other !== key);
      const startedFrom = used && key.startsWith(newSessionPrefix) ? key : undefined;
      return { selected: now.selected, draftKeys: used ? [...others, key] : others, startedFrom };
    });
  return { isUsed: current.draftKeys.includes(draftKey), markUsed };
}
