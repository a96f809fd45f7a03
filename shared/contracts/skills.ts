import type { AppLocale } from '../copy/locale.js';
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
export interface SkillTexts {
  description: string;
  category?: string;
  categoryTags?: string[];
  howToUse?: string;
  howToUseExamples?: { prompt: string }[];
  locales?: Partial<Record<AppLocale, { displayName?: string; description?: string; category?: string }>>;
  similarSkills?: { id: string; displayName: string; difference: string }[];
}
export interface FeaturedSkill extends SkillMedia, SkillTexts {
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
