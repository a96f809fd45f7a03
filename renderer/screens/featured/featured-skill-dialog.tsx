import './featured.css';
import { type ReactNode, useId } from 'react';
import type { FeaturedSkill } from '../../../shared/contracts/skills.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { dismissOnBackdrop, useEscapeKey } from '../../app/ui/use-outside-dismiss.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { featuredSkillCopy, hasCustomSkillCover } from './featured-skill-copy.js';
import { sampleVevaviOfSkill } from './sample-workflows.js';
import { SkillCover } from './skill-cover.js';
import { SkillHowToUse } from './skill-how-to-use.js';

export function FeaturedSkillDialog({
  skill,
  locale,
  sampleProjectId,
  phase,
  onClose,
  onStartSampleSkill,
}: {
  skill: FeaturedSkill;
  locale: AppLocale;
  sampleProjectId?: string;
  phase: PresencePhase;
  onClose(): void;
  onStartSampleSkill(projectId: string, title: string, skillName: string): void;
}): ReactNode {
  const { t } = useLocale();
  const headingId = useId();
  const { title, description } = featuredSkillCopy(skill, locale);
  const { cover, coverMotion, sourceCovers, category, howToUse, name } = { ...skill, ...skill.locales?.[locale] };
  useEscapeKey(onClose, phase !== 'closing');
  const use = () => {
    onClose();
    if (sampleProjectId !== undefined) onStartSampleSkill(sampleProjectId, sampleVevaviOfSkill(skill), name);
  };
  return (
    <div className="veil" onPointerDown={(event) => dismissOnBackdrop(event, onClose)}>
      <article className="dialog skill-dialog" role="dialog" aria-modal="true" aria-labelledby={headingId}>
        {hasCustomSkillCover(cover) && <SkillCover {...{ cover, coverMotion, sourceCovers }} lazy={false} />}
        <header className="dialog__head">
          {category && <p className="eyebrow">{category}</p>}
          <h2 id={headingId}>{title}</h2>
          <button type="button" className="icon-btn" aria-label={t('skills.detail.close')} onClick={onClose}>
            <Icon name="close" />
          </button>
        </header>
        <p>{description || t('skills.detail.fallbackDescription')}</p>
        {howToUse && (
          <section>
            <h3>{t('skills.detail.howToUse')}</h3>
            <SkillHowToUse text={howToUse} />
          </section>
        )}
        <footer className="dialog__foot">
          <code>/skill:{name}</code>
          <button type="button" className="btn btn--solid" disabled={sampleProjectId === undefined} onClick={use}>
            {t('skills.library.use')}
            <Icon name="chevron" className="icon--small" />
          </button>
        </footer>
      </article>
    </div>
  );
}
