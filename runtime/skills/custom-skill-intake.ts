import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, realpathSync } from 'node:fs';
import { cp, lstat, mkdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { canonicalPath } from '../../platform/canonical-path.js';
import { isNativePathInside } from '../../platform/native-path.js';
import { rename } from '../../platform/rename.js';
import { list, text } from '../../shared/contracts/value-tests.js';
import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { BundledNodeComponentRunner } from '../infrastructure/process/bundled-node-component-runner.js';
import { readSkillText, skillCatalogValue, skillSection } from './skill-markdown.js';
import { activePackageSkillsDir, skillChecker } from './skill-package-manager.js';
import { customSkillsDir } from './skill-sources.js';

export interface SkillIntakeCheck {
  verdict: 'Mechanical pass' | 'Revise';
  /** The name that the skill gives itself. */
  skill: string | null;
  directory: string;
  blockers: string[];
  warnings: string[];
  note: string;
}

export type SkillIntakeInstallation =
  | { status: 'revise'; check: SkillIntakeCheck }
  | { status: 'conflict' | 'installed'; name: string; destination: string; check: SkillIntakeCheck };

export interface SkillIntake {
  artifactRoot: string;
  /** Inside the folder where imported skills wait, or that of the user's own, where the agent writes new ones. */
  intakePath: string;
  nodeComponents: Pick<BundledNodeComponentRunner, 'run'>;
  copy: ConversationCopy;
  signal?: AbortSignal;
}

const checkLimitMs = 30_000;
const wrongDescriptionBlocker = 'Frontmatter requires a non-empty description.';
/** What belongs to the import, not to the skill. */
const notInstalled = ['.git', 'intake.md'];
/** Folders of installations under way in this process. Others of their kind were left by one that ended. */
const stagingFolders = new Set<string>();

export function skillIntakeDir(artifactRoot: string): string {
  return join(artifactRoot, 'pi-agent', 'skill-intake');
}

/** Looks at the form of a skill. Nothing of it is run. */
export async function checkCustomSkillIntake(intake: SkillIntake): Promise<SkillIntakeCheck> {
  const folder = intakeFolder(intake);
  const report = await runChecker(intake, folder);
  const markdown = readSkillText(join(folder, 'SKILL.md'));
  const blockers = [
    ...report.blockers.filter((blocker) => blocker !== wrongDescriptionBlocker || !hasDescription(markdown)),
    ...(report.skill && isSystemSkill(intake.artifactRoot, report.skill)
      ? [intake.copy('skill.nameOfTheApplication')]
      : []),
    ...catalogBlockers(markdown, intake.copy),
  ];
  return { ...report, blockers, verdict: blockers.length > 0 ? 'Revise' : 'Mechanical pass' };
}

/** Makes the skill one of the user's own, from the next message on. One that exists is left as it is. */
export async function installCustomSkillIntake(
  intake: SkillIntake & { expectedName: string },
): Promise<SkillIntakeInstallation> {
  const check = await checkCustomSkillIntake(intake);
  if (check.verdict === 'Revise') return { status: 'revise', check };
  const { artifactRoot, intakePath, expectedName: name } = intake;
  if (check.skill !== name || basename(intakePath) !== name) {
    throw new Error('Skill name does not match the Intake directory');
  }
  const skills = customSkillsDir(artifactRoot);
  const destination = join(skills, name);
  if (canonicalPath(destination) === canonicalPath(intakePath))
    return { status: 'installed', name, destination, check };
  if (existsSync(destination)) return { status: 'conflict', name, destination, check };
  await mkdir(skills, { recursive: true });
  await clearAbandoned(skills);
  const staging = join(skills, `.installing-${name}-${randomUUID()}`);
  stagingFolders.add(staging);
  try {
    await cp(intakeFolder(intake), staging, {
      recursive: true,
      force: false,
      errorOnExist: true,
      filter: async (path) => !notInstalled.includes(basename(path)) && !(await lstat(path)).isSymbolicLink(),
    });
    await rename(staging, destination);
  } finally {
    await rm(staging, { recursive: true, force: true });
    stagingFolders.delete(staging);
  }
  return { status: 'installed', name, destination, check };
}

function intakeFolder({ artifactRoot, intakePath }: SkillIntake): string {
  const folder = realpathSync.native(intakePath);
  const roots = [skillIntakeDir(artifactRoot), customSkillsDir(artifactRoot)].map(canonicalPath);
  if (!roots.some((root) => folder !== root && isNativePathInside(root, folder)))
    throw new Error('Skill Intake path is outside the managed quarantine directory');
  return folder;
}

async function runChecker({ artifactRoot, nodeComponents, signal }: SkillIntake, folder: string) {
  const { stdout, exitCode } = await nodeComponents.run({
    entry: skillChecker(activePackageSkillsDir(artifactRoot)),
    arguments: [folder],
    readRoots: [folder],
    writeRoots: [],
    network: 'none',
    timeoutMs: checkLimitMs,
    ...(signal && { signal }),
  });
  // Any other status is good: the report says what is wrong.
  if (exitCode === null) throw new Error('Skill Host inspection returned no exit status');
  return readReport(JSON.parse(stdout));
}

function readReport(report: unknown): SkillIntakeCheck {
  const { verdict, skill, directory, blockers, warnings, note } = isRecord(report) ? report : {};
  if ((verdict === 'Mechanical pass' || verdict === 'Revise') && isTexts(blockers) && isTexts(warnings)) {
    const said = (value: unknown) => (typeof value === 'string' ? value : '');
    return { verdict, skill: said(skill) || null, directory: said(directory), blockers, warnings, note: said(note) };
  }
  throw new Error('Skill Host inspection returned an invalid result');
}

const isTexts = list(text());

/** Checkers of earlier packages do not see a description that begins on the next line. */
function hasDescription(markdown: string): boolean {
  const head = /^---\r?\n([\s\S]*?)\r?\n---(?:\r?\n|$)/.exec(markdown)?.[1] ?? '';
  const description = /^description:[ \t]*(\S.*)$/m.exec(head)?.[1]?.trim();
  return description !== undefined && description !== '""' && description !== "''";
}

/** One that would be used in place of the imported one, which nobody would ever see. */
function isSystemSkill(artifactRoot: string, name: string): boolean {
  const official = readSkillText(join(activePackageSkillsDir(artifactRoot), basename(name), 'SKILL.md'));
  return skillCatalogValue(official, 'Visibility')?.toLowerCase() === 'system';
}

/** What the library of skills and the guide that chooses among them need to know. */
function catalogBlockers(markdown: string, copy: ConversationCopy): string[] {
  const catalog = skillSection(markdown, 'Catalog');
  const needed = [
    ['Display name', 'skill.catalogMissingDisplayName'],
    ['Status', 'skill.catalogMissingStatus'],
    ['Route label', 'skill.catalogMissingRouteLabel'],
    ['Tone', 'skill.catalogMissingTone'],
    ['Short description', 'skill.catalogMissingDescription'],
    ['Categories|Category', 'skill.catalogMissingCategories'],
  ] as const;
  return needed.flatMap(([label, missing]) =>
    new RegExp(`^- (?:${label}):[ \\t]*\\S.+$`, 'im').test(catalog) ? [] : copy(missing),
  );
}

async function clearAbandoned(skills: string): Promise<void> {
  for (const name of readdirSync(skills)) {
    const path = join(skills, name);
    if (name.startsWith('.installing-') && !stagingFolders.has(path)) await rm(path, { recursive: true, force: true });
  }
}
