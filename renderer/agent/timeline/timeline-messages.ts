/*
 * Holds wording for the timeline, Chinese first and English second.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

export const timelineMessages = {
  'membership.viewPlans': ['查看套餐', 'View plans'],
} as const satisfies MessageFamily;
