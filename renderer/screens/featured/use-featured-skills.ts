import { useEffect, useState } from 'react';
import type { FeaturedSkillSummary } from '../../../shared/contracts/skills.js';
import { usePrefersReducedMotion } from '../../app/ui/use-prefers-reduced-motion.js';
import type { FeaturedSkillsProps } from './featured-skills.js';

export const featuredSkillAutoplayMs = 5000;

/** What the home keeps of its featured skills. Each stays in the middle for its full time, however it got there. */
export function useFeaturedSkills(
  skills: FeaturedSkillSummary[],
): FeaturedSkillsProps & { openSkill?: FeaturedSkillSummary; closeSkill(): void } {
  const count = skills.length;
  const reducedMotion = usePrefersReducedMotion();
  const [expanded, setExpanded] = useState(true);
  const [paused, setPaused] = useState(false);
  const [chosenIndex, setActiveIndex] = useState(0);
  const [openSkill, setOpenSkill] = useState<FeaturedSkillSummary>();
  // A new skill package may have fewer.
  const activeIndex = Math.max(0, Math.min(chosenIndex, count - 1));

  const plays = !reducedMotion && !expanded && !openSkill && !paused && count > 1;
  useEffect(() => {
    if (!plays) return;
    // Again and again: nothing moves while the window is hidden, and nothing would start it anew.
    const timer = setInterval(() => {
      if (document.visibilityState === 'visible') setActiveIndex((activeIndex + 1) % count);
    }, featuredSkillAutoplayMs);
    return () => clearInterval(timer);
  }, [plays, activeIndex, count]);

  return {
    skills,
    expanded,
    activeIndex,
    onToggleExpanded: () => setExpanded(!expanded),
    onPauseChange: setPaused,
    onMove: (delta) => setActiveIndex((activeIndex + delta + count) % count),
    onActiveIndexChange: setActiveIndex,
    onOpenDetail: setOpenSkill,
    openSkill,
    closeSkill: () => setOpenSkill(undefined),
  };
}
