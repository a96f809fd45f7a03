/*
 * Supplies one fixed set of workspace capabilities, meaning skills, featured skills and tools, for
 * scenes that need a filled skill library. A small builder turns names and texts into skill
 * summaries, and the exported object combines them with a table of tools. Its cover pictures come
 * from the same source as those of the preview workspace.
 */
import type { PiSkillSummary } from '../../shared/contracts/skills.js';
import type { WorkspaceCapabilities } from '../../shared/contracts/workspace.js';
import { picture } from './preview-workspace.js';

/**
 * Fills in what the samples share and spreads `more` last, so any field can be overridden.
 * `skill('house-voice', …, { source: 'custom' })` gets the id `/skills/house-voice/SKILL.md` and
 * the source `custom`, while a call without `more` ends up as `package`.
 */
function skill(name: string, displayName: string, description: string, more: Partial<PiSkillSummary> = {}) {
  const source = more.source ?? 'package';
  return { id: `/skills/${name}/SKILL.md`, name, displayName, description, source, locationLabel: '', ...more };
}

/**
 * Kept apart because it is listed twice, among the skills and, with a title added, among the
 * featured ones; both entries must carry the same id. It is the sample with the optional detail
 * fields filled in.
 */
const night = skill('night-from-day', 'Night from day', 'Relights a daytime picture after sunset. Shapes stay.', {
  cover: picture('night'),
  sourceCovers: [picture('morning')],
  category: 'E-Commerce',
  categoryTags: ['E-Commerce', 'Light'],
  howToUse:
    '1. Select one daytime picture on the canvas.\n2. Name the **one lamp** that lights it.\n3. Answer the one question it asks.',
  howToUseExamples: [{ prompt: 'Make it night, lit by the lantern by the door.' }],
  similarSkills: [
    { id: 'seen-from-above', displayName: 'Seen from above', difference: 'Moves the camera and leaves the light.' },
  ],
  locales: {
    'zh-CN': { displayName: '日景转夜景', description: '为白天的照片重新布置日落后的光。', category: '电商' },
  },
});

/**
 * Each tool is written as a row of capability, name and description, and the mapping adds the
 * fields that are equal for all of them.
 */
export const sampleCapabilities: WorkspaceCapabilities = {
  sessionId: 'session-1',
  projectId: 'project-1',
  shell: { locations: [], runs: [] },
  skills: [
    skill('new-places', 'Product in new places', 'Keeps one product while everything around it changes.', {
      cover: picture('clay'),
      sourceCovers: [picture('jar')],
    }),
    night,
    skill('seen-from-above', 'Seen from above', 'Lift the camera, keep the place', { cover: picture('tea') }),
    skill('still-life', 'Still life from a list', 'Name the things, get the table', { cover: picture('persimmon') }),
    skill('pattern-on-cloth', 'Pattern on cloth', 'Repeats that follow every fold', { cover: picture('cloth') }),
    skill('create-custom-skill', 'Create a skill', 'Nobody chooses it by hand'),
    skill('house-voice', 'House voice', 'Rewrites any text the way the brand speaks', { source: 'custom' }),
    skill('shot-list', 'Shot list', 'Turns a script into numbered shots', { source: 'project' }),
  ],
  featuredSkills: [{ ...night, title: 'Night from day' }],
  skillPackage: { version: '1.0.0', updating: false },
  models: [],
  tools: [
    ['agent.grep', 'grep', 'Search file contents'],
    ['system.shell.exec.elevated', 'shell_exec', 'Run a command'],
    ['ambrel.vevavi_inspect', 'vevavi_inspect', 'Inspect'],
    ['ambrel.image_inspect', 'image_inspect', 'Inspect'],
    ['ambrel.music_use', 'music_use', 'Put a track of the music package on a card'],
    ['ambrel.browser', 'browser', 'Browse'],
  ].map(([capability = '', name = '', description = '']) => ({
    capability,
    name,
    description,
    category: '',
    provider: 'Ambrel',
    approval: 'none',
    enabled: true,
  })),
};
