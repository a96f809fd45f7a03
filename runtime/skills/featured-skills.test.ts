/*
 * Follows the featured list through its life: read while the artifact root is still empty, handed
 * out again unchanged, then read anew once a changed package has been copied there.
 */
import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { createFeaturedSkills } from './featured-skills.js';

const carried = 'assets/ambrel-skill-package';

test('the home page gets the featured skills of the package, and others after an update', () => {
  const artifactRoot = temporaryFolder();
  const packageRoot = join(artifactRoot, 'ambrel-skill-package');
  const featured = createFeaturedSkills({ cwd: artifactRoot, repoRoot: artifactRoot, artifactRoot });
  const before = featured();
  expect(before).toContainEqual(
    expect.objectContaining({
      name: 'storyboard',
      title: 'Storyboard',
      cover: expect.stringMatching(/^https:.*\/coverImage\/storyboard\.webp\?packageVersion=/),
    }),
  );
  // `toBe` compares identity: with the same revision the very same array comes back.
  expect(featured()).toBe(before);
  for (const { name } of before) expect(existsSync(join(carried, 'covers', `${name}.webp`))).toBe(true);

  cpSync(carried, packageRoot, { recursive: true });
  const catalog = join(packageRoot, 'catalog/skills.json');
  const change = (text: string) => text.replaceAll('"displayName": "Storyboard"', '"displayName": "Shots"');
  writeFileSync(catalog, change(readFileSync(catalog, 'utf8')));
  // The copied package gives another revision, so the next call drops the kept list and finds the
  // new name in the catalog.
  expect(featured().map(({ title }) => title)).toContain('Shots');
});
