/*
 * Shows one skill in a dialog and offers to try it in the sample project. Names and description
 * come from the copy helper, the other fields from the skill with the entry of the locale laid
 * over it. Using the skill closes the dialog first, then hands the project, a canvas title and the
 * skill's name to the owner.
 */
import './featured.css';
import type { ReactNode } from 'react';
import type { FeaturedSkillSummary } from '../../../shared/contracts/skills.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Dialog, DialogHead } from '../../app/ui/dialog.js';
import { Icon } from '../../app/ui/icon.js';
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
  skill: FeaturedSkillSummary;
  locale: AppLocale;
  sampleProjectId?: string;
  phase: PresencePhase;
  onClose(): void;
  onStartSampleSkill(projectId: string, title: string, skillName: string): void;
}): ReactNode {
  const { t } = useLocale();
  const { title, description } = featuredSkillCopy(skill, locale);
  // The later spread wins: a field in the locale's entry replaces the skill's own, and a missing
  // entry adds nothing.
  const { cover, coverMotion, sourceCovers, category, howToUse, name } = { ...skill, ...skill.locales?.[locale] };
  const use = () => {
    onClose();
    // The button is disabled without a sample project; the check also narrows the id to a string.
    // The canvas is looked up with the untranslated skill, because canvas titles are the same in
    // every language.
    if (sampleProjectId !== undefined) onStartSampleSkill(sampleProjectId, sampleVevaviOfSkill(skill), name);
  };
  return (
    <Dialog className="skill-dialog" phase={phase} onClose={onClose}>
      {hasCustomSkillCover(cover) && <SkillCover {...{ cover, coverMotion, sourceCovers }} lazy={false} />}
      <DialogHead eyebrow={category} heading={title} closeLabel={t('skills.detail.close')} />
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
    </Dialog>
  );
}
