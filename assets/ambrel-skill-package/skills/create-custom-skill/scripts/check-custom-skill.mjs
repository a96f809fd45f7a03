#!/usr/bin/env node
// Looks at the folder of a skill without running anything in it, and prints one line of JSON:
// verdict, skill, directory, blockers, warnings, note. What the catalog section must hold is checked by the application.
import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';

const maxSkillBytes = 1_000_000;
const maxFiles = 2_000;
/** Left out when the skill is installed. */
const notInstalled = new Set(['.git', 'intake.md']);

/**
 * Without an argument the folder checked is the one the command runs in. resolve makes it
 * absolute, so that basename gives a real folder name even for ".".
 */
const directory = resolve(process.argv[2] ?? '.');
const blockers = [];
const warnings = [];

/**
 * The order matters here: listFiles already pushes into blockers and warnings, and the checks
 * below read files and head as shared values.
 */
const files = listFiles(directory);
const markdown = readSkill();
const head = markdown === undefined ? undefined : readHead(markdown);
if (markdown !== undefined) {
  checkHead();
  checkSections(markdown);
  checkReferences(markdown);
}
checkFiles();
checkDependencies();

// Warnings leave the verdict alone; one blocker is enough for "Revise". No exit code is set for
// it, so a caller has to read the JSON.
process.stdout.write(
  `${JSON.stringify({
    verdict: blockers.length > 0 ? 'Revise' : 'Mechanical pass',
    skill: head?.name || null,
    directory: basename(directory),
    blockers,
    warnings,
    note: 'Only the form was checked. Whether the skill is safe and useful, a reader has to say.',
  })}\n`,
);

/** Paths below the folder, with `/`. Links are named and not followed. */
function listFiles(root) {
  const found = [];
  const pending = [root];
  // The limit is looked at between folders, so found can pass 2,000 by the rest of one folder
  // before the walk stops.
  while (pending.length > 0 && found.length <= maxFiles) {
    const folder = pending.pop();
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      // Names are compared at every depth, so docs/intake.md is left out as well, and a link to it
      // from SKILL.md counts as missing.
      if (notInstalled.has(entry.name)) continue;
      const path = join(folder, entry.name);
      const name = relative(root, path).split(sep).join('/');
      if (entry.isSymbolicLink()) warnings.push(`${name} is a link and will not be installed.`);
      else if (!entry.isDirectory()) found.push(name);
      else if (entry.name === 'node_modules' || entry.name === '.venv') {
        // The folder is not put on pending, so its contents neither count towards the file limit
        // nor get checked one by one.
        blockers.push(`Remove ${name}: packages are installed from the lock file after the user has agreed.`);
      } else pending.push(path);
    }
  }
  if (found.length > maxFiles) blockers.push(`The skill has more than ${maxFiles} files.`);
  return found;
}

function readSkill() {
  const path = join(directory, 'SKILL.md');
  // lstat does not follow links, so a SKILL.md that is a link or a folder counts as missing. The
  // size is known before anything is read.
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status?.isFile()) blockers.push('SKILL.md is missing.');
  else if (status.size > maxSkillBytes) blockers.push('SKILL.md is larger than 1 MB.');
  else
    return readFileSync(path, 'utf8')
      .replace(/^\uFEFF/, '')
      .replaceAll('\r\n', '\n');
  return undefined;
}

/** The members that a skill has, of the little YAML that they are written in. */
function readHead(text) {
  // Takes the text up to the first closing line of hyphens. It relies on readSkill having removed
  // the byte order mark and turned line ends into \n.
  const block = /^---[ \t]*\n([\s\S]*?)\n---[ \t]*(?:\n|$)/.exec(text)?.[1];
  if (block === undefined) return undefined;
  const members = {};
  let name;
  for (const line of block.split('\n')) {
    const member = /^([A-Za-z][\w-]*):(.*)$/.exec(line);
    if (member) {
      name = member[1];
      // ">" and "|" announce that the text follows on the next lines.
      members[name] = member[2].trim().replace(/^[>|][+-]?\d?$/, '');
    } else if (name !== undefined && /^\s+\S/.test(line)) {
      // An indented line continues the member above it: "description: >" followed by "  Makes tea"
      // and "  and cake" gives "Makes tea and cake".
      members[name] = `${members[name]} ${line.trim()}`.trim();
    }
  }
  // Quotes go last, once the lines are joined, because a quoted text may open on one line and
  // close on a later one.
  return Object.fromEntries(Object.entries(members).map(([key, value]) => [key, unquoted(value)]));
}

function unquoted(value) {
  // Quotes are removed only when the same kind stands at both ends. A pair with nothing between
  // gives an empty text, which checkHead then reports as a missing description.
  return /^(["'])(.*)\1$/.exec(value)?.[2].trim() ?? value;
}

function checkHead() {
  if (!head) {
    blockers.push('SKILL.md must begin with a front matter between two lines of three hyphens.');
    return;
  }
  // "tea-time" passes; "-tea", "tea--time" and "Tea" do not. A missing name fails the pattern
  // first, so its length is never read.
  if (!/^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(head.name ?? '') || head.name.length > 64) {
    blockers.push('Frontmatter requires a name of small letters, digits and hyphens, at most 64 characters long.');
  } else if (head.name !== basename(directory)) {
    blockers.push(`The name in the frontmatter must be that of the folder: ${basename(directory)}.`);
  }
  if (!head.description) blockers.push('Frontmatter requires a non-empty description.');
  else if (head.description.length > 1_024)
    warnings.push('The description is long. It should say in a few sentences when to use the skill.');
}

function checkSections(text) {
  for (const heading of ['What this skill does', 'How to use', 'User-facing output']) {
    if (!section(text, heading)) blockers.push(`The section "${heading}" is missing or empty.`);
  }
  const usage = section(text, 'How to use');
  const examples = [...usage.matchAll(/^```text[ \t]*$([\s\S]*?)^```/gm)].filter(([, example]) => example.trim());
  // An empty usage was reported by the loop above and is not reported twice.
  if (usage && examples.length === 0) {
    blockers.push('"How to use" needs at least one example in a block marked as text.');
  }
  if (text.split('\n').length > 500) warnings.push('SKILL.md is long. Move details into files that its steps name.');
}

/**
 * Answers an empty text for a missing section as for an empty one. The heading must match to the
 * letter; "### " lines stay inside, as only "## " ends a section.
 */
function section(text, heading) {
  const lines = text.split('\n');
  const start = lines.findIndex((line) => line.trimEnd() === `## ${heading}`);
  if (start < 0) return '';
  const end = lines.findIndex((line, index) => index > start && line.startsWith('## '));
  return lines
    .slice(start + 1, end < 0 ? undefined : end)
    .join('\n')
    .trim();
}

/** Links to files of the skill. What stands in code blocks is an example. */
function checkReferences(text) {
  const prose = text.replace(/^```[\s\S]*?^```/gm, '');
  for (const [, target] of prose.matchAll(/\]\(([^)\s]{1,500})\)/g)) {
    // "guide.md#steps" is looked up as guide.md, and "#steps" becomes empty and is skipped, as are
    // addresses with a scheme and paths from the root.
    const path = target.replace(/#.*$/, '');
    if (!path || /^[a-z][a-z0-9+.-]*:|^\//i.test(path)) continue;
    // Brings the path into the form of files: "./docs/../a.md" becomes "a.md". A path that leaves
    // the folder begins with ".." and so matches nothing.
    const name = relative(directory, resolve(directory, path)).split(sep).join('/');
    // A link to a folder holds as soon as one file lies below it.
    const isThere = files.some((file) => file === name || file.startsWith(`${name}/`));
    if (!isThere) blockers.push(`SKILL.md refers to ${path}, which is not part of the skill.`);
  }
}

function checkFiles() {
  for (const name of files) {
    if (/(?:^|\/)(?:\.env(?:\..*)?|\.npmrc|\.netrc|id_(?:rsa|dsa|ecdsa|ed25519))$|\.(?:pem|p12|pfx|key)$/i.test(name)) {
      blockers.push(`Remove ${name}: such files hold credentials.`);
    } else if (/\.(?:exe|dll|dylib|so|node|app|dmg|msi)$/i.test(name)) {
      blockers.push(`Remove ${name}: programs that cannot be read are not installed.`);
    }
  }
}

function checkDependencies() {
  for (const name of files.filter((file) => basename(file) === 'package.json')) {
    // The lock file must lie in the same folder: tools/package.json needs tools/package-lock.json.
    const lock = join(dirname(name), 'package-lock.json').split(sep).join('/');
    if (declaresPackages(name) && !files.includes(lock)) {
      blockers.push(`${name} names packages, so ${lock} is needed beside it.`);
    }
  }
  if (files.includes('requirements.txt')) {
    // Lines that end in a backslash are joined first, so that hashes on the following lines stay
    // with their package.
    const lines = readFileSync(join(directory, 'requirements.txt'), 'utf8')
      .replace(/\\\r?\n/g, ' ')
      .split(/\r?\n/)
      .map((line) => line.replace(/(?:^|\s)#.*$/, '').trim())
      .filter((line) => line && !line.startsWith('--only-binary'));
    // "tea==1.2 --hash=sha256:" with 64 hex digits passes, also with extras as in
    // "tea[milk]==1.2"; "tea>=1.2" or a version without a hash does not.
    const isPinned = (line) =>
      /^[A-Za-z0-9][\w.-]*(?:\[[\w,.-]+\])?==[^\s;]+(?:\s+--hash=sha256:[a-f0-9]{64})+$/.test(line);
    if (!lines.every(isPinned)) blockers.push('requirements.txt must pin each package with == and --hash=sha256:.');
  }
}

function declaresPackages(name) {
  try {
    const { dependencies, optionalDependencies } = JSON.parse(readFileSync(join(directory, name), 'utf8'));
    // Development dependencies do not count, so a package.json with nothing else needs no lock
    // file.
    return Object.keys({ ...dependencies, ...optionalDependencies }).length > 0;
  } catch {
    blockers.push(`${name} cannot be read.`);
    // The file has its blocker already; false keeps a second one about the lock file away.
    return false;
  }
}
