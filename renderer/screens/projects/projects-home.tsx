/*
 * Puts the home screen together: header, sample workflows, featured skills, recent projects and
 * the dialogs that lie over them. The lists come from the caller, and changes to projects go out
 * through `actions`; only covers and featured skills have hooks here. The list of projects sets
 * one piece of state to open a dialog, and a `PresenceLayer` shows the dialog for that value until
 * it is set back to undefined. A deletion can lead from the first dialog to a second one when the
 * host answers with a reason.
 */
import './projects.css';
import { type ReactNode, useState } from 'react';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { FeaturedSkillSummary } from '../../../shared/contracts/skills.js';
import type { ProjectSummary, SessionSummary } from '../../../shared/contracts/workspace.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { isSampleProjectName } from '../../app/locale/sample-names.js';
import { BrandHeader } from '../../app/ui/brand-logo.js';
import { Icon } from '../../app/ui/icon.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { FeaturedSkillDialog } from '../featured/featured-skill-dialog.js';
import { FeaturedSkills } from '../featured/featured-skills.js';
import { ProjectsDiscovery } from '../featured/projects-discovery.js';
import { useFeaturedSkills } from '../featured/use-featured-skills.js';
import { type IncompleteProject, IncompleteProjectDialog } from './incomplete-project-dialog.js';
import { ProjectCoverPicker } from './project-cover-picker.js';
import { ProjectDeleteDialog } from './project-delete-dialog.js';
import { RecentProjects } from './recent-projects.js';
import { useProjectCovers } from './use-project-covers.js';

/** What the home asks of the window. */
export interface ProjectsHomeActions {
  openCommunity(): void;
  openProject(projectId: string): void;
  revealProjectFolder(projectId: string): void;
  renameProject(projectId: string, name: string): void;
  /**
   * The canvas is named by its title, not by an id.
   */
  openSampleVevavi(projectId: string, title: string): void;
  startSampleSkill(projectId: string, title: string, skillName: string): void;
  createProject(): void;
  /** Gives the reason when the project stays because its folder, which is to be kept, lacks something. */
  deleteProject(projectId: string, deleteFolder: boolean): Promise<string | undefined>;
  fetchPaidResults(vevaviId: string): void;
  /** The picker has made the host look at another conversation than the open one. */
  coverPickerClosed(): void;
}

export interface ProjectsHomeProps {
  projects: ProjectSummary[];
  canvases: AppSnapshot['canvases'];
  sessions: SessionSummary[];
  featuredSkills: FeaturedSkillSummary[];
  accountProfile?: ReactNode;
  /** The one from which the user comes back. */
  leftProjectId?: string;
  actions: ProjectsHomeActions;
}

export function ProjectsHome(props: ProjectsHomeProps): ReactNode {
  const { projects, canvases, sessions, actions } = props;
  const { t, locale } = useLocale();
  const covers = useProjectCovers();
  const { openSkill, closeSkill, ...featured } = useFeaturedSkills(props.featuredSkills);
  // Held here and not in the discovery section, so the selection survives when that section goes
  // away for lack of a sample project.
  const [drawnWorkflow, setDrawnWorkflow] = useState(0);
  // Each of these holds what its dialog is about, and undefined means closed. The project is the
  // object as it was when the dialog was asked for, not a live view of the list.
  const [covered, setCovered] = useState<ProjectSummary>();
  const [deleted, setDeleted] = useState<ProjectSummary>();
  const [incomplete, setIncomplete] = useState<IncompleteProject>();
  // Shared by the first attempt and the repeat. Undefined means nothing more to ask; any string,
  // even an empty one, opens the dialog about the incomplete folder.
  const deleteProject = async (project: ProjectSummary, deleteFolder: boolean) => {
    const reason = await actions.deleteProject(project.id, deleteFolder);
    if (reason !== undefined) setIncomplete({ project, reason });
  };
  // Looks through the current canvases on each call, so the dialog lists the paid results as they
  // stand at that render.
  const paidOf = ({ id }: ProjectSummary) =>
    canvases.filter(({ projectId, paidResults }) => projectId === id && paidResults);
  // Goes by the name, and the first match counts. Without a match the discovery section is not
  // rendered, and the skill dialog receives undefined.
  const sampleProjectId = projects.find(({ name }) => isSampleProjectName(name))?.id;

  return (
    <main className="home">
      <h1 className="unseen">Ambrel Vevavi</h1>
      <header className="home__header">
        <BrandHeader />
        <div className="home__account">
          <button
            type="button"
            className="btn"
            title={t('account.joinDiscordCommunity')}
            onClick={actions.openCommunity}
          >
            <Icon name="community" />
            {t('account.joinDiscordCommunity')}
          </button>
          {props.accountProfile}
        </div>
      </header>
      {sampleProjectId !== undefined && (
        <ProjectsDiscovery
          drawnIndex={drawnWorkflow}
          onSelect={setDrawnWorkflow}
          onOpen={(title) => actions.openSampleVevavi(sampleProjectId, title)}
        />
      )}
      <FeaturedSkills {...featured} />
      <RecentProjects
        projects={projects}
        canvases={canvases}
        sessions={sessions}
        covers={covers.covers}
        sampleProjectId={sampleProjectId}
        leftProjectId={props.leftProjectId}
        actions={actions}
        onChooseCover={setCovered}
        onRemoveCover={covers.remove}
        onDelete={setDeleted}
      />

      <PresenceLayer value={openSkill} modal>
        {(skill, phase) => (
          <FeaturedSkillDialog
            skill={skill}
            locale={locale}
            sampleProjectId={sampleProjectId}
            phase={phase}
            onClose={closeSkill}
            onStartSampleSkill={actions.startSampleSkill}
          />
        )}
      </PresenceLayer>
      <PresenceLayer value={covered} modal>
        {(project, phase) => (
          <ProjectCoverPicker
            key={project.id}
            project={project}
            canvases={canvases}
            sessions={sessions}
            currentVersionId={covers.covers[project.id]?.versionId}
            phase={phase}
            onSave={covers.save}
            onClose={() => {
              // Runs on every close of the picker, whether or not a cover was saved, because the
              // host must be told in both cases.
              setCovered(undefined);
              actions.coverPickerClosed();
            }}
          />
        )}
      </PresenceLayer>
      <PresenceLayer value={deleted} modal>
        {(project, phase) => (
          <ProjectDeleteDialog
            project={project}
            paidResults={paidOf(project).flatMap(({ paidResults = [] }) => paidResults)}
            phase={phase}
            onFetchPaid={() => {
              setDeleted(undefined);
              // One canvas is fetched per press, the first with paid results. If two canvases have
              // some, the second comes up when the user asks to delete again.
              const [first] = paidOf(project);
              if (first) actions.fetchPaidResults(first.id);
            }}
            onCancel={() => setDeleted(undefined)}
            onConfirm={(deleteFolder) => {
              // The dialog closes before the request is sent, so the answer finds the screen free
              // for the dialog that gives a reason.
              setDeleted(undefined);
              void deleteProject(project, deleteFolder);
            }}
          />
        )}
      </PresenceLayer>
      <PresenceLayer value={incomplete} modal>
        {({ project, reason }, phase) => (
          <IncompleteProjectDialog
            project={project}
            reason={reason}
            phase={phase}
            onCancel={() => setIncomplete(undefined)}
            onConfirm={() => {
              setIncomplete(undefined);
              // The folder is kept here whatever the first attempt asked for. Should the host
              // refuse once more, `deleteProject` opens this dialog again with the new reason.
              void deleteProject(project, false);
            }}
          />
        )}
      </PresenceLayer>
    </main>
  );
}
