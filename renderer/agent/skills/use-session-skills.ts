import { useEffect, useState } from 'react';
import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';

/** The tools with which skills are taken in; nobody calls them by hand. */
const hiddenSkills: ReadonlySet<string> = new Set(['create-custom-skill', 'review-custom-skill']);

/** The skills that a conversation can use, read again whenever the key changes. */
export function useSessionSkills(sessionId: string, reloadKey: string): PiSkillSummary[] {
  const [skills, setSkills] = useState<PiSkillSummary[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for everything that changes the list.
  useEffect(() => {
    let current = true;
    const take = (next: PiSkillSummary[]) => {
      if (current) setSkills(next);
    };
    ambrelDesktop()
      ?.getWorkspaceCapabilities(sessionId)
      .then(
        (capabilities) => {
          if (capabilities?.sessionId === sessionId) {
            take(capabilities.skills.filter(({ name }) => !hiddenSkills.has(name)));
          }
        },
        () => take([]), // The menu then offers the commands alone.
      );
    return () => {
      current = false;
    };
  }, [sessionId, reloadKey]);
  return skills;
}
