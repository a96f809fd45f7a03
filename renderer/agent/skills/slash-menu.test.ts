// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import { slashMenuItems } from './composer-slash-menu.js';
import { skillFavorites } from './skill-favorites.js';

/**
 * Builds a skill whose description holds none of the queries used below, so a match comes from
 * whatever the test changes.
 */
const skill = (name: string, change: Partial<PiSkillSummary> = {}): PiSkillSummary => ({
  id: `/${name}/SKILL.md`,
  name,
  description: 'Draws',
  source: 'package',
  locationLabel: '',
  ...change,
});
/**
 * Eleven skills, three more than the menu offers. For "mo", glow can match only through its en-US
 * display name and mine only through its description.
 */
const skills = [
  ...Array.from({ length: 9 }, (_, index) => skill(`number-${index}`)),
  skill('glow', { locales: { 'en-US': { displayName: 'Mood light' } } }),
  skill('mine', { source: 'custom', displayName: 'My letters', description: 'For my mood' }),
];
const names = (query: string, favorites: string[] = []) =>
  slashMenuItems({ skills, favorites: new Set(favorites), query, locale: 'en-US' }).map(({ name }) => name);

test('offers commands, then eight skills with the favourites first', () => {
  // The favourite takes one of the eight places, so number-7 and number-8 drop out.
  expect(names('', ['glow'])).toEqual([
    ...['help', 'new', 'sessions', 'resume', 'fork', 'model'],
    'glow',
    ...[0, 1, 2, 3, 4, 5, 6].map((index) => `number-${index}`),
  ]);
  // Case does not matter, and commands still come before skills.
  expect(names('Mo')).toEqual(['model', 'glow', 'mine']);
  // After "skill:" the name has to begin with the rest: glow, number-0 and the command model all
  // contain an m and are left out.
  expect(names('skill:m')).toEqual(['mine']);
  const items = slashMenuItems({ skills, favorites: new Set(), query: 'mo', locale: 'en-US' });
  const item = (name: string) => items.find((each) => each.name === name);
  expect(item('model')).toMatchObject({ invocation: '/model', input: '/model ' });
  expect(item('mine')).toMatchObject({ title: 'My letters', input: '/skill:mine ' });
  expect(slashMenuItems({ skills: [], favorites: new Set(), query: 'help', locale: 'en-US' })[0]?.input).toBe('/help');
});

test('favourites are read from whatever the storage holds', () => {
  const key = 'ambrel.skill-favorites.v1';
  // Blank and non-string entries are dropped and the stored order is kept; an object or broken
  // JSON gives an empty set instead of throwing.
  for (const [stored, names] of [
    ['["b", 3, " ", "a"]', ['b', 'a']],
    ['{"a":1}', []],
    ['[', []],
  ] as const) {
    localStorage.setItem(key, stored);
    expect([...skillFavorites.read()]).toEqual(names);
  }
  skillFavorites.write(new Set(['b', 'a']));
  // Names are stored sorted, whatever order the set had.
  expect(localStorage.getItem(key)).toBe('["a","b"]');
});
