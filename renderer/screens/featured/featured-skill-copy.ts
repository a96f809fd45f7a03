import type { FeaturedSkillSummary } from '../../../shared/contracts/skills.js';
import type { AppLocale } from '../../../shared/copy/locale.js';

/** What a skill of the package is called, in the user's language where it has a name there. */
export function featuredSkillCopy(
  skill: { name: string; title?: string; description: string; locales?: FeaturedSkillSummary['locales'] },
  locale: AppLocale = 'zh-CN',
): { title: string; description: string } {
  const own = skill.locales?.[locale];
  return {
    title: own?.displayName || skill.title || humanName(skill.name),
    description: own?.description || skill.description,
  };
}

function humanName(name: string): string {
  const words = name.replace(/[-_]+/g, ' ').trim();
  return words ? words.charAt(0).toUpperCase() + words.slice(1) : name;
}

/** The package gives skills without a picture of their own a placeholder. */
export function hasCustomSkillCover(cover?: string): boolean {
  return Boolean(cover) && !/\/default-skill\.svg(?:[?#]|$)/i.test(cover ?? '');
}
