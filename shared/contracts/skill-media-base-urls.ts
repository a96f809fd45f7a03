import type { Market } from './foundation.js';

/** Where covers of skills are found when no setting names another place. */
export const skillMediaBaseUrls: Readonly<Record<Market, string>> = Object.freeze({
  global: 'https://media.ambrel.invalid/desktop',
  cn: 'https://media.ambrel-cn.invalid/desktop',
});
