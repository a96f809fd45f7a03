import type { Market } from '../../shared/contracts/foundation.js';
import { skillMediaBaseUrls } from '../../shared/contracts/skill-media-base-urls.js';
import type { AppLocale } from '../../shared/copy/locale.js';

/** The readers for whom skills are listed, and where their pictures lie. */
export interface SkillDiscoveryContext {
  market: Market;
  locale: AppLocale;
  mediaBaseUrl: string;
  /** Asked each time: a sandbox may be installed while the application runs. */
  missingTools?(): readonly string[];
}

let discovery: SkillDiscoveryContext = {
  market: 'global',
  locale: 'en-US',
  mediaBaseUrl: skillMediaBaseUrls.global,
};

/** Once, when the process starts, before anybody asks for skills. */
export function configureSkillDiscovery(context: SkillDiscoveryContext): void {
  const { mediaBaseUrl } = context;
  if (!mediaBaseUrl.startsWith('https://')) throw new Error('Skill media base URL must use HTTPS');
  discovery = { ...context, mediaBaseUrl: mediaBaseUrl.replace(/\/$/, '') };
}

export function skillDiscovery(): SkillDiscoveryContext {
  return discovery;
}
