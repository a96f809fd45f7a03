/*
 * Tests the skill package bundled with the application, the validation that a package must pass,
 * and the script that checks a single skill. The first group reads the bundled folder in place and
 * compares its catalog, references and model tables with the files and the application's own model
 * lists. The other two groups write small packages and skills into temporary folders and expect
 * exact messages. With WRITE_TABLES set, the model tables are also rewritten, by the same
 * functions that the comparison uses.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { directImageModels } from '../../shared/generation/direct-image-models.js';
import type { DirectModel, DirectModelOption } from '../../shared/generation/direct-model.js';
import { directVideoModels } from '../../shared/generation/direct-video-models.js';
import { buildPiSkillRegistrySnapshot } from './pi-skill-registry.js';
import { createSkillFolders } from './skill-folders-fixture.js';
import { readSkillPackageCatalog } from './skill-package-catalog.js';
import { activePackageSkillsDir, validateSkillPackageRuntimeResources } from './skill-package-manager.js';

/**
 * Nothing is installed under this path, so the lookup below falls back to the bundled package.
 */
const nowhere = join(tmpdir(), 'there-is-no-such-folder');
const skillsDir = activePackageSkillsDir(nowhere);
const packageRoot = dirname(skillsDir);
const skillNames = readdirSync(skillsDir);
const read = (path: string) => readFileSync(join(packageRoot, path), 'utf8');

function checkSkill(folder: string) {
  const checker = join(skillsDir, 'create-custom-skill/scripts/check-custom-skill.mjs');
  // The script runs in a Node process of its own and must print nothing but JSON. execFileSync
  // throws on a non-zero exit code, so the script has to end with zero even when it reports
  // blockers.
  return JSON.parse(execFileSync(process.execPath, [checker, folder], { encoding: 'utf8' }));
}

describe('the package that the application carries', () => {
  it('is whole, and used until a newer one is there', () => {
    // The validation compares this version with the manifest, so it has to be changed together
    // with the bundled package.
    expect(validateSkillPackageRuntimeResources(packageRoot, '0.7.6')).toContain('skills');
    expect([...readSkillPackageCatalog(packageRoot).keys()].sort()).toEqual(skillNames);
    const { roots, places } = createSkillFolders();
    expect(activePackageSkillsDir(roots.artifactRoot)).toBe(places.package);
    // With a second folder that holds no package either, there is nothing left to fall back on.
    expect(() => activePackageSkillsDir(nowhere, tmpdir())).toThrow('Bundled Ambrel Skill Package is unavailable');
    const found = buildPiSkillRegistrySnapshot({ cwd: nowhere, repoRoot: nowhere, artifactRoot: nowhere });
    const names = found.entries.map(({ skill }) => skill.name);
    expect(names).toEqual(expect.arrayContaining(['organize-vevavi', 'storyboard']));
    // Every root points nowhere, so whatever the registry finds must come from the bundled
    // package.
    expect(skillNames).toEqual(expect.arrayContaining(names));
  });

  it.each(skillNames)('has a skill in the form that it asks of others: %s', (name) => {
    expect(checkSkill(join(skillsDir, name))).toMatchObject({ skill: name, blockers: [], warnings: [] });
  });

  it('refers only to skills and files that it has', () => {
    const files = readdirSync(packageRoot, { recursive: true, encoding: 'utf8' });
    for (const file of files.filter((path) => /\.(?:md|json)$/.test(path))) {
      const text = read(file);
      // The pattern takes full stops as part of a path, so a reference directly followed by the
      // end of a sentence would be looked up with the stop and fail.
      for (const [, alias, path] of text.matchAll(/\b(GUIDE|PKG):([\w./-]+)/g)) {
        // `PKG:storyboard/SKILL.md` is looked up as `skills/storyboard/SKILL.md`, while a path
        // after `GUIDE:` already counts from the package root.
        expect(files, file).toContain(alias === 'PKG' ? `skills/${path}` : path);
      }
    }
    // Skills are named in two places: in the first column of the guide's tables and in the steps
    // of the workflows. A name may occur more than once; it only has to exist.
    const named = [
      ...[...read('routing/guide.md').matchAll(/\| `([a-z-]+)`/g)].map(([, name]) => name),
      ...JSON.parse(read('workflows/catalog.json')).workflows.flatMap(({ steps }: { steps: { skill: string }[] }) =>
        steps.map(({ skill }) => skill),
      ),
    ];
    expect(skillNames).toEqual(expect.arrayContaining(named));
  });

  it.each([
    ['image', directImageModels],
    ['video', directVideoModels],
  ])('says of models what the application goes by: %s', (kind, models) => {
    const file = `references/${kind}-models.md`;
    const text = read(file);
    // After a change of the models: WRITE_TABLES=1 npx vitest run runtime/skills
    if (process.env.WRITE_TABLES) {
      // The pattern reaches from the first line that begins with a bar to the last that ends with
      // one, so text between two tables would be lost. `text` was read before the writing, so a
      // run that changes the table still fails and the next one passes.
      writeFileSync(
        join(packageRoot, file),
        text.replace(/^\|[\s\S]*\|$/m, () => modelTable(models)),
      );
    }
    expect(text).toContain(modelTable(models));
  });
});

describe('a package is refused', () => {
  // Called without an argument, `ambrelDesktop` is undefined and JSON.stringify leaves it out, so
  // the manifest then has no such entry at all.
  const manifest = (ambrelDesktop?: unknown) => ({ name: 'ambrel-skill-package', version: '1.0.0', ambrelDesktop });
  const listing = (...runtimeResources: unknown[]) => manifest({ schemaVersion: 1, runtimeResources });
  const checker = 'skills/create-custom-skill/scripts/check-custom-skill.mjs';
  const entry = { id: 'a', displayName: 'A', description: 'A', howToUse: { summary: 'A' } };
  const catalog = JSON.stringify({ schemaVersion: '1.0.0', skills: [entry] });
  // Each row holds the message, the content of package.json and further files. The last rows build
  // on one another: each supplies what the one before lacked, so that the validation gets as far
  // as the next check.
  it.each<[string, unknown, Record<string, string>?]>([
    ['npm Skill Package manifest does not match registry metadata', { ...manifest(), version: '1.0.1' }],
    ['npm Skill Package manifest does not match registry metadata', null],
    ['npm Skill Package is missing runtime resource: skills', manifest()],
    ['npm Skill Package Desktop runtime resource manifest is invalid', listing()],
    ['npm Skill Package Desktop runtime resource manifest is invalid', listing('package.json', 7)],
    ['npm Skill Package Desktop runtime resource path is invalid: ../package.json', listing('../package.json')],
    ['npm Skill Package Desktop runtime resource path is invalid: /etc', listing('/etc')],
    ['npm Skill Package Desktop runtime resource path is invalid: .', listing('package.json', '.')],
    ['npm Skill Package is missing the check for skills of users', listing('package.json')],
    ['npm Skill Package catalog cannot be read', listing(checker), { [checker]: '', 'catalog/skills.json': '{"sk' }],
    [
      'npm Skill Package contains no readable Skill',
      listing(checker),
      { [checker]: '', 'catalog/skills.json': catalog },
    ],
  ])('%s', (message, content, files = {}) => {
    const folder = temporaryFolder();
    for (const [name, text] of Object.entries({ 'package.json': JSON.stringify(content), ...files })) {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      writeFileSync(join(folder, name), text);
    }
    // Given an Error, toThrow compares the whole message; given a string, it would accept any
    // message that contains it.
    expect(() => validateSkillPackageRuntimeResources(folder, '1.0.0')).toThrow(new Error(message));
  });
});

describe('the check of an imported skill', () => {
  const sections = '## What this skill does\nA\n## How to use\n```text\nDo it.\n```\n## User-facing output\nB\n';
  // The description is a folded YAML block, so the case without blockers also shows that the
  // script reads values longer than one line.
  const good = `---\nname: mine\ndescription: >\n  Does it.\n---\n${sections}`;
  // Blockers are compared in full and in order. A broken link counts in SKILL.md but not in
  // another file, which is why the first row has one in intake.md and still expects none.
  it.each<[string, Record<string, string>, string[]]>([
    ['what is in order', { 'SKILL.md': good, 'intake.md': '[x](gone.md)' }, []],
    ['a missing definition', { 'README.md': 'Hello' }, ['SKILL.md is missing.']],
    [
      'an empty head',
      { 'SKILL.md': `---\nname: Mine\ndescription: ""\n---\n${sections}` },
      [
        'Frontmatter requires a name of small letters, digits and hyphens, at most 64 characters long.',
        'Frontmatter requires a non-empty description.',
      ],
    ],
    [
      'missing sections and files',
      { 'SKILL.md': `${good.replace('```text', '```').replace('## User-facing output', '## Output')}[a](b/c.md)` },
      [
        'The section "User-facing output" is missing or empty.',
        '"How to use" needs at least one example in a block marked as text.',
        'SKILL.md refers to b/c.md, which is not part of the skill.',
      ],
    ],
    [
      'secrets, programs and loose packages',
      {
        'SKILL.md': good,
        '.env': 'KEY=1',
        'run.exe': '',
        'node_modules/a/index.js': '',
        'package.json': '{"dependencies":{"a":"1"}}',
        'requirements.txt': 'a==1.0 # pinned\n',
      },
      [
        'Remove node_modules: packages are installed from the lock file after the user has agreed.',
        'Remove .env: such files hold credentials.',
        'Remove run.exe: programs that cannot be read are not installed.',
        'package.json names packages, so package-lock.json is needed beside it.',
        'requirements.txt must pin each package with == and --hash=sha256:.',
      ],
    ],
  ])('sees %s', (_, files, blockers) => {
    const { folder, write } = createSkillFolders();
    for (const [name, text] of Object.entries(files)) write(join(folder, 'mine', name), text);
    const check = checkSkill(join(folder, 'mine'));
    expect(check.blockers).toEqual(blockers);
    expect(check).toMatchObject({ verdict: blockers.length ? 'Revise' : 'Mechanical pass', directory: 'mine' });
  });
});

/**
 * The test looks for this text in the reference files character by character, so any change of a
 * heading, dash or separator here requires both tables to be written again.
 */
function modelTable(models: readonly DirectModel[]): string {
  const rows = models.map((model) => {
    const { id, label, command, modelValue, options } = model;
    const flag = modelValue ? `\`${modelValue}\`` : '–';
    return [`\`${id}\``, label, `\`${command}\``, flag, inputsText(model), options.map(optionText).join('; ') || '–'];
  });
  const head = ['Id', 'Name', 'Command', '`--model`', 'Inputs', 'Options'];
  return [head, head.map(() => '---'), ...rows].map((cells) => `| ${cells.join(' | ')} |`).join('\n');
}

/**
 * With maxImages 3, maxAudios 1 and no videos this gives "3 × `--image`, 1 × `--audio`". Kinds
 * with a count of zero are left out, and a dash stands where none remains.
 */
function inputsText({ maxImages, maxVideos = 0, maxAudios = 0 }: DirectModel): string {
  const counts = [
    [maxImages, 'image'],
    [maxVideos, 'video'],
    [maxAudios, 'audio'],
  ] as const;
  return counts.flatMap(([count, flag]) => (count ? `${count} × \`--${flag}\`` : [])).join(', ') || '–';
}

/**
 * The default is named only when it is not the first value: the values `5s` and `10s` with the
 * default `10s` end in "5s, 10s (10s)".
 */
function optionText({ name, values, defaultValue }: DirectModelOption): string {
  return `\`${name}\` ${valuesText(values)}${defaultValue === values[0] ? '' : ` (${defaultValue})`}`;
}

/** A run of whole numbers says as much by its ends. */
function valuesText(values: readonly string[]): string {
  // The values 4s, 5s, 6s and 8s form the runs [4s, 5s, 6s] and [8s], which read "4s to 6s, 8s". A
  // run of two is written out, because "to" would suggest something in between.
  const runs: string[][] = [];
  for (const value of values) {
    const run = runs.at(-1) ?? [];
    // For the first value there is no previous one; the empty text fails the pattern, so a new run
    // begins. Values such as `16:9` fail it too and stand alone.
    const isNext = [run.at(-1) ?? '', value].every((text) => /^\d+s?$/.test(text));
    if (isNext && Number.parseInt(value, 10) === Number.parseInt(run.at(-1)!, 10) + 1) run.push(value);
    else runs.push([value]);
  }
  return runs.map((run) => (run.length > 2 ? `${run[0]} to ${run.at(-1)}` : run.join(', '))).join(', ');
}
