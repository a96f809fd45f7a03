/*
 * Lays the skills out as a ring with one card in the middle, and turns clicks, arrow keys and the
 * range slider into calls to its owner. The owner holds the active index; each card's offset is
 * worked out anew from it on every render and passed to the style sheet as `--offset`. Pointer and
 * focus inside the section ask the owner to pause, and leaving asks it to go on.
 */
import type { CSSProperties, KeyboardEvent, ReactNode } from 'react';
import type { FeaturedSkillSummary } from '../../../shared/contracts/skills.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { featuredSkillCopy } from './featured-skill-copy.js';
import { type FeaturedSkillsProps, SkillPreview } from './featured-skills.js';

/** How far a card lies from the one in the middle, the shorter way round. Half of an even ring keeps its side. */
export function wrappedCarouselOffset(index: number, activeIndex: number, count: number): number {
  // Both indexes must lie between 0 and count - 1, as at most one turn is corrected. With 5 cards
  // and card 0 active, card 4 is at distance 4, more than 2.5, and so lies at 4 - 5 = -1.
  const distance = index - activeIndex;
  // The comparison is strict, so with 4 cards a distance of 2 stays 2 and -2 stays -2.
  if (distance > count / 2) return distance - count;
  if (distance < -count / 2) return distance + count;
  return distance;
}

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** One skill in the middle, its neighbours at the edges. It rests under the hand. */
export function FeaturedCarousel(props: FeaturedSkillsProps): ReactNode {
  const { skills, activeIndex, onMove, onPauseChange } = props;
  const { t } = useLocale();
  const onKeyDown = (event: KeyboardEvent) => {
    // Any other key finds no step and is left to the browser.
    const step = ({ ArrowLeft: -1, ArrowRight: 1 } as const)[event.key];
    if (!step) return;
    // Keys pressed in the range input bubble up to this handler as well. Without this the input
    // would also step by itself, and one press would count twice.
    event.preventDefault();
    onMove(step);
  };
  return (
    <section
      className="carousel"
      aria-roledescription="carousel"
      aria-label={t('projects.featured.eyebrow')}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys turn it.
      tabIndex={0}
      onPointerEnter={() => onPauseChange(true)}
      onPointerLeave={() => onPauseChange(false)}
      onFocus={() => onPauseChange(true)}
      onBlur={(event) => {
        // React's blur bubbles, so it also arrives when focus goes from one control in the
        // carousel to another. `relatedTarget` is the element that gains focus; when it is null,
        // `contains` is false and the pause ends.
        if (!event.currentTarget.contains(event.relatedTarget)) onPauseChange(false);
      }}
      onKeyDown={onKeyDown}
    >
      <div className="carousel__stage">
        {skills.map((skill, index) => (
          <Slide
            key={skill.name}
            skill={skill}
            number={index + 1}
            total={skills.length}
            offset={wrappedCarouselOffset(index, activeIndex, skills.length)}
            onClick={() => (index === activeIndex ? props.onOpenDetail(skill) : props.onActiveIndexChange(index))}
          />
        ))}
        <IconButton
          icon="chevron"
          label={t('projects.featured.previous')}
          className="carousel__step"
          iconClassName="icon--back"
          onClick={() => onMove(-1)}
        />
        <IconButton
          icon="chevron"
          label={t('projects.featured.next')}
          className="carousel__step carousel__step--next"
          onClick={() => onMove(1)}
        />
      </div>
      <div className="carousel__ruler">
        <span className="note">
          {twoDigits(activeIndex + 1)} / {twoDigits(skills.length)}
        </span>
        <span className="ticks" aria-hidden="true">
          {skills.map(({ name }, index) => (
            <i key={name} className={index === activeIndex ? 'is-active' : ''} />
          ))}
        </span>
        <input
          type="range"
          min={0}
          max={skills.length - 1}
          value={activeIndex}
          aria-label={t('projects.featured.slider')}
          onChange={(event) => props.onActiveIndexChange(Number(event.currentTarget.value))}
        />
      </div>
    </section>
  );
}

/**
 * The carousel decides what a click means: the card in the middle opens its details, another one
 * is brought to the middle.
 */
function Slide({
  skill,
  number,
  total,
  offset,
  onClick,
}: {
  skill: FeaturedSkillSummary;
  number: number;
  total: number;
  offset: number;
  onClick(): void;
}): ReactNode {
  const { t, locale } = useLocale();
  const { title, description } = featuredSkillCopy(skill, locale);
  const active = offset === 0;
  // The middle card and its direct neighbours. The others stay in the document, but the Tab key
  // skips them.
  const visible = Math.abs(offset) <= 1;
  return (
    <button
      type="button"
      className={`slide ${visible ? 'is-visible' : ''} ${active ? 'is-active' : ''}`}
      style={{ '--offset': offset } as CSSProperties}
      aria-label={t('projects.featured.slide', { title, index: number, total })}
      aria-current={active || undefined}
      tabIndex={visible ? undefined : -1}
      onClick={onClick}
    >
      <SkillPreview skill={skill} autoMotion={active} />
      <span className="slide__text">
        <span className="note" aria-hidden="true">
          {twoDigits(number)}
        </span>
        <strong>{title}</strong>
        <span>{description}</span>
        <span className="slide__more">
          {t('projects.featured.viewDetail')}
          <Icon name="chevron" className="icon--small" />
        </span>
      </span>
    </button>
  );
}
