/*
 * Checks which skills the registry picks and which folder it gives for running scripts, using real
 * files and links. Each test makes its own folders with `createSkillFolders`, writes skills into
 * them and then builds a snapshot. A snapshot reads the disk at each call, so a test may change
 * files between two calls. The skill discovery settings are shared by the module, so a test that
 * changes them has to put them back.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { buildPiSkillRegistrySnapshot, resolvePiSkillExecutionTarget } from './pi-skill-registry.js';
import { configureSkillDiscovery, skillDiscovery } from './skill-discovery.js';
import { createSkillFolders } from './skill-folders-fixture.js';
import { piSkillPathAliases } from './skill-path-aliases.js';

it('takes the most particular skill of each name, unless the system protects it', () => {
  const { roots, addSkill } = createSkillFolders();
  addSkill('package', 'ordinary');
  // The claim to be a system skill counts only for official sources, so this one is expected to be
  // public. It still wins over the package by the order of sources.
  addSkill('custom', 'ordinary', { catalog: '- Visibility: system' });
  // Capitals and extra spaces do not matter: the label is compared in lower case, and the value is
  // trimmed and lowered.
  addSkill('package', 'protected', { catalog: '- visibility:  System' });
  addSkill('project-pi', 'protected');
  // A retired name, so it appears neither among the entries nor among the collisions.
  addSkill('app', 'ambrel-router');
  const { entries, collisions } = buildPiSkillRegistrySnapshot(roots);
  expect(entries.map(({ qualifiedId, visibility, writable }) => [qualifiedId, visibility, writable])).toEqual([
    ['package:protected', 'system', false],
    ['custom:ordinary', 'public', true],
  ]);
  expect(collisions.map(({ winner, loser }) => [winner.qualifiedId, loser.qualifiedId])).toEqual([
    ['package:protected', 'project-pi:protected'],
    ['custom:ordinary', 'package:ordinary'],
  ]);
});

it('takes a skill that is reached in two ways for one', () => {
  const { roots, places, addSkill } = createSkillFolders();
  // The folder is linked, not the file. Both paths have the same canonical file, so the second is
  // passed over before names are compared and no collision is recorded.
  symlinkSync(dirname(addSkill('custom', 'drawing')), join(places['project-pi'], 'drawing'));
  const { entries, collisions } = buildPiSkillRegistrySnapshot(roots);
  expect([entries.map(({ qualifiedId }) => qualifiedId), collisions]).toEqual([['project-pi:drawing'], []]);
});

it('sees at once what has changed on disk', () => {
  const { roots, addSkill } = createSkillFolders();
  const namesOf = () =>
    buildPiSkillRegistrySnapshot(roots).entries.map(({ skill, visibility }) => [skill.name, visibility]);
  const file = addSkill('package', 'drawing');
  expect(namesOf()).toEqual([['drawing', 'public']]);
  // Overwrites the same file. The text cache goes by size and modification time, and the added
  // line changes the size even if both writes share a time.
  addSkill('package', 'drawing', { catalog: '- Visibility: system' });
  addSkill('custom', 'painting');
  expect(namesOf()).toEqual([
    ['drawing', 'system'],
    ['painting', 'public'],
  ]);
  rmSync(file);
  expect(namesOf()).toEqual([['painting', 'public']]);
});

it('offers no official skill that needs a tool which this machine does not have', () => {
  const { roots, addSkill } = createSkillFolders();
  const usual = skillDiscovery();
  // The spread keeps the media address, without which the settings would be refused.
  configureSkillDiscovery({ ...usual, missingTools: () => ['bash'] });
  onTestFinished(() => configureSkillDiscovery(usual));
  addSkill('package', 'later', { catalog: '- Tools: read, bash' });
  addSkill('package', 'now', { catalog: '- Tools: read, write' });
  // Needs the missing tool too, but stays: only official skills are checked for tools.
  addSkill('custom', 'own', { catalog: '- Tools: bash' });
  expect(buildPiSkillRegistrySnapshot(roots).entries.map(({ skill }) => skill.name)).toEqual(['own', 'now']);
});

it('leaves out the skills by which the application itself is developed', () => {
  const { roots, addSkill } = createSkillFolders();
  addSkill('project-agents', 'release');
  // Shows that the skill is listed in an ordinary project, so the empty result below comes from
  // the changed `repoRoot` alone.
  expect(buildPiSkillRegistrySnapshot(roots).entries).toHaveLength(1);
  const own = { ...roots, repoRoot: roots.cwd };
  expect(buildPiSkillRegistrySnapshot(own).entries).toEqual([]);
  expect(piSkillPathAliases(own)).not.toHaveProperty('PROJECT');
});

it('runs the scripts of a skill by its name', () => {
  const { roots, places, addSkill } = createSkillFolders();
  const target = (skillName: string) => resolvePiSkillExecutionTarget({ ...roots, skillName });
  // The prompt index leaves such a skill out, yet its scripts can still be run by name.
  addSkill('custom', 'hidden', { head: 'disable-model-invocation: true' });
  expect(target(' hidden ')).toEqual({
    name: 'hidden',
    source: 'custom',
    writable: true,
    root: join(places.custom, 'hidden'),
  });
  for (const name of ['写-海报', 'My_Posters', 'Posters for spring']) {
    addSkill('custom', name);
    expect(target(name)).toMatchObject({ name, root: join(places.custom, name) });
  }
  // The name is only compared with those of known skills and never joined to a path, so this fails
  // like any unknown name.
  expect(() => target('../hidden')).toThrow('Skill was not found');
  expect(() => target('other')).toThrow('Skill was not found in the current context: other');

  const outside = join(places.elsewhere, 'other.md');
  writeFileSync(outside, '---\nname: linked\ndescription: Somewhere else.\n---\n');
  mkdirSync(join(places.custom, 'linked'));
  // Here the definition itself is the link. `lstatSync` does not follow it, so it is no regular
  // file, although the skill was found by its name.
  symlinkSync(outside, join(places.custom, 'linked/SKILL.md'));
  expect(() => target('linked')).toThrow('Skill definition is not a trusted regular file: linked');
});
