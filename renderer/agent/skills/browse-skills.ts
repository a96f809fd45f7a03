/*
 * Filters the skill library by the chosen view, category and search text. browseSkills first asks
 * whether a skill belongs to the view, then whether its searched text holds the words. The given
 * order is kept, so sorting is up to the caller.
 */
import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { holdsWords } from '../../../shared/values/find-words.js';
import { type SkillCategory, skillCategory } from './skill-categories.js';
import { skillCopy } from './skill-copy.js';

/** What the user looks at in the library. A category narrows only the view of all skills. */
export interface SkillBrowsing {
  view: 'skills' | 'favorites' | 'custom';
  category: 'all' | 'featured' | SkillCategory;
  search: string;
}

export interface ListedSkills {
  skills: PiSkillSummary[];
  /**
   * Both sets hold skill names, not ids.
   */
  featured: ReadonlySet<string>;
  favorites: ReadonlySet<string>;
}

export function browseSkills(
  { skills, featured, favorites }: ListedSkills,
  { view, category, search }: SkillBrowsing,
  locale: AppLocale,
): PiSkillSummary[] {
  // "featured" is looked up in the set, as it is no category that skillCategory decides.
  const isInCategory = (skill: PiSkillSummary) =>
    category === 'all' || (category === 'featured' ? featured.has(skill.name) : skillCategory(skill) === category);
  const isInView = (skill: PiSkillSummary) => {
    if (view === 'favorites') return favorites.has(skill.name);
    return view === 'custom' ? skill.source === 'custom' : isInCategory(skill);
  };
  return skills.filter((skill) => isInView(skill) && holdsWords(search.trim(), searchedText(skill, locale)));
}

/**
 * Holds the skill's own wording and its copy for the locale, so a search in either finds it.
 */
function searchedText(skill: PiSkillSummary, locale: AppLocale): string {
  const { title, description } = skillCopy(skill, locale);
  return [skill.name, skill.displayName, skill.description, title, description].join(' ');
}
