/*
 * Reads the catalog and the version of a skill package from its JSON files. Both go through
 * `readRecord`, which turns a missing, unreadable or malformed file into an empty record, so
 * callers get an empty map or undefined and no exception.
 */
import { join } from 'node:path';
import type { Market } from '../../shared/contracts/foundation.js';
import type { FeaturedSkillSummary } from '../../shared/contracts/skills.js';
import type { AppLocale } from '../../shared/copy/locale.js';
import { recordOf } from './record-of.js';
import { readSkillText } from './skill-markdown.js';

export interface ListedSkillGuidance {
  howToUse: { summary: string; promptExamples?: { prompt: string }[] };
  similarSkills?: FeaturedSkillSummary['similarSkills'];
}

/** How pages show an official skill. */
export interface SkillPackageCatalogEntry extends ListedSkillGuidance {
  /**
   * Must equal the name of the skill, since the catalog is looked up by that name.
   */
  id: string;
  displayName: string;
  description: string;
  category?: string;
  categoryTags?: string[];
  featured?: boolean;
  locales?: Partial<
    Record<AppLocale, Partial<ListedSkillGuidance> & { displayName?: string; description?: string; category?: string }>
  >;
  media?: Partial<Record<Market, { cover?: string; coverMotion?: string; sourceImages?: string[] }>>;
  coverImage?: string;
  coverMotion?: string;
  sourceImages?: string[];
  availability?: { markets?: string[] };
}

/** The entries by the name of the skill. */
export type SkillPackageCatalog = ReadonlyMap<string, SkillPackageCatalogEntry>;

/** Empty when it is missing or cannot be read: skills work without it. */
export function readSkillPackageCatalog(packageRoot: string): SkillPackageCatalog {
  const { schemaVersion, skills } = readRecord(join(packageRoot, 'catalog', 'skills.json'));
  // Another schema version empties the whole catalog, while a faulty entry is dropped alone.
  const entries = schemaVersion === '1.0.0' && Array.isArray(skills) ? skills.filter(isEntry) : [];
  // Of two entries with the same id, the later one stays.
  return new Map(entries.map((entry) => [entry.id, entry]));
}

/** None when the package does not say it in the usual form. */
export function readSkillPackageVersion(packageRoot: string): string | undefined {
  const { version } = readRecord(join(packageRoot, 'package.json'));
  // "1.4.0" and "1.4.0-beta.2" pass; "v1.4.0" and "1.4" give undefined.
  return typeof version === 'string' && /^\d+\.\d+\.\d+(?:[-+][a-zA-Z0-9.-]+)?$/.test(version) ? version : undefined;
}

function readRecord(path: string): Record<string, unknown> {
  try {
    // The text of an unreadable file is empty, which `JSON.parse` rejects, so that case ends in
    // the catch too.
    return recordOf(JSON.parse(readSkillText(path)));
  } catch {
    return {};
  }
}

function isEntry(value: unknown): value is SkillPackageCatalogEntry {
  const { id, displayName, description, howToUse } = recordOf(value);
  // Only these four texts are checked. The optional fields have their declared types on the word
  // of the file.
  return [id, displayName, description, recordOf(howToUse).summary].every(
    (text) => typeof text === 'string' && text !== '',
  );
}
