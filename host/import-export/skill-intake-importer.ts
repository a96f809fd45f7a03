/*
 * Asks the user for a skill, either one document or a whole folder, and copies it to a fresh place
 * under the artifact root. The session, the kind and the root are checked before the dialog opens,
 * and the document is read and its name checked before anything is written. The result carries the
 * name and the path of the copy, and a copy that fails is removed again.
 */
import { randomUUID } from 'node:crypto';
import { copyFile, cp, lstat, mkdir, readFile, realpath, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { ShellDialogs, ShellWindow } from '../../packages/desktop-shell/index.js';
import { decodeText } from '../../platform/decode-text.js';
import type { SkillIntakeImport } from '../../shared/contracts/desktop.js';
import type { AssetGrantSession } from '../asset-access/asset-grant-session.js';
import { desktopHostCopy } from '../windows/desktop-host-copy.js';
import type { WindowAccess } from '../windows/desktop-window-manager.js';

export interface SkillIntakeDependencies {
  dialogs: ShellDialogs;
  grants: AssetGrantSession;
  windows: WindowAccess;
  /** Unknown until the data are ready. */
  getArtifactRoot(): string | undefined;
}

const maxDocumentBytes = 1_000_000;

/** Copies a skill of the user to where the agent can look at it and install it. */
export class SkillIntakeImporter {
  readonly #dependencies: SkillIntakeDependencies;

  constructor(dependencies: SkillIntakeDependencies) {
    this.#dependencies = dependencies;
  }

  /** Nothing when the user changes their mind. */
  async importSkillForIntake(
    owner: ShellWindow,
    sessionId: unknown,
    sourceKind: unknown,
  ): Promise<SkillIntakeImport | null> {
    // The function is taken off its object and called without it, so an implementation must not
    // depend on "this".
    const { grants, getArtifactRoot } = this.#dependencies;
    if (typeof sessionId !== 'string' || sessionId !== grants.activeAssetGrantSessionId) {
      throw new Error('Requested Session is not the active Session');
    }
    if (sourceKind !== 'file' && sourceKind !== 'folder') throw new Error('Skill import type is invalid');
    const artifactRoot = getArtifactRoot();
    if (!artifactRoot) throw new Error('Skill workspace is not ready');

    const chosen = await this.#choose(owner, sourceKind);
    if (!chosen) return null;
    // A chosen folder may itself be a link. The copy filter would refuse it at the root and copy
    // nothing, hence the real path.
    const folder = sourceKind === 'folder' ? await realpath(chosen) : undefined;
    const document = folder === undefined ? chosen : join(folder, 'SKILL.md');
    if (basename(document).toLowerCase() !== 'skill.md') throw new Error('Select a file named SKILL.md');
    const name = importedSkillName(await readSkillDocument(document));
    // The random folder keeps two imports of the same skill apart, while the last part still bears
    // the skill's name.
    const intakePath = join(artifactRoot, 'pi-agent', 'skill-intake', randomUUID(), name);
    await copySkill({ document, folder, intakePath });
    return { name, intakePath };
  }

  async #choose(owner: ShellWindow, choose: 'file' | 'folder'): Promise<string | undefined> {
    const { dialogs, windows } = this.#dependencies;
    const [path] = await dialogs.open({
      owner,
      title: desktopHostCopy(windows.locale, choose === 'file' ? 'dialog.skill.file' : 'dialog.skill.folder'),
      buttonLabel: desktopHostCopy(windows.locale, 'dialog.skill.intake'),
      choose,
      placeName: 'skill',
      ...(choose === 'file' && { filters: [{ name: 'Skill Markdown', extensions: ['md'] }] }),
    });
    return path;
  }
}

/** The name in the first block of the document, which also becomes the name of a folder. */
export function importedSkillName(document: string): string {
  // The block must start the document and ends at the first closing line of three hyphens. Without
  // one the name stays empty and is refused below.
  const frontMatter = /^---[ \t]*\r?\n(.*?)\r?\n---[ \t]*(?:\r?\n|$)/s.exec(document)?.[1] ?? '';
  // The closing quote must match the opening one, and the value may hold no spaces: "make-tea" in
  // quotes gives make-tea, but make tea gives nothing.
  const name = /^name:[ \t]*(["']?)([^\s"']+)\1[ \t]*\r?$/m.exec(frontMatter)?.[2] ?? '';
  // One character, or up to 64 with a letter or digit at both ends. Dots and slashes are excluded,
  // so the name cannot lead out of its folder.
  if (!/^[a-z0-9](?:[a-z0-9-]{0,62}[a-z0-9])?$/.test(name)) {
    throw new Error('SKILL.md is missing a valid name; use lowercase ASCII letters, digits, or hyphens');
  }
  return name;
}

async function readSkillDocument(path: string): Promise<string> {
  // Follows links, unlike the filter for the copy, since the document may be kept elsewhere.
  const status = await stat(path).catch(() => undefined);
  if (!status?.isFile()) throw new Error('The selected folder root does not contain SKILL.md');
  if (status.size > maxDocumentBytes) throw new Error('SKILL.md must not exceed 1 MB');
  return decodeText(await readFile(path));
}

interface ChosenSkill {
  /** The file that was read, perhaps through a link. */
  document: string;
  /** Holds what else belongs to the skill. */
  folder: string | undefined;
  intakePath: string;
}

async function copySkill({ document, folder, intakePath }: ChosenSkill): Promise<void> {
  await mkdir(intakePath, { recursive: true });
  try {
    if (folder !== undefined) await cp(folder, intakePath, { recursive: true, filter: isFileOrFolder });
    // Comes after the folder, whose copy leaves out a linked document. This puts its content there
    // as a regular file, and under this exact spelling.
    await copyFile(document, join(intakePath, 'SKILL.md'));
  } catch (error) {
    // Removes the random folder above, not just the one with the name, so that no empty folder
    // remains.
    await rm(dirname(intakePath), { recursive: true, force: true });
    throw error;
  }
}

/** Links may lead anywhere on this machine, and pipes and sockets cannot be copied. */
async function isFileOrFolder(path: string): Promise<boolean> {
  const status = await lstat(path);
  return status.isFile() || status.isDirectory();
}
