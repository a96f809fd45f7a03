import { useMemo } from 'react';
import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import { useWorkspaceCapabilities } from '../../app/replica/use-workspace-capabilities.js';
import { chosenByHand } from './skill-copy.js';

/** The skills that a conversation can use, read again whenever the key changes. Without them "/" offers commands alone. */
export function useSessionSkills(sessionId: string, reloadKey: string): PiSkillSummary[] {
  const { capabilities, failure } = useWorkspaceCapabilities(sessionId, {
    failureKey: 'skills.error.load',
    reloadKey,
  });
  return useMemo(() => (failure ? [] : (capabilities?.skills ?? []).filter(chosenByHand)), [capabilities, failure]);
}
