import type { PiSkillSummary } from '../../../shared/contracts/skills.js';

/** In the order of the library. They read the same in every language. */
export const skillCategories = [
  'Film & Short Drama',
  'Animation & Characters',
  'Commercial Ads',
  'E-Commerce',
  'Social Content',
  'Portrait & Fashion',
  'Graphic Design',
  'Editing & Utilities',
] as const;

export type SkillCategory = (typeof skillCategories)[number];

/** Official skills whose own category says how they work, not what they are for. */
const categoryOfSkill = new Map<string, SkillCategory>([
  ['storyboard', 'Film & Short Drama'],
  ['generate-video', 'Film & Short Drama'],
  ['ai-product', 'E-Commerce'],
  ['generate-image', 'Graphic Design'],
]);

const categoryOfOwn = new Map<string, SkillCategory>([
  ['Film', 'Film & Short Drama'],
  ['Character', 'Animation & Characters'],
  ['Comic', 'Animation & Characters'],
  ['Commercial Production', 'Commercial Ads'],
  ['Social Media', 'Social Content'],
  ['Portrait', 'Portrait & Fashion'],
  ['Fashion', 'Portrait & Fashion'],
  ['Layout & Design', 'Graphic Design'],
]);

/** Where the library lists an official skill. All others have no category. */
export function skillCategory({
  source,
  name,
  category,
  categoryTags = [],
}: PiSkillSummary): SkillCategory | undefined {
  if (source !== 'package') return undefined;
  // The category comes in the user's language, its tags in English.
  const own = [category, ...categoryTags].flatMap((each) => categoryOfOwn.get(each ?? '') ?? []);
  return categoryOfSkill.get(name) ?? own[0] ?? 'Editing & Utilities';
}
