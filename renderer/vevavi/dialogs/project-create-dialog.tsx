/*
 * Asks for a name and a working folder and creates a project from them over the desktop bridge.
 * Choosing a folder stores the selection and may fill in its name; submitting sends the tidied
 * name with the id of the selection. Both steps are asynchronous and raise a flag of their own,
 * and while either is up the dialog is held and neither step can be started. Errors go to the
 * caller through onError, which is told null when a step begins.
 */
import './dialogs.css';
import { type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import type { ProjectFolderSelection } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Dialog, DialogFoot, DialogHead } from '../../app/ui/dialog.js';
import { Icon } from '../../app/ui/icon.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';

/**
 * Limits typing through maxLength and also cuts the folder's name, because maxLength does not
 * shorten a value that is set from code.
 */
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
  /** Is told nothing when the last error no longer holds. */
  onError(message: string | null): void;
}): ReactNode {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  const nameField = useRef<HTMLInputElement>(null);
  const [name, setName] = useState('');
  // Stays undefined until a folder is chosen. A project can be created without one; the id is then
  // undefined.
  const [selection, setSelection] = useState<ProjectFolderSelection>();
  const [creating, setCreating] = useState(false);
  const [choosing, setChoosing] = useState(false);
  // A project that is made while the system still asks for its folder would go elsewhere.
  const isBusy = creating || choosing;
  // Runs once, before the first paint, so that typing can start at once without the page scrolling
  // to the field.
  useLayoutEffect(() => nameField.current?.focus({ preventScroll: true }), []);

  const chooseFolder = async () => {
    onError(null);
    setChoosing(true);
    try {
      // Without a bridge or a chosen folder, name and selection stay as they were, and the finally
      // block still lowers the flag.
      const chosen = await ambrelDesktop()?.selectProjectFolder();
      if (!chosen) return;
      setSelection(chosen);
      // The suggestion of the previous folder, cut the same way so that it can be compared with
      // the field.
      const earlier = selection?.folder.name.slice(0, longestName);
      // Replaces only a blank field or an untouched suggestion: "Work" from the first folder
      // becomes "Photos" from the second, but a typed "Summer" stays. The updater form matters,
      // because the field can still be edited while the system asks for the folder.
      setName((typed) => (typed.trim() && typed !== earlier ? typed : chosen.folder.name.slice(0, longestName)));
    } catch (error) {
      onError(errorMessage(error, 'project.error.folderSelect'));
    } finally {
      setChoosing(false);
    }
  };
  const create = async () => {
    const tidyName = name.replace(/\s+/g, ' ').trim();
    const desktop = ambrelDesktop();
    // The disabled button is not enough, since a submit can reach this function while a step is
    // running.
    if (!tidyName || isBusy || !desktop) return;
    onError(null);
    setCreating(true);
    try {
      await desktop.createProject(tidyName, selection?.selectionId);
      // Reached only after the creation has succeeded. A failure skips both calls and leaves name
      // and folder in place for another try.
      onCreated();
      onClose();
    } catch (error) {
      onError(errorMessage(error, 'project.error.create'));
    } finally {
      setCreating(false);
    }
  };

  return (
    <Dialog phase={phase} held={isBusy} onClose={onClose} onSubmit={create}>
      <DialogHead
        heading={t('sidebar.newProject')}
        note={t('project.create.subtitle')}
        closeLabel={t('common.close')}
      />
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
      <FolderField selection={selection} disabled={isBusy} onChoose={chooseFolder} />
      <DialogFoot
        submitLabel={t(creating ? 'project.create.submitting' : 'project.create.submit')}
        disabled={isBusy || !name.trim()}
      />
    </Dialog>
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
      <button type="button" className="row folder" aria-describedby={labelId} disabled={disabled} onClick={onChoose}>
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
