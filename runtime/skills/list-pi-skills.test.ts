/*
 * Writes skill folders and package catalogs to disk, lists them through the real registry and
 * compares the summaries. `createPackage` gives each catalog entry a skill folder of the same id,
 * while `addSkill` alone makes skills without an entry, which shows where each text comes from.
 * Market, locale and media host are settings shared by the whole module, so tests that depend on
 * them call `configure` first.
 */
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { listFeaturedPackageSkills, listPiSkills } from './list-pi-skills.js';
import { configureSkillDiscovery, skillDiscovery } from './skill-discovery.js';
import { createSkillFolders } from './skill-folders-fixture.js';

const media = 'https://media.test/desktop';

function configure(locale: 'en-US' | 'zh-CN' = 'en-US') {
  // The setting outlives a test, so the earlier one is put back when the test finishes.
  const before = skillDiscovery();
  onTestFinished(() => configureSkillDiscovery(before));
  // The base ends with a slash here, while the expected addresses are built without one: it must
  // not be doubled.
  configureSkillDiscovery({ market: 'cn', locale, mediaBaseUrl: `${media}/` });
}

/** A package with these entries in its catalog, and a skill for each of them. */
function createPackage(...entries: { id: string; [member: string]: unknown }[]) {
  const folders = createSkillFolders();
  const { packageRoot, write, addSkill } = folders;
  // The entry is spread last, so a test can override each of these defaults.
  const skills = entries.map((entry) => ({
    displayName: entry.id.toUpperCase(),
    description: `Catalog: ${entry.id}`,
    howToUse: { summary: 'Ask.' },
    ...entry,
  }));
  // The plus sign has to be encoded in addresses, where the version appears as `1.2.3%2Bb`.
  write(join(packageRoot, 'package.json'), JSON.stringify({ version: '1.2.3+b' }));
  write(join(packageRoot, 'catalog/skills.json'), JSON.stringify({ schemaVersion: '1.0.0', skills }));
  for (const { id } of entries) addSkill('package', id);
  return folders;
}

it('says of official skills what the catalog says, and of others what their author wrote', () => {
  configure('zh-CN');
  const { roots, places, addSkill } = createPackage({
    id: 'draw',
    category: 'Image',
    howToUse: { summary: 'Describe it.\n\n### Then\n', promptExamples: [{ prompt: 'A fox' }] },
    locales: { 'zh-CN': { displayName: '画画', description: '画一张图。' } },
    similarSkills: ['a', 'b', 'c', 'd'].map((id) => ({ id, displayName: id, difference: '' })),
  });
  // Of the two similar skills only `draw` comes out. `toMatchObject` compares the length of
  // arrays, so a second one would fail the test.
  addSkill('custom', 'cut', {
    catalog: '- Display name: Cut it\n- Categories: Film, Work\n- Similar skills: draw, No',
  });
  // Filtered out by its visibility, which is why `others` has to be empty.
  addSkill('package', 'hidden', { catalog: '- Visibility: system' });
  const cut = addSkill('project-pi', 'plan', { description: 'My plan' });

  const [plan, cutting, drawing, ...others] = listPiSkills(roots);
  expect(others).toEqual([]);
  // A project skill shows its own folder as location, where the other sources have a fixed label.
  expect(plan).toMatchObject({ id: cut, source: 'project', locationLabel: join(places['project-pi'], 'plan') });
  expect(plan).toMatchObject({ name: 'plan', description: 'My plan', displayName: undefined });
  expect(cutting).toMatchObject({
    source: 'custom',
    displayName: 'Cut it',
    category: 'Film',
    categoryTags: ['Film', 'Work'],
    similarSkills: [{ id: 'draw' }],
  });
  // Name and description come from the locale. It has no category, so that of the catalog entry
  // stands in. The guidance ends before the subheading.
  expect(drawing).toMatchObject({
    source: 'package',
    displayName: '画画',
    description: '画一张图。',
    category: 'Image',
    howToUse: 'Describe it.',
    howToUseExamples: [{ prompt: 'A fox' }],
  });
  // The entry names four similar skills, of which three are kept.
  expect(drawing?.similarSkills).toHaveLength(3);
});

it('reads how a skill is used from the skill itself where no catalog tells', () => {
  const { roots, write, places } = createSkillFolders();
  // Three fenced blocks, of which the blank one gives no example. The `Or` between them ends up in
  // neither field.
  const examples = '### One\n\n```text\nA fox\n```\n\nOr\n\n```text\n\n```\n\n```text\nTwo\nlines\n```';
  write(
    join(places.custom, 'draw/SKILL.md'),
    `---\nname: draw\ndescription: Draws.\n---\n\n## How to use\n\n### First\n\nDescribe it.\n\n${examples}\n\n## More\n`,
  );
  expect(listPiSkills(roots)).toMatchObject([
    { howToUse: 'Describe it.', howToUseExamples: [{ prompt: 'A fox' }, { prompt: 'Two\nlines' }] },
  ]);
});

it('features a skill that asks for it, in its own words for people', () => {
  configure();
  // `draw` is featured by its catalog entry, `plan` by its own text alone, and `cut` by neither.
  const { roots, addSkill } = createPackage({ id: 'draw', featured: true }, { id: 'cut' });
  const catalog = '- Display name: Plan it\n- Featured: Yes\n- Short description: Plans for you.';
  addSkill('package', 'plan', { catalog });
  expect(listFeaturedPackageSkills(roots)).toMatchObject([
    { name: 'draw', title: 'DRAW', description: 'Catalog: draw' },
    { name: 'plan', title: 'Plan it', description: 'Plans for you.' },
  ]);
});

it('leaves out skills that are not for this market', () => {
  configure();
  const { roots } = createPackage(
    { id: 'all', availability: { markets: [] } },
    { id: 'here', availability: { markets: ['cn'] } },
    { id: 'there', availability: { markets: ['global'] } },
  );
  // An empty list of markets means everywhere. The configured market is `cn`, so only `there`
  // drops out.
  expect(listPiSkills(roots).map(({ name }) => name)).toEqual(['all', 'here']);
});

it('shows pictures from the media host only, and loads them anew after an update', () => {
  configure();
  const version = '?packageVersion=1.2.3%2Bb';
  // The second path lies outside of `/skill-covers/` and gets no cover, but still uses up its
  // number: the others become `several-1` and `several-3`.
  const sources = ['/skill-covers/sources/a.PNG', '/elsewhere/b.png', '/skill-covers/sources/x/c.webp'];
  // Each row holds the image that the catalog gives and the cover expected for it, where undefined
  // means that the address is refused. In the first row the file takes the name of the skill and a
  // lower-case extension: `b_c.PNG` becomes `named.png`.
  const covers = {
    named: ['/skill-covers/a/b_c.PNG', `${media}/coverImage/named.png${version}`],
    hosted: [`${media}/coverImage/fox-2.webp`, `${media}/coverImage/fox-2.webp${version}`],
    market: ['https://media.ambrel.invalid/desktop/coverImage/a.png', undefined],
    foreign: ['https://elsewhere.test/desktop/coverImage/fox.png', undefined],
    plain: ['http://media.test/desktop/coverImage/fox.png', undefined],
    kind: [`${media}/coverVideo/fox.png`, undefined],
    outside: [`${media}/coverImage/../../fox.png`, undefined],
    odd: [`${media}/coverImage/fox_2.png`, undefined],
    script: ['javascript:alert(1)', undefined],
  };
  // Filled in afterwards because it repeats the address of its own row. This host is accepted
  // although `mediaBaseUrl` names another.
  covers.market[1] = `${covers.market[0]}${version}`;
  const { roots } = createPackage(
    ...Object.entries(covers).map(([id, [coverImage]]) => ({ id, coverImage })),
    { id: 'several', media: { cn: { sourceImages: sources, coverMotion: '/skill-covers/m.mp4' } }, coverMotion: '/no' },
    { id: 'single', sourceImages: sources.slice(0, 1) },
  );
  const listed = Object.fromEntries(listPiSkills(roots).map((skill) => [skill.name, skill]));
  for (const [name, [coverImage, cover]] of Object.entries(covers)) {
    expect(listed[name], name).toMatchObject({ coverImage, cover });
  }
  // The media of the market win over the members beside them: the motion cover comes from
  // `/skill-covers/m.mp4` and not from `/no`.
  expect(listed.several).toMatchObject({
    coverMotion: `${media}/coverVideo/several.mp4${version}`,
    sourceImages: sources,
    sourceCovers: ['several-1.png', 'several-3.webp'].map((name) => `${media}/sourceImage/${name}${version}`),
  });
  // A lone source image gets no number in its name.
  expect(listed.single?.sourceCovers).toEqual([`${media}/sourceImage/single.png${version}`]);
  expect(() => configureSkillDiscovery({ ...skillDiscovery(), mediaBaseUrl: 'http://media.test' })).toThrow(
    'Skill media base URL must use HTTPS',
  );
});
