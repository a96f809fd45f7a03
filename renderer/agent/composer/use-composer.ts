import { useEffect, useEffectEvent, useMemo, useRef, useSyncExternalStore } from 'react';
import { parsePiSessionSlashCommand } from '../../../shared/agents/session-slash-commands.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { vevaviSelectionFootnoteToken } from '../../../shared/vevavi/vevavi-reference.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { hasUndoneSince } from '../../app/replica/page-steps.js';
import { useWorkspaceReplica } from '../../app/replica/use-workspace.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import type { ComposerReference } from '../references/composer-reference.js';
import { namedWithId } from '../references/named-with-id.js';
import type { VevaviSelection } from '../references/vevavi-references.js';
import { composerDrafts, type Draft, type Typing, withoutPreviews, withText } from './composer-drafts.js';
import { withPlainSlash } from './menu-queries.js';
import { sentMessages } from './sent-messages.js';

const newSessionPrefix = 'new-session:';

/** The draft of a conversation that its first message will create, started while another one is shown. */
export const newSessionDraftKey = (shownSessionId: string) => newSessionPrefix + shownSessionId;

/** The draft that is shown: that of the open conversation, or of a new one beside it. */
export const shownDraftKey = (
  { newSessionsBeside }: { newSessionsBeside: Readonly<Record<string, string | undefined>> },
  openId: string,
) => (Object.values(newSessionsBeside).includes(openId) ? newSessionDraftKey(openId) : openId);

const takenPrompts = new WeakSet<object>();

export interface ComposerEdit {
  text: string;
  caret: number;
  /** Cards that the new words name. */
  attach?: ComposerReference[];
  typing?: Typing;
}

/** A message is in the composer again, with which these selected cards had gone. */
type SelectionBack = (draftKey: string, nodeIds?: readonly string[]) => void;

export type Composer = ReturnType<typeof useComposer>;
export type ComposerMessage = NonNullable<ReturnType<Composer['take']>>;

export function useComposer(input: {
  draftKey: string;
  /** None beside the material library. */
  selection?: VevaviSelection;
  /** A message has taken the selected cards along. */
  onSelectionSent(draftKey: string): void;
  onSelectionBack: SelectionBack;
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
  const room = Math.max(0, commandLimits.selectedNodes - draft.attachments.length);
  const selected = useMemo(() => selection?.references.slice(0, room), [selection, room]);
  const references = selected ?? nothing;
  useEffect(() => {
    if (selected) composerDrafts.select(draftKey, selected);
  }, [draftKey, selected]);
  useUnheardMessages(draftKey, input.onSelectionBack);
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
    /** The selected cards, which go with the message. Those that the text names come first when there is not room for all. */
    references,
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
    redo() {
      // In an empty message undo has gone on with the canvas, which then comes back first.
      const next = composerDrafts.nextSteps('redo').find(({ key }) => key === draftKey);
      const isForCanvas = next && !draft.text && hasUndoneSince(replica.getState().snapshot, next.at);
      return !isForCanvas && composerDrafts.redo(draftKey);
    },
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
      const selectedIds = references.map(({ token }) => token);
      const sent = sentMessages.add(draftKey, text, withoutPreviews(written), selectedIds);
      composerDrafts.clear(draftKey);
      if (gone.length) {
        // Sending begins without the errors from before.
        setTimeout(() => replica.setError(t('agent.composer.missingCards', { names: gone.join(', ') })));
      }
      if (references.length && reachesAgent(text)) input.onSelectionSent(draftKey);
      return {
        text,
        /** The selected cards, then the named ones: the footnotes of the text count on this order. */
        nodeIds,
        /** The text for a reader who gets no cards with it: it says itself which ones are meant. */
        textWithCards: [
          named((id, title) => namedWithId({ token: id, title })),
          ...references.filter(({ token }) => !written.text.includes(token)).map(namedWithId),
        ].join('\n'),
        /** Call one of these when it is known what has become of the message. Until then it outlives the window. */
        arrived: () => sentMessages.forget(sent),
        /** Brings back a message that did not get through, by default into the draft that it came from. */
        putBack(into = draftKey) {
          sentMessages.forget(sent);
          composerDrafts.putBack(into, written);
          input.onSelectionBack(into, selectedIds);
        },
      };
    },
  };
}

const nothing: ComposerReference[] = [];

/** Says of a card whether it has left the canvas. */
function missingCards(replica: WorkspaceReplica): (card: ComposerReference) => boolean {
  const nodes = replica.getState().snapshot?.activeVevavi?.nodes;
  const present = new Set(nodes?.map(({ id }) => id));
  return ({ token }) => nodes !== undefined && !present.has(token);
}

/** Puts back what was sent before the window closed, or the computer stopped, and never reached the conversation. */
function useUnheardMessages(draftKey: string, onSelectionBack: SelectionBack): void {
  const replica = useWorkspaceReplica();
  const bringBack = useEffectEvent(onSelectionBack);
  const keyBefore = useRef(draftKey);
  useEffect(() => {
    const { current: before } = keyBefore;
    keyBefore.current = draftKey;
    if (before !== draftKey && before.startsWith(newSessionPrefix)) sentMessages.move(before, draftKey);
    const told = replica.getState().snapshot?.activeSession?.messages ?? [];
    for (const { text, sentAt, draft, selectedNodeIds } of sentMessages.takeLeft(draftKey)) {
      const isTold = told.some(
        ({ role, content, createdAt }) => role === 'user' && createdAt >= sentAt && content.trim() === text,
      );
      if (isTold) continue;
      composerDrafts.putBack(draftKey, draft);
      bringBack(draftKey, selectedNodeIds);
    }
  }, [draftKey, replica]);
}

/** Commands like "/help" leave the selected cards for the message that follows. */
function reachesAgent(text: string): boolean {
  const command = parsePiSessionSlashCommand(text);
  return !command || ('prompt' in command && command.prompt !== undefined);
}
