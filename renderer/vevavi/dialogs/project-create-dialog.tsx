import './dialogs.css';
import { type FormEvent, type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import type { ProjectFolderSelection } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { dismissOnBackdrop, useEscapeKey } from '../../app/ui/use-outside-dismiss.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';

const longestName = 80;

export function ProjectCreateDialog({
  phase,
  onClose,
  onCreated,
  onError,
}: {
  phase: PresencePhase;
  onClose(): void;
  onCreated(): void;
  /** Nothing: the last error no longer holds. */
  onError(message: string | null): void;
}): ReactNode {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  const headingId = useId();
  const nameField = useRef<HTMLInputElement>(null);
  const [name, setName] = useState('');
  const [selection, setSelection] = useState<ProjectFolderSelection>();
  const [creating, setCreating] = useState(false);
  const [choosing, setChoosing] = useState(false);
  useLayoutEffect(() => nameField.current?.focus({ preventScroll: true }), []);
  useEscapeKey(onClose, !creating && !choosing && phase !== 'closing');

  const chooseFolder = async () => {
    onError(null);
    setChoosing(true);
    try {
      const chosen = await ambrelDesktop()?.selectProjectFolder();
      if (!chosen) return;
      setSelection(chosen);
      const earlier = selection?.folder.name.slice(0, longestName);
      setName((typed) => (typed.trim() && typed !== earlier ? typed : chosen.folder.name.slice(0, longestName)));
    } catch (error) {
      onError(errorMessage(error, 'project.error.folderSelect'));
    } finally {
      setChoosing(false);
    }
  };
  const create = async (event: FormEvent) => {
    event.preventDefault();
    const tidyName = name.replace(/\s+/g, ' ').trim();
    const desktop = ambrelDesktop();
    if (!tidyName || creating || !desktop) return;
    onError(null);
    setCreating(true);
    try {
      await desktop.createProject(tidyName, selection?.selectionId);
      onCreated();
      onClose();
    } catch (error) {
      onError(errorMessage(error, 'project.error.create'));
    } finally {
      setCreating(false);
    }
  };

  return (
    <div className="veil" onPointerDown={(event) => dismissOnBackdrop(event, onClose, !creating && !choosing)}>
      <form className="dialog" role="dialog" aria-modal="true" aria-labelledby={headingId} onSubmit={create}>
        <header className="dialog__head">
          <h2 id={headingId}>{t('sidebar.newProject')}</h2>
          <p className="note">{t('project.create.subtitle')}</p>
          <button
            type="button"
            className="icon-btn"
            aria-label={t('common.close')}
            disabled={creating}
            onClick={onClose}
          >
            <Icon name="close" />
          </button>
        </header>
        <label className="field">
          <span className="field__label">{t('project.create.nameLabel')}</span>
          <input
            ref={nameField}
            className="input"
            value={name}
            maxLength={longestName}
            placeholder={t('project.create.namePlaceholder')}
            disabled={creating}
            onChange={(event) => setName(event.currentTarget.value)}
          />
        </label>
        <FolderField selection={selection} disabled={creating || choosing} onChoose={chooseFolder} />
        <footer className="dialog__foot">
          <button type="button" className="btn" disabled={creating} onClick={onClose}>
            {t('common.cancel')}
          </button>
          <button type="submit" className="btn btn--solid" disabled={creating || !name.trim()}>
            {t(creating ? 'project.create.submitting' : 'project.create.submit')}
          </button>
        </footer>
      </form>
    </div>
  );
}

function FolderField({
  selection,
  disabled,
  onChoose,
}: {
  selection?: ProjectFolderSelection;
  disabled: boolean;
  onChoose(): void;
}): ReactNode {
  const { t } = useLocale();
  const labelId = useId();
  return (
    <div className="field">
      <span className="field__label" id={labelId}>
        {t('project.create.folderLabel')}
      </span>
      <button type="button" className="folder" aria-describedby={labelId} disabled={disabled} onClick={onChoose}>
        <Icon name="collection" />
        {selection ? (
          <>
            <span className="folder__name">
              <strong className="cut">{selection.folder.name}</strong>
              <small className="note cut">{selection.folder.displayPath}</small>
            </span>
            <span className="folder__action">{t('project.create.reselectFolder')}</span>
          </>
        ) : (
          <span className="folder__name">
            <span>{t('project.create.selectFolder')}</span>
            <small className="note">{t('project.create.folderHint')}</small>
          </span>
        )}
      </button>
    </div>
  );
}
