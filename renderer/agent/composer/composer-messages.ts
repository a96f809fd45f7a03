import type { MessageFamily } from '../../app/locale/message-family.js';

export const composerMessages = {
  'composer.skillPlaceholder': ['描述你想让 {{skill}} 做什么', 'Describe what you want {{skill}} to do'],
} as const satisfies MessageFamily;
