/*
 * Holds the panel's texts as pairs, Chinese first and English second.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

/**
 * The `as const satisfies` pair checks the shape yet keeps the literal keys, so a key put together
 * from a typed source or category, such as `capability.tools.category.web`, is still a known key.
 */
export const capabilityMessages = {
  'capability.label': ['项目能力', 'Project capabilities'],
  'capability.skills.source.package': ['Ambrel', 'Ambrel'],
  'capability.skills.source.app': ['应用内置', 'App built-in'],
  'capability.skills.source.custom': ['本地自定义', 'Local custom'],
  'capability.skills.source.project': ['项目', 'Project'],
  'capability.skills.empty': [
    '这个项目中没有 Skill。可以在项目的 .agents/skills 下添加 SKILL.md。',
    "No Skill found in this Project. Add a SKILL.md under the Project's .agents/skills.",
  ],
  'capability.tools.enabled': ['可用', 'Available'],
  'capability.tools.disabled': ['不可用', 'Unavailable'],
  'capability.tools.category.agent': ['Agent 工具', 'Agent tools'],
  'capability.tools.category.vevavi': ['画布工具', 'Vevavi tools'],
  'capability.tools.category.web': ['网页交互', 'Web interaction'],
} as const satisfies MessageFamily;
