/*
 * Keeps the last list in a closure, next to a revision made of the package root and three
 * modification times. While the revision stays the same, a call costs a few stats and returns the
 * same array to each caller.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { FeaturedSkillSummary } from '../../shared/contracts/skills.js';
import { listFeaturedPackageSkills } from './list-pi-skills.js';
import type { SkillRoots } from './pi-skill-registry.js';
import { activePackageRootDir } from './skill-package-manager.js';

/** Read again when the package has changed: pages get the list with every snapshot. */
export function createFeaturedSkills(roots: SkillRoots): () => FeaturedSkillSummary[] {
  let known: { revision: string; skills: FeaturedSkillSummary[] } | undefined;
  return () => {
    const packageRoot = activePackageRootDir(roots.artifactRoot);
    // A missing entry gives undefined, which JSON writes as null, so its coming or going changes
    // the revision too.
    const times = ['skills', 'catalog/skills.json', 'package.json'].map(
      (name) => statSync(join(packageRoot, name), { throwIfNoEntry: false })?.mtimeMs,
    );
    const revision = JSON.stringify([packageRoot, ...times]);
    if (known?.revision !== revision) known = { revision, skills: listFeaturedPackageSkills(roots) };
    return known.skills;
  };
}
