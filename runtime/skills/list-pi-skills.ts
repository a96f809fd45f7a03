/*
 * Turns registry entries into the summaries that pages show. Both lists take one path: a registry
 * snapshot, a filter by visibility, the catalog entry for skills of the package, a filter by
 * market, and `summaryOf`, which merges texts and pictures. Most texts fall back from the locale
 * to the catalog and then to the skill itself. Market and locale are read from `skillDiscovery`
 * during the call, and nothing is kept between calls.
 */
import type { FeaturedSkillSummary, PiSkillSummary } from '../../shared/contracts/skills.js';
import {
  buildPiSkillRegistrySnapshot,
  type PiSkillRegistryEntry,
  type PiSkillRegistrySnapshot,
  type SkillRoots,
} from './pi-skill-registry.js';
import { skillDiscovery } from './skill-discovery.js';
import { readSkillText, skillCatalogValue, skillMarkdownCategories } from './skill-markdown.js';
import { type ListedSkillMedia, skillMedia } from './skill-media.js';
import { readSkillPackageVersion, type SkillPackageCatalogEntry } from './skill-package-catalog.js';
import { localizedSkillTexts, skillGuidance } from './skill-texts.js';

/**
 * Has no label for project skills, as `summaryOf` shows their folder instead.
 */
const locationLabels = {
  package: 'Ambrel Skill Package',
  app: 'Ambrel App',
  custom: 'Local Custom Skill',
} as const;

/** The skills that a user can choose for an agent that works in the folder. */
export function listPiSkills(roots: SkillRoots): PiSkillSummary[] {
  const snapshot = buildPiSkillRegistrySnapshot(roots);
  // Read from the package root of the snapshot, so that the version in picture addresses belongs
  // to the package whose skills are listed.
  const version = readSkillPackageVersion(snapshot.packageRoot);
  return snapshot.entries
    .filter(({ visibility }) => visibility === 'public')
    .map((entry) => ({ entry, listed: catalogEntry(snapshot, entry) }))
    .filter(({ listed }) => isAvailable(listed))
    .map(({ entry, listed }) => summaryOf(entry, listed, version));
}

/**
 * Lists the skills with which the home page invites to try something, under the names that they have in every market.
 */
export function listFeaturedPackageSkills(roots: SkillRoots): FeaturedSkillSummary[] {
  const snapshot = buildPiSkillRegistrySnapshot(roots);
  const version = readSkillPackageVersion(snapshot.packageRoot);
  return snapshot.entries
    .filter(({ source, visibility }) => source === 'package' && visibility === 'public')
    .map((entry) => ({ entry, listed: catalogEntry(snapshot, entry) }))
    .filter(({ entry, listed }) => isAvailable(listed) && isFeatured(entry, listed))
    .map(({ entry, listed }) => {
      // Takes out what a featured summary does not carry. `displayName` goes too, since `title`
      // replaces it.
      const { id: _, source: __, locationLabel: ___, displayName, ...skill } = summaryOf(entry, listed, version);
      // The catalog's own name comes first because `displayName` may already be translated: for an
      // entry `Draw` with the zh-CN name `画画`, the title stays `Draw`.
      const title = listed?.displayName ?? displayName ?? skill.name;
      if (listed) return { ...skill, title };
      // The other description tells an agent when to use the skill.
      const shown = skillCatalogValue(readSkillText(entry.skill.filePath), 'Short description');
      return { ...skill, title, description: shown ?? skill.description };
    })
    .sort((left, right) => left.title.localeCompare(right.title, 'zh-CN'));
}

function isFeatured({ skill }: PiSkillRegistryEntry, listed: SkillPackageCatalogEntry | undefined): boolean {
  // Either side is enough. The catalog needs a real `true`, the skill a `Yes` in any letter case,
  // and a `false` in the catalog does not overrule the skill.
  return (
    listed?.featured === true || skillCatalogValue(readSkillText(skill.filePath), 'Featured')?.toLowerCase() === 'yes'
  );
}

/** Only what the package says of its own skills counts: another one may have the name of one of them. */
function catalogEntry({ catalog }: PiSkillRegistrySnapshot, { source, skill }: PiSkillRegistryEntry) {
  return source === 'package' ? catalog.get(skill.name) : undefined;
}

function isAvailable(listed: SkillPackageCatalogEntry | undefined): boolean {
  // No catalog entry, no availability and an empty list all mean every market, so skills from
  // outside the package always pass.
  const markets = listed?.availability?.markets ?? [];
  return markets.length === 0 || markets.includes(skillDiscovery().market);
}

/**
 * Merges the skill file with its catalog entry, if there is one. Only null or undefined lets the
 * next source in a chain speak.
 */
function summaryOf(
  { source, skill }: PiSkillRegistryEntry,
  listed: SkillPackageCatalogEntry | undefined,
  packageVersion: string | undefined,
): PiSkillSummary {
  const { name, filePath, baseDir } = skill;
  const { locale } = skillDiscovery();
  const markdown = readSkillText(filePath);
  const localized = listed?.locales?.[locale];
  // Fills both fields where the catalog is silent: `Film, Work` gives the category `Film` and both
  // words as tags.
  const categories = skillMarkdownCategories(markdown);
  // Translations and pictures are for package skills alone. For other sources the condition is
  // `false`, which spreads to nothing.
  return {
    id: filePath,
    name,
    source,
    locationLabel: source === 'project' ? baseDir : locationLabels[source],
    displayName: localized?.displayName ?? listed?.displayName ?? skillCatalogValue(markdown, 'Display name'),
    description: localized?.description ?? listed?.description ?? skill.description,
    category: localized?.category ?? listed?.category ?? categories?.[0],
    categoryTags: listed?.categoryTags ?? categories,
    ...skillGuidance(markdown, listed),
    ...(source === 'package' && {
      locales: listed && localizedSkillTexts(listed),
      ...skillMedia(name, listedMedia(markdown, listed), packageVersion),
    }),
  };
}

/**
 * Chooses for each member on its own, not for the block as a whole: a market that gives only
 * `coverMotion` still gets its cover from the general entry, or else from the skill. Source images
 * come from the catalog only.
 */
function listedMedia(markdown: string, listed?: SkillPackageCatalogEntry): ListedSkillMedia {
  const ofMarket = listed?.media?.[skillDiscovery().market];
  return {
    cover: ofMarket?.cover ?? listed?.coverImage ?? skillCatalogValue(markdown, 'Cover image'),
    coverMotion: ofMarket?.coverMotion ?? listed?.coverMotion ?? skillCatalogValue(markdown, 'Cover motion'),
    sourceImages: ofMarket?.sourceImages ?? listed?.sourceImages,
  };
}
