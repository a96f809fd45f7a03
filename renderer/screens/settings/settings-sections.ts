import type { ComponentType } from 'react';
import { FeedbackForm } from '../../app/feedback/feedback-form.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { AppUpdateSetting } from './app-update-setting.js';
import { AccountFact, VersionFact } from './application-facts.js';
import { SkillsList, ToolsList } from './capability-sections.js';
import { ComponentUpdatesSetting } from './component-updates-setting.js';
import { AppearanceSetting, LanguageSetting } from './interface-settings.js';
import { MusicPackageSetting } from './music-package-setting.js';

export interface SettingsSection {
  id: 'general' | 'feedback' | 'skills' | 'tools';
  /** A line above the title, the same in every language. */
  eyebrow: string;
  title: MessageKey;
  description: MessageKey;
  parts: readonly ComponentType[];
}

/**
 * All that the settings window offers, from top to bottom. This is the one place that decides it: a part is listed from
 * the day on which the service behind it works, since a button that can only fail is worse than none.
 */
export const settingsSections: readonly [SettingsSection, ...SettingsSection[]] = [
  {
    id: 'general',
    eyebrow: 'APP',
    title: 'settings.sections.general',
    description: 'settings.sections.general.description',
    parts: [
      LanguageSetting,
      AppearanceSetting,
      AppUpdateSetting,
      ComponentUpdatesSetting,
      MusicPackageSetting,
      AccountFact,
      VersionFact,
    ],
  },
  {
    id: 'feedback',
    eyebrow: 'SUPPORT',
    title: 'settings.sections.feedback',
    description: 'settings.sections.feedback.description',
    parts: [FeedbackForm],
  },
  {
    id: 'skills',
    eyebrow: 'WORKSPACE',
    title: 'settings.sections.skills',
    description: 'settings.sections.skills.description',
    parts: [SkillsList],
  },
  {
    id: 'tools',
    eyebrow: 'WORKSPACE',
    title: 'settings.sections.tools',
    description: 'settings.sections.tools.description',
    parts: [ToolsList],
  },
];
