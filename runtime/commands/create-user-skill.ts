import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { removeTemporaryFile } from '../project-folder/remove-temporary-file.js';
import { customSkillsDir } from '../skills/skill-sources.js';

export interface UserSkill {
  name: string;
  description: string;
  instructions: string;
}

/** Writes a skill of the user's own, where the agent finds it. One that exists is left as it is. */
export function createUserSkill({ artifactRoot, ...skill }: UserSkill & { artifactRoot: string }): void {
  const name = skillName(skill.name);
  const [description, instructions] = [skill.description.trim(), skill.instructions.trim()];
  if (!description || !instructions) throw new Error('Skill purpose and execution instructions are required');
  const folder = join(customSkillsDir(artifactRoot), name);
  mkdirSync(folder, { recursive: true });
  const file = join(folder, 'SKILL.md');
  try {
    writeFileSync(file, skillMarkdown({ name, description, instructions }), { flag: 'wx', flush: true });
  } catch (error) {
    // Half a file, as on a full disk, would count as a skill that exists.
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') removeTemporaryFile(file);
    throw error;
  }
}

/** A skill's name that can be the name of a folder. */
function skillName(wanted: string): string {
  const name = wanted
    .trim()
    .toLowerCase()
    .replace(/[^a-z\d-]+/g, '-')
    .replace(/^-+|-+$/g, '');
  if (!name || name.length > 64) {
    throw new Error('Skill name must contain 1-64 lowercase ASCII letters, digits, or hyphens');
  }
  return name;
}

function skillMarkdown({ name, description, instructions }: UserSkill): string {
  // A JSON string is a YAML string too, whatever the description contains.
  const quoted = JSON.stringify(description.replaceAll('\n', ' '));
  return `---\nname: ${name}\ndescription: ${quoted}\n---\n\n# ${name}\n\n${instructions}\n`;
}
