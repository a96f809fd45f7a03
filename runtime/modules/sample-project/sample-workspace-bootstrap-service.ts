import { existsSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readPortableProjectManifest } from '../../project-folder/portable-manifests.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import { activeSessionKey } from '../conversation/session-selection.js';
import type { ProjectDeletionService } from '../workspace/project-deletion-service.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import type { PortableProjects } from '../workspace/workspace-neighbours.js';
import { sampleProjectName } from './sample-project.js';
import { placeSampleProject, readSampleTemplate, type SampleTemplate } from './sample-template.js';
import type { SQLiteSampleWorkspaceRepository } from './sqlite-sample-workspace-repository.js';

export interface SampleWorkspaceDependencies {
  catalog: WorkspaceCatalogRepository;
  repository: Pick<SQLiteSampleWorkspaceRepository, 'hasSessions' | 'readProjectState'>;
  portableProjects: PortableProjects;
  projectDeletion: Pick<ProjectDeletionService, 'delete'>;
  activation: SessionActivationService;
  /** Absent when the application came without a sample. */
  sampleVevaviRoot?: string;
  managedProjectsRoot?: string;
}

/** Set once the workspace has had a project. */
const initializedKey = 'workspace_initialized';
const installedKey = 'sample_project';

interface InstalledSample {
  projectId: string;
  release: string;
  /** As it was when it was new. Absent once the user has worked in it. */
  state?: string;
}

/** Gives a workspace its sample project. Whatever goes wrong with that, the application starts. */
export class SampleWorkspaceBootstrapService {
  readonly #deps: SampleWorkspaceDependencies;

  constructor(deps: SampleWorkspaceDependencies) {
    this.#deps = deps;
  }

  run(): void {
    try {
      this.#ensureSample();
    } catch (error) {
      console.warn('[Agent Runtime] The sample project could not be prepared; the next start tries again', error);
    }
  }

  #ensureSample(): void {
    const { catalog, repository, sampleVevaviRoot, managedProjectsRoot } = this.#deps;
    const isInUse = repository.hasSessions();
    // Who has deleted every project wants none.
    if (!isInUse && catalog.getMetadata(initializedKey) === '1') return;
    const template = managedProjectsRoot === undefined ? undefined : readSampleTemplate(sampleVevaviRoot);
    if (template) {
      const installed = this.#installed();
      if (!installed || !catalog.projectExists(installed.projectId)) this.#install(template, { activate: !isInUse });
      else if (installed.release !== template.release) this.#renew(installed, template);
    }
    if (template || isInUse) catalog.setMetadata(initializedKey, '1');
  }

  #install(template: SampleTemplate, { activate }: { activate: boolean }): void {
    const { catalog, repository, managedProjectsRoot } = this.#deps;
    const isTaken = (path: string) => catalog.findProjectIdByFolderPath(path) !== undefined;
    const { path, isNew } = placeSampleProject(template, managedProjectsRoot!, isTaken);
    try {
      const projectId = this.#open(path, activate);
      const state = isNew ? repository.readProjectState(projectId) : undefined;
      this.#remember({ projectId, release: template.release, state });
    } catch (error) {
      // Our own copy, which nobody has seen.
      if (isNew && !isTaken(path)) rmSync(path, { recursive: true, force: true });
      throw error;
    }
  }

  /** A project in which the user has done anything stays as it is. */
  #renew(installed: InstalledSample, template: SampleTemplate): void {
    const { catalog, repository, projectDeletion, activation } = this.#deps;
    const { projectId, state } = installed;
    if (state === undefined || repository.readProjectState(projectId) !== state) {
      this.#remember({ projectId, release: template.release });
      return;
    }
    const folder = catalog.getProjectRoot(projectId)!;
    const aside = join(dirname(folder), '.sample-project-previous');
    const selected = catalog.getMetadata(activeSessionKey);
    const wasSelected = selected !== undefined && catalog.getSessionActivation(selected)?.projectId === projectId;
    rmSync(aside, { recursive: true, force: true });
    projectDeletion.delete(projectId);
    try {
      renameSync(folder, aside);
      this.#install(template, { activate: wasSelected });
    } catch (error) {
      if (existsSync(aside) && !existsSync(folder)) renameSync(aside, folder);
      this.#remember({ ...installed, projectId: this.#open(folder, wasSelected) });
      throw error;
    } finally {
      if (!wasSelected && selected) activation.activateSession(selected);
    }
    rmSync(aside, { recursive: true, force: true });
  }

  #open(path: string, activate: boolean): string {
    const manifest = readPortableProjectManifest(path);
    if (!manifest) throw new Error('Sample Project directory has no Project');
    const folderInput = { path, name: sampleProjectName };
    return this.#deps.portableProjects.restore({
      name: sampleProjectName,
      folderInput,
      manifest,
      options: { activate },
    }).projectId;
  }

  #installed(): InstalledSample | undefined {
    const stored = this.#deps.catalog.getMetadata(installedKey);
    return stored ? (JSON.parse(stored) as InstalledSample) : undefined;
  }

  #remember(installed: InstalledSample): void {
    this.#deps.catalog.setMetadata(installedKey, JSON.stringify(installed));
  }
}
