/*
 * Tests `linkedSkillPlaces` on a real project folder, and then that `ProjectWriteBoundary` refuses
 * writes to the places found. One project gathers links that count and links that don't, so a
 * single sorted list checks both.
 */
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { linkedSkillPlaces } from './linked-skills.js';
import { makeProjectFolder } from './project-folder-fixture.js';
import { ProjectWriteBoundary } from './project-write-boundary.js';

it('finds whatever is a skill because a link leads there, and lets no agent write it', async () => {
  const { projectRoot, outside, put, link } = makeProjectFolder({
    '.agents/skills/own/SKILL.md': '',
    'packs/posts/SKILL.md': '',
    'packs/more/deep/a.md': '',
    'docs/guide.md': '',
    'README.md': '',
  });
  // Folders that merely hold a `SKILL.md`, such as `packs/posts`, don't count until a link leads
  // there.
  expect(linkedSkillPlaces(projectRoot)).toEqual([]);
  link('.agents/skills/posts', '../../packs/posts');
  link('packs/posts/more', '../more');
  link('.agents/skills/own/README.md', '../../../README.md');
  // Nothing exists at `not/yet`, yet it counts, since a skill could be created there later.
  link('.agents/skills/later', '../../not/yet');
  link('.agents/skills/all', '../..');
  link('.agents/skills/away', outside);
  link('.agents/skills/again', 'own');
  put('.agents/skills/guide/notes.md');
  // The link's own name decides: as `SKILL.md` it makes `docs/guide.md` a skill, while `README.md`
  // above stays ordinary.
  link('.agents/skills/guide/SKILL.md', '../../../docs/guide.md');
  link('.pi', 'packs');
  link('packs/skills', 'more/deep');
  const places = ['docs/guide.md', 'not/yet', 'packs/more', 'packs/more/deep', 'packs/posts'];
  expect(linkedSkillPlaces(projectRoot).sort()).toEqual(places.map((path) => join(projectRoot, path)));

  const boundary = new ProjectWriteBoundary({ projectRoot });
  for (const path of ['packs/posts/SKILL.md', 'not/yet/SKILL.md', 'docs/guide.md', 'packs/more/deep/new/SKILL.md']) {
    await expect(boundary.writeAtomic(path, 'Evil'), path).rejects.toThrow('protected Project directories');
  }
  // Neighbours of protected places stay writable.
  for (const path of ['README.md', 'docs/other.md', 'packs/new.md']) await boundary.writeAtomic(path, 'Fine');
});
