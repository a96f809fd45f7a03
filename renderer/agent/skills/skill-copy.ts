import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { featuredSkillCopy } from '../../screens/featured/featured-skill-copy.js';

export interface SkillCopy {
  title: string;
  description: string;
}

/** Skills of the package speak the user's language; all others are shown as their author wrote them. */
export function skillCopy(skill: PiSkillSummary, locale: AppLocale): SkillCopy {
  const { source, name, displayName, description } = skill;
  return source === 'package'
    ? featuredSkillCopy({ ...skill, title: displayName }, locale)
    : { title: name, description };
}

/** The words of a skill in the library. Nobody types its name there, so it has the one that was given it for people. */
export function librarySkillCopy(skill: PiSkillSummary, locale: AppLocale): SkillCopy {
  const { title, description } = skillCopy(skill, locale);
  return { title: (skill.source !== 'package' && skill.displayName) || title, description };
}

/** The tools with which skills are taken in. */
const intakeSkills: ReadonlySet<string> = new Set(['create-custom-skill', 'review-custom-skill']);

export function chosenByHand({ name }: PiSkillSummary): boolean {
  return !intakeSkills.has(name);
}
