import type { ComponentType } from 'react';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { AccountFact, VersionFact } from './application-facts.js';
import { AppearanceSetting, LanguageSetting } from './interface-settings.js';
import { MusicPackageSetting } from './music-package-setting.js';

export interface SettingsSection {
  id: 'general' | 'feedback' | 'skills' | 'tools';
  /** The same in every language. */
  eyebrow: string;
  title: MessageKey;
  description?: MessageKey;
  parts: readonly ComponentType[];
}

/**
 * All that the settings window offers, from top to bottom. This is the one place that decides it: a part is listed from
 * the day on which the service behind it works, since a button that can only fail is worse than none. Awaited are the
 * updates of the application and of the agent's components, bug reports, and the lists of skills and tools.
 */
export const settingsSections: readonly [SettingsSection, ...SettingsSection[]] = [
  {
    id: 'general',
    eyebrow: 'APP',
    title: 'settings.sections.general',
    // Its description speaks of updates, and comes with them.
    parts: [LanguageSetting, AppearanceSetting, MusicPackageSetting, AccountFact, VersionFact],
  },
];
