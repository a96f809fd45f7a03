/*
 * Makes a temporary tree of empty skill folders and hands back the roots, the places and helpers
 * that write into them. It must be called while a test runs, because the removal of the tree is
 * registered with that test.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { SkillRoots } from './pi-skill-registry.js';

/** For tests: the folders in which skills are looked for, with a downloaded package that holds none. */
export function createSkillFolders() {
  // The real path is needed because the temporary folder may itself lie behind a link, as on
  // macOS, and tests compare against canonical paths.
  const folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-skills-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const roots: SkillRoots = {
    cwd: join(folder, 'project'),
    repoRoot: join(folder, 'application'),
    artifactRoot: join(folder, 'artifacts'),
  };
  const packageRoot = join(roots.artifactRoot, 'ambrel-skill-package');
  const places = {
    'project-pi': join(roots.cwd, '.pi/skills'),
    'project-agents': join(roots.cwd, '.agents/skills'),
    custom: join(roots.artifactRoot, 'pi-agent/skills'),
    package: join(packageRoot, 'skills'),
    app: join(roots.repoRoot, 'resources/app-agent-skills'),
    elsewhere: join(folder, 'elsewhere'),
  };
  // An existing skills folder is enough for the package to count as downloaded. The catalog folder
  // stays empty, so the catalog reads as one without entries.
  for (const place of [...Object.values(places), join(packageRoot, 'catalog')]) mkdirSync(place, { recursive: true });

  const write = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
    return path;
  };
  // Adding a skill twice overwrites its file. The description is written as a JSON string, which
  // YAML also reads, so colons and quotes in it do no harm.
  return {
    roots,
    places,
    packageRoot,
    folder,
    write,
    /** `head` goes into the front matter, `catalog` into the section by which the skill is listed. */
    addSkill: (
      place: keyof typeof places,
      name: string,
      { head = '', catalog = '', description = `Does ${name}.` } = {},
    ) =>
      write(
        join(places[place], name, 'SKILL.md'),
        `---\nname: ${name}\ndescription: ${JSON.stringify(description)}\n${head}\n---\n\n## Catalog\n\n${catalog}\n\n## How to use\n`,
      ),
  };
}
