/*
 * Holds the shapes in which skills and the updates of components are reported. The summaries of
 * featured and installed skills share their media and texts through the base interfaces, so a
 * field added there reaches both.
 */
import type { AppLocale } from '../copy/locale.js';

/**
 * For the skill package and the command line, an error takes the place of the version. The music
 * package keeps its error beside `installed`, so both can be told at once.
 */
export interface ComponentUpdateSnapshot {
  checking: boolean;
  checkedAt?: string;
  skillPackage?: { version?: string; updated?: boolean } | { error: string };
  cli?: { version: string; updated: boolean } | { error: string };
  musicPackage: {
    installed: boolean;
    version?: string;
    installing?: boolean;
    checkedAt?: string;
    updated?: boolean;
    error?: string;
    progress?: { phase: 'preparing' | 'downloading' | 'installing'; downloadedBytes?: number; totalBytes?: number };
  };
}

export interface SkillPackageStatus {
  version?: string;
  latestVersion?: string;
  updateAvailable?: boolean;
  lastCheckedAt?: string;
  updating: boolean;
  updated?: boolean;
  error?: string;
}

export interface SkillMedia {
  cover?: string;
  coverImage?: string;
  coverMotion?: string;
  sourceImages?: string[];
  sourceCovers?: string[];
}

/** How to ask for a skill, and which others come near it. */
export interface SkillGuidance {
  howToUse?: string;
  howToUseExamples?: { prompt: string }[];
  similarSkills?: { id: string; displayName: string; difference: string }[];
}

/**
 * Each locale may give a part of the texts, so a reader has to expect any field of it to be
 * absent.
 */
export interface SkillTexts extends SkillGuidance {
  description: string;
  category?: string;
  categoryTags?: string[];
  locales?: Partial<
    Record<AppLocale, SkillGuidance & { displayName?: string; description?: string; category?: string }>
  >;
}

export interface FeaturedSkillSummary extends SkillMedia, SkillTexts {
  name: string;
  title: string;
}

export interface PiSkillSummary extends SkillMedia, SkillTexts {
  id: string;
  name: string;
  displayName?: string;
  source: 'package' | 'app' | 'custom' | 'project';
  locationLabel: string;
}
