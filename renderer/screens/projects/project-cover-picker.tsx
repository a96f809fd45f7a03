/*
 * Lets the user choose a picture from a project's canvases as its cover. `useCoverCandidates`
 * reads the pictures in portions once the dialog is mounted, and `CandidateGrid` shows those of
 * one canvas at a time. A choice travels back up to `setCover`, which makes a data URL of it,
 * awaits `onSave` and closes the dialog. Reading and saving share one `error`, which is shown
 * above the pictures found so far.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { ProjectCover } from '../../../shared/contracts/desktop.js';
import type { VevaviSummary } from '../../../shared/contracts/vevavi.js';
import type { ProjectSummary, SessionSummary } from '../../../shared/contracts/workspace.js';
import { largestPictureCopy } from '../../../shared/files/picture-copy.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { usePreview } from '../../app/bridge/use-preview.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { shownProjectName, shownVevaviTitle } from '../../app/locale/sample-names.js';
import { Dialog, DialogHead } from '../../app/ui/dialog.js';
import { Icon, WorkingMark } from '../../app/ui/icon.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { candidateVevavies, collectCoverCandidates } from './project-cover-candidates.js';

export interface ProjectCoverPickerProps {
  project: ProjectSummary;
  /**
   * May include canvases of other projects; they are filtered out by `projectId`.
   */
  canvases: VevaviSummary[];
  sessions: SessionSummary[];
  currentVersionId?: string;
  phase: PresencePhase;
  /**
   * Has to reject when saving fails, because the dialog closes as soon as the promise resolves.
   */
  onSave(cover: ProjectCover): Promise<void>;
  onClose(): void;
}

export function ProjectCoverPicker(props: ProjectCoverPickerProps): ReactNode {
  const { project, currentVersionId, phase, onClose } = props;
  const { t } = useLocale();
  // `candidates` is undefined until something is found or reading ends, empty when it ended
  // without a picture, and otherwise a list that may still grow.
  const { candidates, error, setError } = useCoverCandidates(props);
  // While this is set all candidates are disabled, so a second choice cannot overtake the first.
  const [settingVersionId, setSettingVersionId] = useState<string>();

  const setCover = async ({ versionId, previewUrl }: MaterialLibraryItem) => {
    const desktop = ambrelDesktop();
    if (!desktop || !previewUrl) return;
    setSettingVersionId(versionId);
    // Also takes away a message left by reading, since both use the same field.
    setError(undefined);
    try {
      const dataUrl = await desktop.createProjectCoverDataUrl(previewUrl);
      await props.onSave({ projectId: project.id, versionId, dataUrl, updatedAt: new Date().toISOString() });
      // Reached only after a successful save. After a failure the dialog stays open with a
      // message, and the user can choose again.
      onClose();
    } catch (failure) {
      reportClientError('renderer.project-covers.save-failed', failure);
      setError(t('projects.cover.saveFailed'));
    } finally {
      setSettingVersionId(undefined);
    }
  };

  return (
    <Dialog className="cover-picker" phase={phase} onClose={onClose}>
      <DialogHead
        eyebrow={t('projects.cover.eyebrow')}
        heading={t('projects.cover.dialogTitle', { project: shownProjectName(project.name, t) })}
        closeLabel={t('projects.cover.close')}
      />
      {error && (
        <p className="failure" role="alert">
          <Icon name="warning" />
          <span>{error}</span>
        </p>
      )}
      {!candidates && !error && (
        <p className="cover-picker__status" role="status">
          <WorkingMark />
          {t('projects.cover.loading')}
        </p>
      )}
      {candidates?.length === 0 && !error && <p className="cover-picker__status">{t('projects.cover.emptyImages')}</p>}
      {candidates && candidates.length > 0 && (
        <CandidateGrid
          projectName={project.name}
          candidates={candidates}
          currentVersionId={currentVersionId}
          settingVersionId={settingVersionId}
          onChoose={setCover}
        />
      )}
    </Dialog>
  );
}

function CandidateGrid({
  projectName,
  candidates,
  currentVersionId,
  settingVersionId,
  onChoose,
}: {
  projectName: string;
  candidates: MaterialLibraryItem[];
  currentVersionId?: string;
  settingVersionId?: string;
  onChoose(candidate: MaterialLibraryItem): void;
}): ReactNode {
  const { t } = useLocale();
  // Decided once, when the grid first appears. Pictures found later may add tabs but do not move
  // the user to another canvas.
  const [vevaviId, setVevaviId] = useState(() => {
    // With v1 on canvas a and v2 on canvas b, a present cover of v2 opens b; without a cover, or
    // with one not among these candidates, a is opened.
    const shownFirst = candidates.find(({ versionId }) => versionId === currentVersionId) ?? candidates[0];
    return shownFirst?.usedByVevavies[0]?.vevaviId;
  });
  return (
    <>
      <nav className="tabs" aria-label={t('projects.cover.filterLabel')}>
        {candidateVevavies(candidates).map(({ id, title }) => (
          <button
            key={id}
            type="button"
            className={id === vevaviId ? 'is-active' : ''}
            aria-current={id === vevaviId || undefined}
            onClick={() => setVevaviId(id)}
          >
            <Icon name="vevavi" className="icon--small" />
            {shownVevaviTitle(title, projectName, t)}
          </button>
        ))}
      </nav>
      <div className="covers">
        {candidates
          .filter(({ usedByVevavies }) => usedByVevavies.some((use) => use.vevaviId === vevaviId))
          .map((candidate) => (
            <Candidate
              key={candidate.versionId}
              candidate={candidate}
              selected={candidate.versionId === currentVersionId}
              setting={candidate.versionId === settingVersionId}
              disabled={settingVersionId !== undefined}
              onChoose={() => onChoose(candidate)}
            />
          ))}
      </div>
    </>
  );
}

function Candidate({
  candidate,
  selected,
  setting,
  disabled,
  onChoose,
}: {
  candidate: MaterialLibraryItem;
  selected: boolean;
  setting: boolean;
  disabled: boolean;
  onChoose(): void;
}): ReactNode {
  const { t } = useLocale();
  const picture = useRef<HTMLSpanElement>(null);
  // The spread comes first, so `versionId` takes the place of any `id` that the item itself has.
  const preview = usePreview({ ...candidate, id: candidate.versionId }, picture, { copy: largestPictureCopy });
  return (
    <button
      type="button"
      className={selected ? 'is-selected' : ''}
      aria-pressed={selected}
      disabled={disabled}
      onClick={onChoose}
    >
      <span ref={picture} className="covers__picture">
        {preview.src && (
          <img src={preview.src} alt="" draggable={false} onLoad={preview.onLoad} onError={preview.onError} />
        )}
        {(preview.failed || preview.triesAgain) && <Icon name="image" />}
      </span>
      <span className="cut">{setting ? t('projects.cover.setting') : candidate.name}</span>
    </button>
  );
}

/** Asked once, when the picker opens. What arrives after it closed is dropped. */
function useCoverCandidates({ project, canvases, sessions }: ProjectCoverPickerProps) {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  const [candidates, setCandidates] = useState<MaterialLibraryItem[]>();
  // The catalog lists the newest conversation first.
  const sessionId = sessions.find(({ projectId }) => projectId === project.id)?.id;
  // Pictures are asked for through a conversation. A project without one starts with this message
  // in place of the loading mark, and `load` returns at once.
  const [error, setError] = useState(sessionId ? undefined : t('projects.cover.noAssets'));

  // Kept in state so that the function stays the same across renders. Otherwise the effect below
  // would abort and start reading again at each render. It goes on using the project, canvases and
  // conversation of the first render.
  const [load] = useState(() => async (signal: AbortSignal) => {
    const desktop = ambrelDesktop();
    if (!desktop || !sessionId) return;
    try {
      const found = await collectCoverCandidates({
        sessionId,
        vevaviIds: new Set(canvases.filter(({ projectId }) => projectId === project.id).map(({ id }) => id)),
        list: (query) => desktop.listProjectCoverCandidates(query),
        signal,
        // A large library is read for seconds.
        onFound: setCandidates,
      });
      // Needed although `onFound` has set the list before: when no picture turns up `onFound` is
      // not called, and only this empty list ends the loading mark.
      setCandidates(found);
    } catch (failure) {
      // Closing the picker also ends up here, because the collector throws once its signal is
      // aborted. That is no failure to show. After a real one, the pictures already found stay.
      if (!signal.aborted) setError(errorMessage(failure, 'projects.cover.readFailed'));
    }
  });
  useEffect(() => {
    // Made anew for each run of the effect, since an aborted signal stays aborted and would stop a
    // later run after its first page.
    const closed = new AbortController();
    void load(closed.signal);
    return () => closed.abort();
  }, [load]);
  // `setError` is handed out so that `setCover` can write to the same message.
  return { candidates, error, setError };
}
