/*
 * Shows one skill of the library as a card with a cover, its title and description, its source and
 * the buttons to open, favor and use it. The card holds no state: what it shows comes in as props,
 * and each action goes back through a callback. hasSkillPicture is the rule for whether a skill
 * suits a picture, but the card leaves that decision to its owner.
 */
import type { ReactNode } from 'react';
import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { IconButton } from '../../app/ui/icon-button.js';
import mark from '../../app/ui/mark.svg';
import { hasCustomSkillCover } from '../../screens/featured/featured-skill-copy.js';
import { SkillCover } from '../../screens/featured/skill-cover.js';
import { skillCopy } from './skill-copy.js';

export interface SkillCardProps {
  skill: PiSkillSummary;
  /**
   * False shows written lines as the cover.
   */
  hasPicture: boolean;
  isFavorite: boolean;
  /**
   * Passed on to SkillCover. The card does not change its cover by itself; the owner has to set
   * hasPicture to false.
   */
  onCoverError(): void;
  onToggleFavorite(): void;
  onOpen(): void;
  onUse(): void;
}

/** Skills that deal with words, and those of a project, say what they do better than any picture. */
export function hasSkillPicture({ source, category, categoryTags = [], cover }: PiSkillSummary): boolean {
  // Only the first tag counts: a package skill tagged Image, then Text may keep its picture, one
  // tagged Text first may not. Skills from other sources are not judged by category.
  const isAboutText = source === 'package' && (category === 'Text' || categoryTags[0] === 'Text');
  return source !== 'project' && !isAboutText && hasCustomSkillCover(cover);
}

/**
 * The rest gathers the four callbacks under "on".
 */
export function SkillCard({ skill, hasPicture, isFavorite, ...on }: SkillCardProps): ReactNode {
  const { t, locale } = useLocale();
  const { title, description } = skillCopy(skill, locale);
  const { cover, coverMotion, sourceCovers, source, name } = skill;
  // The article itself is not clickable, because buttons must not be nested: opening, favoring and
  // using are separate buttons side by side.
  return (
    <article className="skill-card">
      {hasPicture ? (
        <SkillCover
          cover={cover}
          coverMotion={coverMotion}
          sourceCovers={sourceCovers}
          previewImages
          onCoverError={on.onCoverError}
        />
      ) : (
        <WrittenCover />
      )}
      <button
        type="button"
        className="skill-card__open"
        title={t('skills.library.viewDetail', { title })}
        onClick={on.onOpen}
      >
        <strong className="cut">{title}</strong>
        <span className="first-lines">{description}</span>
      </button>
      <footer>
        <span className="note">
          {source === 'package' && <img src={mark} alt="" />}
          {t(`capability.skills.source.${source}`)}
        </span>
        <IconButton
          icon="favorite"
          label={t(isFavorite ? 'skills.library.unfavoriteNamed' : 'skills.library.favoriteNamed', { title })}
          title={t(isFavorite ? 'skills.library.unfavorite' : 'skills.library.favorite')}
          className="icon-btn--small"
          aria-pressed={isFavorite}
          onClick={on.onToggleFavorite}
        />
        <button
          type="button"
          className="btn btn--small btn--line"
          aria-label={t('skills.library.useNamed', { name })}
          onClick={on.onUse}
        >
          {t('skills.library.use')}
        </button>
      </footer>
    </article>
  );
}

/** Lines of writing, in place of a picture. */
function WrittenCover(): ReactNode {
  // Pure decoration, hidden from screen readers; title and description follow as real text.
  return (
    <span className="skill-cover skill-cover--written" aria-hidden="true">
      <i />
      <i />
      <i />
    </span>
  );
}
