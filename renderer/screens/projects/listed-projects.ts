import type { ProjectSummary } from '../../../shared/contracts/workspace.js';
import type { AppLocale } from '../../../shared/copy/locale.js';

export type ProjectOrder = 'updated' | 'name';

/** True when the project lives in a folder that the user chose or can open. */
export function hasProjectFolder(project: ProjectSummary): boolean {
  return Boolean(project.folder?.path);
}

const homeFolder = /^(?:\/(?:home|Users)\/[^/]+|\/root|[a-z]:\\Users\\[^\\]+)(?=[\\/]|$)/i;

/** The path as people write it: from their own folder on. Nothing for a folder that they have never chosen. */
export function shownFolder({ folder }: ProjectSummary): string | undefined {
  return folder?.isManaged ? undefined : folder?.path.replace(homeFolder, '~');
}

/** The projects whose name or folder holds the search text. Equal ones keep the order of the catalog. */
export function listedProjects(
  projects: ProjectSummary[],
  view: { search: string; order: ProjectOrder; locale: AppLocale },
): ProjectSummary[] {
  const query = view.search.trim().toLocaleLowerCase();
  const holdsQuery = (text = '') => text.toLocaleLowerCase().includes(query);
  const { compare } = new Intl.Collator(view.locale);
  return projects
    .filter((project) => {
      const folder = shownFolder(project);
      return [project.name, ...(folder ? [folder, project.folder?.path] : [])].some(holdsQuery);
    })
    .sort((left, right) =>
      view.order === 'name' ? compare(left.name, right.name) : Date.parse(right.updatedAt) - Date.parse(left.updatedAt),
    );
}
