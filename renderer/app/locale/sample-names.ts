import type { MessageKey } from './message-catalog.js';
import type { Translate } from './translate.js';

/**
 * What the canvases of the sample project are called. Their stored names are the same in every language, because pages and skills
 * find them by these.
 */
const vevaviNames: ReadonlyMap<string, MessageKey> = new Map([
  ['Product Ad Video', 'sample.adVideo'],
  ['Product Scenes', 'sample.scenes'],
  ['Casting', 'sample.casting'],
  ['Storyboard', 'sample.storyboard'],
  ['Tidy the canvas', 'sample.tidy'],
]);

/** The runtime keeps a project of this name with the canvases of the workflows. */
export const isSampleProjectName = (name: string): boolean => name.trim() === 'Sample Workflows';

export const shownProjectName = (name: string, t: Translate): string =>
  isSampleProjectName(name) ? t('sample.project') : name;

export function shownVevaviTitle(title: string, projectName: string, t: Translate): string {
  const key = isSampleProjectName(projectName) ? vevaviNames.get(title) : undefined;
  return key ? t(key) : title;
}
