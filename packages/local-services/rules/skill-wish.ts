import type { Goal } from './goal.js';

/** What the official skills are for. With others the words alone decide. */
const goalsOfSkills: Readonly<Record<string, Goal>> = {
  'generate-image': 'picture',
  'edit-image': 'edit',
  'ai-product': 'edit',
  'generate-video': 'clip',
  storyboard: 'film',
  'organize-vevavi': 'arrange',
};

/** "/skill:generate-image A fox" wants a picture, of a fox. */
export function readSkillWish(words: string): { said: string; goal?: Goal } {
  const [token, name = ''] = /\/skill:([\w-]+)\s*/.exec(words) ?? [];
  const goal = Object.hasOwn(goalsOfSkills, name) ? goalsOfSkills[name] : undefined;
  if (!token || !goal) return { said: words };
  return { said: words.replace(token, '').trim() || name.replaceAll('-', ' '), goal };
}
