/*
 * Puts together how a skill is used and which skills resemble it. The skill's own Markdown is read
 * first and the catalog's guidance is spread over it, replacing only the fields that the catalog
 * fills. The same conversion serves the catalog's translations.
 */
import type { SkillGuidance, SkillTexts } from '../../shared/contracts/skills.js';
import { skillCatalogValue, skillSection } from './skill-markdown.js';
import type { ListedSkillGuidance, SkillPackageCatalogEntry } from './skill-package-catalog.js';

const mostSimilarSkills = 3;

/** The guidance as the skill's own file gives it, and the catalog better. */
export function skillGuidance(markdown: string, listed?: SkillPackageCatalogEntry): SkillGuidance {
  const section = skillSection(markdown, 'How to use');
  const examples = textBlocks(section).map((prompt) => ({ prompt }));
  return {
    howToUse: firstParagraph(section),
    ...(examples.length > 0 && { howToUseExamples: examples }),
    similarSkills: similarByName(markdown),
    ...(listed && listedGuidance(listed)),
  };
}

/** The texts of the catalog in each language that it speaks. */
export function localizedSkillTexts({ locales = {} }: SkillPackageCatalogEntry): SkillTexts['locales'] {
  const localized = Object.entries(locales).map(([locale, { howToUse, similarSkills, ...texts }]) => [
    locale,
    { ...texts, ...listedGuidance({ howToUse, similarSkills }) },
  ]);
  return Object.fromEntries(localized);
}

/**
 * A field that the catalog lacks is left out, not set to undefined, which would erase the value
 * from the Markdown once the result is spread over it.
 */
function listedGuidance({ howToUse, similarSkills }: Partial<ListedSkillGuidance>): SkillGuidance {
  return {
    ...(typeof howToUse?.summary === 'string' && { howToUse: introduction(howToUse.summary) }),
    ...(howToUse?.promptExamples?.length && { howToUseExamples: howToUse.promptExamples }),
    ...(similarSkills && { similarSkills: similarSkills.slice(0, mostSimilarSkills) }),
  };
}

/** Summaries may go on with headings and examples, which pages show in their own way. */
function introduction(summary: string): string {
  // "Cuts out people. ## Examples" becomes "Cuts out people."; a summary without headings or code
  // blocks stays whole.
  return summary.split(/\s(?=#{1,6}\s|```)/, 1)[0]!.trim();
}

function firstParagraph(section: string): string | undefined {
  return section.split(/\n\s*\n/).find((paragraph) => paragraph.trim() && !/^\s*(?:#|```)/.test(paragraph));
}

function textBlocks(section: string): string[] {
  return [...section.matchAll(/^```text[ \t]*\n([\s\S]*?)^```/gm)].map(([, text]) => text!.trim()).filter(Boolean);
}

function similarByName(markdown: string): SkillTexts['similarSkills'] {
  // Only names of small letters and digits joined by single hyphens count, so an entry such as
  // `None` drops out. If nothing remains, the result is undefined, not an empty list.
  const names = skillCatalogValue(markdown, 'Similar skills')?.split(',') ?? [];
  const similar = names
    .map((name) => name.trim())
    .filter((name) => /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(name))
    .map((id) => ({
      id,
      displayName: id,
      difference: `Has an adjacent use case to ${id}; choose according to each description's trigger boundary.`,
    }));
  return similar.length > 0 ? similar.slice(0, mostSimilarSkills) : undefined;
}
