/*
 * Draws the section of featured skills, either as a grid of cards or as a carousel. It keeps no
 * state: the list, the active index and the expanded flag come from the owner, and each action
 * goes back through a callback. Cards and slides share one preview, which draws a picture only
 * where the skill has a cover of its own.
 */
import './featured.css';
import { type ReactNode, useId } from 'react';
import type { FeaturedSkillSummary } from '../../../shared/contracts/skills.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { FeaturedCarousel } from './featured-carousel.js';
import { featuredSkillCopy, hasCustomSkillCover } from './featured-skill-copy.js';
import { SkillCover } from './skill-cover.js';

export interface FeaturedSkillsProps {
  skills: FeaturedSkillSummary[];
  /** All of them side by side, not one after the other. */
  expanded: boolean;
  /**
   * Position in `skills` of the card in the middle, counted from 0.
   */
  activeIndex: number;
  onToggleExpanded(): void;
  /**
   * True asks the automatic turning to stop, false lets it go on.
   */
  onPauseChange(paused: boolean): void;
  /**
   * One step back or forward. Wrapping past either end is up to the owner.
   */
  onMove(delta: -1 | 1): void;
  onActiveIndexChange(index: number): void;
  onOpenDetail(skill: FeaturedSkillSummary): void;
}

/** The featured skills of the home. Without a skill package there are none, and nothing is drawn. */
export function FeaturedSkills(props: FeaturedSkillsProps): ReactNode {
  const { skills, expanded } = props;
  const { t } = useLocale();
  const headingId = useId();
  // Placed after the hooks, which must run in the same order on every render. It also spares the
  // carousel an empty ring, whose slider would run from 0 to -1.
  if (skills.length === 0) return null;
  return (
    <section className="home__section" aria-labelledby={headingId}>
      <header className="home__head">
        <p className="eyebrow">{t('projects.featured.eyebrow')}</p>
        <h2 id={headingId}>{t('projects.featured.heading')}</h2>
        <button
          type="button"
          className={`btn btn--small btn--flush skills__toggle ${expanded ? 'is-expanded' : ''}`}
          aria-expanded={expanded}
          onClick={props.onToggleExpanded}
        >
          {t(expanded ? 'projects.featured.collapse' : 'projects.featured.expand')}
          <Icon name="chevron" className="icon--small icon--down" />
        </button>
      </header>
      {expanded ? (
        <div className="skills">
          {skills.map((skill) => (
            <SkillCard key={skill.name} skill={skill} onOpen={() => props.onOpenDetail(skill)} />
          ))}
        </div>
      ) : (
        <FeaturedCarousel {...props} />
      )}
    </section>
  );
}

/**
 * The whole card is one button, so the motion of its cover is for show and has no controls of its
 * own.
 */
function SkillCard({ skill, onOpen }: { skill: FeaturedSkillSummary; onOpen(): void }): ReactNode {
  const { t, locale } = useLocale();
  const { title, description } = featuredSkillCopy(skill, locale);
  return (
    <button type="button" className="skill" onClick={onOpen}>
      <SkillPreview skill={skill} autoMotion />
      <strong>{title}</strong>
      <span className="skill__text">{description}</span>
      <span className="skill__more">
        {t('projects.featured.viewDetail')}
        <Icon name="chevron" className="icon--small" />
      </span>
    </button>
  );
}

export function SkillPreview({ skill, autoMotion }: { skill: FeaturedSkillSummary; autoMotion: boolean }): ReactNode {
  // Without a cover of its own the card keeps only its text, and the placeholder is not shown.
  if (!hasCustomSkillCover(skill.cover)) return null;
  // The pictures are the skill's own here; only the dialog lays those of the locale over them.
  const { cover, coverMotion, sourceCovers } = skill;
  return (
    <span aria-hidden="true">
      <SkillCover {...{ cover, coverMotion, sourceCovers, autoMotion }} previewImages />
    </span>
  );
}
