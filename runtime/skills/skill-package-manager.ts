/*
 * Finds the folder of the official skills and checks that a package holds what the application
 * needs. The search takes the copy below the artifact root if there is one, and otherwise climbs
 * from the program's own folder. The check goes from the manifest to the declared resources, the
 * checking program, the catalog and the skills, and throws at the first thing that fails. Both use
 * the same package name, once as a folder and once as the name in the manifest.
 */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, isAbsolute, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { loadSkills } from '../../packages/agent-loop/load-skills.js';
import { isNativePathInside } from '../../platform/native-path.js';
import { recordOf } from './record-of.js';
import { readSkillPackageCatalog } from './skill-package-catalog.js';

export const skillPackageName = 'ambrel-skill-package';
const defaultResources = ['skills', 'catalog/skills.json', 'LICENSE'];

/** The official skills: those of a newer package that was downloaded, else those that the application carries. */
export function activePackageSkillsDir(artifactRoot: string, programFolder = ownFolder): string {
  // The existence of the folder decides; no versions are compared here.
  const downloaded = join(artifactRoot, skillPackageName, 'skills');
  const skillsDir = existsSync(downloaded) ? downloaded : bundledSkillsDir(programFolder);
  if (skillsDir === undefined) throw new Error('Bundled Ambrel Skill Package is unavailable');
  return skillsDir;
}

/** The folder with the skills and what they share: guides, workflows and the catalog. */
export function activePackageRootDir(artifactRoot: string): string {
  return dirname(activePackageSkillsDir(artifactRoot));
}

/**
 * Stands below its use as a default value, which works because defaults are evaluated at the call,
 * after the module has loaded.
 */
const ownFolder = dirname(fileURLToPath(import.meta.url));

/** Above the program: in its resources in a release, among the assets of the project in development. */
function bundledSkillsDir(programFolder: string): string | undefined {
  // The nearest level wins, and on each level "resources" comes before "assets". From /a/b, both
  // are tried in /a/b, then in /a, then in /.
  const found = ['resources', 'assets']
    .map((place) => join(programFolder, place, skillPackageName, 'skills'))
    .find((skillsDir) => existsSync(skillsDir));
  // The topmost folder is its own parent, which ends the climb with undefined.
  const parent = dirname(programFolder);
  return found ?? (parent === programFolder ? undefined : bundledSkillsDir(parent));
}

/** What the application needs of a package. Fails unless all of it is there. */
export function validateSkillPackageRuntimeResources(packageRoot: string, expectedVersion?: string): string[] {
  // Read directly and not through `readSkillText`, so a missing or malformed manifest throws.
  const manifest = recordOf(JSON.parse(readFileSync(join(packageRoot, 'package.json'), 'utf8')));
  if (manifest.name !== skillPackageName || (expectedVersion !== undefined && manifest.version !== expectedVersion)) {
    throw new Error('npm Skill Package manifest does not match registry metadata');
  }
  const resources = runtimeResources(manifest.ambrelDesktop);
  for (const resource of resources) {
    const path = join(packageRoot, resource);
    // The name itself must be tested for being absolute, because `join` hides that: "/data" joined
    // to "/pkg" gives "/pkg/data", which lies inside.
    if (!resource || isAbsolute(resource) || !isNativePathInside(packageRoot, path, { allowRoot: false })) {
      throw new Error(`npm Skill Package Desktop runtime resource path is invalid: ${resource}`);
    }
    if (!existsSync(path)) throw new Error(`npm Skill Package is missing runtime resource: ${resource}`);
  }
  // Required even if the manifest does not list it among its resources.
  if (!existsSync(skillChecker(join(packageRoot, 'skills')))) {
    throw new Error('npm Skill Package is missing the check for skills of users');
  }
  // The catalog reader never throws for a bad file, so an empty map is the only sign of one.
  if (readSkillPackageCatalog(packageRoot).size === 0) throw new Error('npm Skill Package catalog cannot be read');
  if (!holdsSkill(join(packageRoot, 'skills'))) throw new Error('npm Skill Package contains no readable Skill');
  return resources;
}

/** The program that looks at the form of a skill. */
export function skillChecker(skillsDir: string): string {
  return join(skillsDir, 'create-custom-skill', 'scripts', 'check-custom-skill.mjs');
}

function holdsSkill(skillsDir: string): boolean {
  // Without the defaults, only skills of this package can satisfy the check.
  const folders = { cwd: dirname(skillsDir), agentDir: skillsDir, skillPaths: [skillsDir] };
  return loadSkills({ ...folders, includeDefaults: false }).length > 0;
}

function runtimeResources(declared: unknown): string[] {
  // Only a missing declaration gets the defaults. A null goes on and fails below.
  if (declared === undefined) return defaultResources;
  const { schemaVersion, runtimeResources: resources } = recordOf(declared);
  // An empty list is refused, since the loop over the resources would then check nothing.
  const isList =
    Array.isArray(resources) && resources.length > 0 && resources.every((name) => typeof name === 'string');
  if (schemaVersion !== 1 || !isList) {
    throw new Error('npm Skill Package Desktop runtime resource manifest is invalid');
  }
  return resources;
}
