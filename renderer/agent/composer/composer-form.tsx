import './composer.css';
import { type PointerEvent, type ReactNode, type RefObject, useRef } from 'react';
import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import { replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import {
  activeSkillToken,
  type ComposerReference,
  cardToken,
  textWithTokens,
} from '../references/composer-reference.js';
import { ComposerSlashMenu } from '../skills/composer-slash-menu.js';
import { useSkillTitle } from '../skills/use-session-skills.js';
import { ComposerEditor, type ComposerEditorHandle } from './composer-editor.js';
import { ComposerMentionMenu } from './composer-mention-menu.js';
import { ComposerReferenceList } from './composer-reference-list.js';
import type { Composer } from './use-composer.js';
import { useComposerMenus, withNamedCards } from './use-composer-menus.js';

export interface ComposerFormProps {
  composer: Composer;
  /** The cards that a message can name. */
  mentions: ComposerReference[];
  skills: PiSkillSummary[];
  /** Nothing can be written or sent now. */
  blocked: boolean;
  /** Shown while the text is empty. */
  placeholder: string;
  hint?: string;
  /** What stands above the text: the balance, the run. */
  notices?: ReactNode;
  footer: ReactNode;
  editorRef: RefObject<ComposerEditorHandle | null>;
  onSubmit(): void;
}

/** What takes the focus itself when it is pressed. Buttons leave it to the text: whoever presses one goes on writing. */
const interactive = 'a, input, textarea, select, [role=option], [contenteditable]';

/** Where a message is written. Enter sends it. */
export function ComposerForm(props: ComposerFormProps): ReactNode {
  const { composer, mentions, skills, blocked, editorRef } = props;
  const { draft, references } = composer;
  const { t } = useLocale();
  const form = useRef<HTMLFormElement>(null);
  const menus = useComposerMenus(composer, !blocked);
  const skillToken = activeSkillToken(draft.text);
  const skillTitle = useSkillTitle(skillToken);
  const skillPlaceholder =
    skillTitle && isOnlySkill(draft.text) ? t('composer.skillPlaceholder', { skill: skillTitle }) : undefined;
  const placeholder = skillPlaceholder ?? (draft.text ? undefined : props.placeholder);

  const onKeyDown = (event: KeyboardEvent) => {
    if (menus.open && menus.handleKey(event)) return;
    const modified = event.altKey || event.ctrlKey || event.metaKey || event.shiftKey;
    if (event.key !== 'Enter' || modified || event.defaultPrevented) return;
    event.preventDefault();
    form.current?.requestSubmit();
  };
  const insert = (inserted: string, { start, end }: { start: number; end: number }) => {
    const { text, attach } = withNamedCards(inserted, /@|\u2063/.test(inserted) ? mentions : []);
    const before = draft.text.slice(0, start) + text;
    composer.edit({ text: before + draft.text.slice(end), caret: before.length, attach });
  };
  const focusText = (event: PointerEvent) => {
    if (blocked || (event.target as Element).closest(interactive)) return;
    // The press itself would take the focus away again.
    event.preventDefault();
    if (!document.activeElement?.matches('.composer [contenteditable]')) editorRef.current?.focus();
  };

  return (
    <form
      ref={form}
      className="composer"
      onSubmit={(event) => {
        event.preventDefault();
        props.onSubmit();
      }}
      onPointerDown={focusText}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Another window may have the focus for a moment.
        if (document.hasFocus() && !currentTarget.contains(relatedTarget)) menus.controls.onClose();
      }}
    >
      {props.notices}
      <ComposerReferenceList
        references={references}
        leftOutCount={composer.leftOutCount}
        onInsert={(card) => {
          const text = draft.text + cardToken(card);
          composer.edit({ text, caret: text.length, attach: [card] });
          editorRef.current?.focus();
        }}
      />
      {menus.open?.kind === 'slash' && (
        <ComposerSlashMenu
          {...menus.controls}
          skills={skills}
          query={menus.open.query}
          onChoose={menus.chooseSlashItem}
        />
      )}
      {menus.open?.kind === 'mention' && (
        <ComposerMentionMenu
          {...menus.controls}
          candidates={mentions}
          query={menus.open.query}
          onChoose={menus.chooseMention}
        />
      )}
      {/* The hint keeps its room while the first words are written, or they would jump under the user's eyes. */}
      <div className={draft.text ? 'composer__text is-written' : 'composer__text'}>
        <ComposerEditor
          ref={editorRef}
          text={draft.text}
          caret={draft.caret}
          skill={skillToken ? { token: skillToken, title: skillTitle ?? skillToken } : undefined}
          references={draft.attachments}
          editable={!blocked}
          placeholder={placeholder}
          aria={{
            'aria-label': t('agent.composer.inputLabel'),
            'aria-autocomplete': 'list',
            'aria-activedescendant': menus.activeRowId,
          }}
          onChange={(text, caret, typing) => composer.edit({ text, caret, typing })}
          onInsert={insert}
          onUndo={composer.undo}
          onRedo={composer.redo}
          onKeyDown={onKeyDown}
        />
        {!blocked && props.hint && <p className="note composer__hint">{props.hint}</p>}
      </div>
      {props.footer}
    </form>
  );
}

/** The user is still to say what it is to do. */
function isOnlySkill(text: string): boolean {
  const rest = textWithTokens(text, []).filter((_, index) => index % 2 === 0);
  return !replaceReferenceTokens(rest.join(''), () => '').trim();
}
