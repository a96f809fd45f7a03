import { rmSync } from 'node:fs';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { readPortableProjectManifest } from '../../project-folder/portable-manifests.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import type { WorkspaceCreationService } from '../workspace/workspace-creation-service.js';
import type { PortableProjects } from '../workspace/workspace-neighbours.js';
import { SAMPLE_PROJECT_FOLDER_NAME, sampleVevaviTitles } from './sample-project.js';
import { installSampleProjectTemplate, type SampleTemplate } from './sample-template.js';
import { findSeededPictures, type SampleVevaviSeeder } from './sample-vevavi-seeder.js';
import { seededVevavies } from './seeded-vevavies.js';

export interface SampleProjectMakerDependencies {
  catalog: Pick<WorkspaceCatalogRepository, 'insertProject' | 'findProjectIdByFolderPath'>;
  unitOfWork: UnitOfWork;
  creation: Pick<WorkspaceCreationService, 'createVevaviRecords'>;
  portableProjects: Pick<PortableProjects, 'restore'>;
  seeder: SampleVevaviSeeder;
  now: () => string;
  createId: () => string;
}

/** Makes the sample project of what the application has brought along. Each operation gives the id of the project. */
export class SampleProjectMaker {
  readonly #deps: SampleProjectMakerDependencies;

  constructor(deps: SampleProjectMakerDependencies) {
    this.#deps = deps;
  }

  /** Installs the sample in a folder of its own. An abandoned folder of the sample is opened as it is. */
  restorePackagedSampleProject(
    template: SampleTemplate,
    managedProjectsRoot: string,
    activate: boolean,
  ): { projectId: string; isNew: boolean } {
    const isTaken = (path: string) => this.#deps.catalog.findProjectIdByFolderPath(path) !== undefined;
    const { path, isNew } = installSampleProjectTemplate(template, managedProjectsRoot, isTaken);
    try {
      return { projectId: this.open(path, activate), isNew };
    } catch (error) {
      // Our own copy, which nobody has seen.
      if (isNew && !isTaken(path)) rmSync(path, { recursive: true, force: true });
      throw error;
    }
  }

  open(path: string, activate: boolean): string {
    const manifest = readPortableProjectManifest(path);
    if (!manifest) throw new Error('Sample Project directory has no Project');
    const folderInput = { path, name: SAMPLE_PROJECT_FOLDER_NAME };
    return this.#deps.portableProjects.restore({
      name: SAMPLE_PROJECT_FOLDER_NAME,
      folderInput,
      manifest,
      options: { activate },
    }).projectId;
  }

  /** Makes a sample without a folder. Its canvases are empty where the application has no pictures for them. */
  createEmptySampleProject(picturesRoot: string, activate: boolean): string {
    const { catalog, unitOfWork, creation, seeder, now, createId } = this.#deps;
    const projectId = createId();
    unitOfWork.run(() => {
      catalog.insertProject({ id: projectId, name: SAMPLE_PROJECT_FOLDER_NAME, createdAt: now() });
      for (const [index, title] of sampleVevaviTitles.entries()) {
        const created = creation.createVevaviRecords(title, projectId, { activate: activate && index === 0 });
        const vevavi = seededVevavies.find((seeded) => seeded.title === title);
        const pictures = vevavi && findSeededPictures(picturesRoot, vevavi);
        if (pictures) seeder.seedVevavi(created, vevavi, pictures);
      }
    });
    return projectId;
  }
}
