import { isAbsolute } from 'node:path';
import { isNativePathInside } from '../../../platform/native-path.js';
import { ordinaryFolder } from './ordinary-path.js';
import type { SkillRunPermissions } from './skill-script.js';

/**
 * What a script may reach besides its skill and its workspace, by real paths: the user allows these, and never what a link
 * leads to later. Nothing when it asks for nothing more.
 */
export function additionalAccess(
  { localNetwork, filesystem = [] }: SkillRunPermissions,
  { skillRoot, workspaceRoot, platform }: { skillRoot: string; workspaceRoot: string; platform: string },
): SkillRunPermissions | undefined {
  if (localNetwork && platform === 'win32') {
    throw new Error('Windows AppContainer does not yet support secure one-time localhost authorization');
  }
  const grants = new Map<string, 'read' | 'read_write'>();
  for (const { directory: wanted, access } of filesystem) {
    if (!isAbsolute(wanted)) throw new Error('Additional Skill directory grants must use absolute paths');
    const directory = ordinaryFolder(wanted, 'Additional Skill grant directory');
    if ([skillRoot, workspaceRoot].some((root) => isNativePathInside(root, directory))) continue;
    grants.set(directory, grants.get(directory) === 'read_write' ? 'read_write' : access);
  }
  if (!localNetwork && grants.size === 0) return undefined;
  const sorted = [...grants].sort(([left], [right]) => left.localeCompare(right));
  return {
    ...(localNetwork && { localNetwork }),
    ...(sorted.length > 0 && { filesystem: sorted.map(([directory, access]) => ({ directory, access })) }),
  };
}
