import { createContext, useContext, useMemo } from 'react';
import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspaceCapabilities } from '../../app/replica/use-workspace-capabilities.js';
import { skillCopy } from './skill-copy.js';

/** What stands for the skills until they are read: there are some nearly always. */
export const unreadSkills: PiSkillSummary[] = [];

/** The skills that a conversation can use, read again whenever the key changes. Without them "/" offers commands alone. */
export function useSessionSkills(sessionId: string, reloadKey: string): PiSkillSummary[] {
  const { capabilities, failure } = useWorkspaceCapabilities(sessionId, {
    failureKey: 'skills.error.load',
    reloadKey,
  });
  return useMemo(() => (failure ? [] : (capabilities?.skills ?? unreadSkills)), [capabilities, failure]);
}

/** The skills of the conversation that is shown. */
export const SessionSkillsContext = createContext<PiSkillSummary[]>([]);

/** What the skill is called that a token such as `/skill:storyboard` asks for; nothing where there is none of this name. */
export function useSkillTitle(token: string | undefined): string | undefined {
  const { t, locale } = useLocale();
  const skill = useContext(SessionSkillsContext).find(({ name }) => token === `/skill:${name}`);
  // Nobody chooses this one by hand, so it is in no list.
  if (token === '/skill:create-custom-skill') return t('skills.create.label');
  return skill && skillCopy(skill, locale).title;
}
