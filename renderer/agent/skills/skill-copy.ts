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
    : { title: displayName || name, description };
}

/** The tools with which skills are taken in. */
const intakeSkills: ReadonlySet<string> = new Set(['create-custom-skill', 'review-custom-skill']);

export function chosenByHand({ name }: PiSkillSummary): boolean {
  return !intakeSkills.has(name);
}
