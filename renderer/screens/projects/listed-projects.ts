import type { ProjectSummary } from '../../../shared/contracts/workspace.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { holdsWords } from '../../../shared/values/find-words.js';
import { shownProjectName } from '../../app/locale/sample-names.js';
import { translate } from '../../app/locale/translate.js';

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

/** The projects whose name or folder holds the searched words. Equal ones keep the order of the catalog. */
export function listedProjects(
  projects: ProjectSummary[],
  view: { search: string; order: ProjectOrder; locale: AppLocale },
): ProjectSummary[] {
  const query = view.search.trim();
  const { compare } = new Intl.Collator(view.locale, { numeric: true });
  const nameOf = ({ name }: ProjectSummary) => shownProjectName(name, (key) => translate(view.locale, key));
  return projects
    .filter((project) => {
      const folder = shownFolder(project);
      const texts = [nameOf(project), project.name, ...(folder ? [folder, project.folder?.path] : [])];
      return holdsWords(query, texts.join('\n'));
    })
    .sort((left, right) =>
      view.order === 'name'
        ? compare(nameOf(left), nameOf(right))
        : Date.parse(right.updatedAt) - Date.parse(left.updatedAt),
    );
}
