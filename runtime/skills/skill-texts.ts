import type { SkillTexts } from '../../shared/contracts/skills.js';
import { skillCatalogValue, skillSection } from './skill-markdown.js';
import type { SkillPackageCatalogEntry } from './skill-package-catalog.js';

const mostSimilarSkills = 3;

/** How to ask for a skill, and which others come near it: as the catalog says it, else as its own file does. */
export function skillGuidance(
  markdown: string,
  listed?: SkillPackageCatalogEntry,
): Pick<SkillTexts, 'howToUse' | 'howToUseExamples' | 'similarSkills'> {
  const section = skillSection(markdown, 'How to use');
  const examples = listed?.howToUse.promptExamples ?? textBlocks(section).map((prompt) => ({ prompt }));
  return {
    howToUse: listed ? introduction(listed.howToUse.summary) : firstParagraph(section),
    ...(examples.length > 0 && { howToUseExamples: examples }),
    similarSkills: (listed?.similarSkills ?? similarByName(markdown))?.slice(0, mostSimilarSkills),
  };
}

/** Summaries may go on with headings and examples, which pages show in their own way. */
function introduction(summary: string): string {
  return summary.split(/\s(?=#{1,6}\s|```)/, 1)[0]!.trim();
}

function firstParagraph(section: string): string | undefined {
  return section.split(/\n\s*\n/).find((paragraph) => paragraph.trim() && !/^\s*(?:#|```)/.test(paragraph));
}

function textBlocks(section: string): string[] {
  return [...section.matchAll(/^```text[ \t]*\n([\s\S]*?)^```/gm)].map(([, text]) => text!.trim()).filter(Boolean);
}

function similarByName(markdown: string): SkillTexts['similarSkills'] {
  const names = skillCatalogValue(markdown, 'Similar skills')?.split(',') ?? [];
  const similar = names
    .map((name) => name.trim())
    .filter((name) => /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(name))
    .map((id) => ({
      id,
      displayName: id,
      difference: `Has an adjacent use case to ${id}; choose according to each description's trigger boundary.`,
    }));
  return similar.length > 0 ? similar : undefined;
}
