import type { FeaturedSkillSummary, PiSkillSummary, SkillPackageStatus } from '../../shared/contracts/skills.js';

/** The skills on this machine, and the package of them that the application keeps up to date. */
export interface InstalledSkills {
  /** The skills that an agent finds that works in the folder. */
  list(workingDirectory: string): PiSkillSummary[];
  featured(): FeaturedSkillSummary[];
  packageStatus(): SkillPackageStatus;
  checkPackage(): Promise<SkillPackageStatus>;
  /** Tells pages itself when it has installed another version. */
  updatePackage(): Promise<SkillPackageStatus>;
}
