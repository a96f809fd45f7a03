import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { featuredSkillCopy } from '../../screens/featured/featured-skill-copy.js';

/** Skills of the package speak the user's language; all others are shown as their author wrote them. */
export function skillCopy(skill: PiSkillSummary, locale: AppLocale): { title: string; description: string } {
  const { source, name, displayName, description } = skill;
  return source === 'package'
    ? featuredSkillCopy({ ...skill, title: displayName }, locale)
    : { title: name, description };
}
