/*
 * Draws the form in which the text of a card is written, while the text and its saving belong to
 * the writing object passed in. Each change goes out through write and comes back as text, and
 * submitting calls save, whose outcome is seen in state. Above the field it offers another text or
 * an earlier one, below it a note and the save button. The only state kept here is whether the
 * text was short when the editor opened.
 */
import { type ReactNode, useState } from 'react';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { submitWithKey } from '../../app/ui/submit-with-key.js';
import { TextArea } from '../../app/ui/text-area.js';
import { writeOn } from '../../app/ui/write-on.js';
import type { NodeWriting } from './use-node-writing.js';

/** What has become of the text. All other states tell how to save it; another text on the card is told of above. */
const stateTexts: Readonly<Partial<Record<NodeWriting['state'], MessageKey>>> = {
  saved: 'artifact.textSaved',
  refused: 'artifact.textRefused',
};

/** A caption, a title or a new text, for which a small field is enough. */
const mostLettersOfShort = 200;

/** Where a card is written. */
export function TextNodeEditor({ writing }: { writing: NodeWriting }): ReactNode {
  const { t, formatNumber } = useLocale();
  const { text, stored, state, write, save, takeOther, earlier } = writing;
  // Blanks at either end do not count towards the limit, and the footer shows the same trimmed
  // length.
  const tooLong = text.trim().length > commandLimits.cardText;
  const saving = state === 'saving';
  // It keeps its width while somebody writes on.
  const [isShort] = useState(() => text.length <= mostLettersOfShort);
  // The offer of the other text goes before that of the earlier one, so the two are not shown
  // together. In the footer a text that is too long replaces the note on the state with its count.
  // While saving, the note falls back to the hint and the button tells of it.
  return (
    <form
      className={`text-editor ${isShort ? 'is-short' : ''}`}
      onKeyDown={submitWithKey}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Nothing waits for the promise here, as the result arrives through the state of the
        // writing.
        void save();
      }}
    >
      {takeOther && (
        <p className="row text-editor__earlier">
          <span role="status">{t('artifact.textChangedElsewhere')}</span>
          <button type="button" className="btn btn--small btn--line" onClick={takeOther}>
            {t('artifact.takeOtherText')}
          </button>
        </p>
      )}
      {earlier && !takeOther && (
        <p className="row text-editor__earlier">
          {t('artifact.earlierText')}
          <button type="button" className="btn btn--small btn--line" onClick={earlier.take}>
            {t('artifact.takeEarlierText')}
          </button>
          <button type="button" className="btn btn--small" onClick={earlier.drop}>
            {t('artifact.dropEarlierText')}
          </button>
        </p>
      )}
      <TextArea
        ref={writeOn}
        aria-label={t('artifact.textEditorLabel')}
        placeholder={t('artifact.textPlaceholder')}
        lang={textLanguage(text)}
        dir="auto"
        value={text}
        begunFrom={stored}
        onChange={(event) => write(event.currentTarget.value)}
      />
      <footer className="row viewer__foot">
        <span className={`note ${tooLong ? 'is-alert' : ''}`} role="status">
          {tooLong
            ? `${formatNumber(text.trim().length)} / ${formatNumber(commandLimits.cardText)}`
            : t(stateTexts[state] ?? 'artifact.textSaveHint')}
        </span>
        <button type="submit" className="btn btn--solid" disabled={!text.trim() || saving || tooLong}>
          {t(saving ? 'artifact.savingText' : 'artifact.saveText')}
        </button>
      </footer>
    </form>
  );
}
