import type { PiSkillSummary } from '../../../shared/contracts/skills.js';

/** The categories in the order of the library. They read the same in every language. */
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

/**
 * Official skills by what people use them for: their own category often says how they work. The package is updated by
 * itself, so a name may stand here before its skill has come.
 */
const officialSkills: Readonly<Record<SkillCategory, readonly string[]>> = {
  'Film & Short Drama': [
    'storyboard',
    'generate-video',
    'script-breakdown',
    'shot-list',
    'short-drama-episode',
    'dialogue-scene',
    'camera-moves',
    'seen-from-above',
    'night-from-day',
    'film-trailer',
    'opening-titles',
    'music-video',
  ],
  'Animation & Characters': [
    'character-three-views',
    'character-sheet',
    'expression-sheet',
    'pose-sheet',
    'creature-design',
    'mascot',
    'comic-page',
    'picture-book',
    'pixel-sprites',
    'animated-short',
    'walk-cycle',
  ],
  'Commercial Ads': ['product-ad-video', 'brand-film', 'billboard'],
  'E-Commerce': ['ai-product', 'new-places', 'product-on-model', 'product-details', 'package-mockup', 'shop-banner'],
  'Social Content': [
    'social-post',
    'picture-series',
    'short-video-hook',
    'video-cover',
    'quote-card',
    'recipe-steps',
    'travel-diary',
    'event-invitation',
    'holiday-greeting',
    'livestream-poster',
    'profile-banner',
    'stickers',
  ],
  'Portrait & Fashion': ['pattern-on-cloth'],
  'Graphic Design': [
    'generate-image',
    'poster',
    'logo-sketches',
    'icon-set',
    'infographic',
    'book-cover',
    'still-life',
  ],
  'Editing & Utilities': ['edit-image', 'remove-background'],
};

const categoryOfSkill = new Map(
  skillCategories.flatMap((category) => officialSkills[category].map((name) => [name, category] as const)),
);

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
