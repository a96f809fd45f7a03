/*
 * Shows one skill in a dialog: cover, words, hints for use, example prompts and similar skills.
 * Title and description come from skillCopy, while the other texts are taken from the entry for
 * the current locale laid over the skill itself. Favouriting, using and closing are handed to the
 * caller through callbacks. What the dialog keeps for itself is whether the cover failed to load,
 * and each example keeps its own copy state. Sections without content are left out.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Dialog, DialogHead } from '../../app/ui/dialog.js';
import { Fold } from '../../app/ui/fold.js';
import { Icon } from '../../app/ui/icon.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { SkillCover } from '../../screens/featured/skill-cover.js';
import { SkillHowToUse } from '../../screens/featured/skill-how-to-use.js';
import { skillCopy } from './skill-copy.js';

/**
 * Upper bound for the similar skills: of five, the first three are shown in the order they come
 * in, and of two, both.
 */
const mostSimilar = 3;

/** All that is known of a skill, over the library. */
export function SkillDetail({
  skill,
  hasPicture,
  isFavorite,
  phase,
  onToggleFavorite,
  onUse,
  onClose,
}: {
  skill: PiSkillSummary;
  /**
   * The caller's verdict on the cover, which already counts a failure that was seen on the skill's
   * card.
   */
  hasPicture: boolean;
  isFavorite: boolean;
  phase: PresencePhase;
  onToggleFavorite(): void;
  onUse(): void;
  onClose(): void;
}): ReactNode {
  const { t, locale } = useLocale();
  const { title, description } = skillCopy(skill, locale);
  const localized = skill.locales?.[locale];
  const { name } = skill;
  // Later spreads win, so a localized field replaces the skill's own, and a field the locale lacks
  // keeps the skill's value. Spreading an undefined localized adds nothing. The empty lists stand
  // in when neither side has the field, so the length checks below need no guard.
  const { howToUse, howToUseExamples: examples = [], similarSkills = [] } = { ...skill, ...localized };
  // The localized category comes first, then the tags, then the raw category. The tags
  // 'E-Commerce' and 'Light' would read 'E-Commerce · Light'.
  const category = localized?.category ?? skill.categoryTags?.join(' · ') ?? skill.category;
  // Lives as long as this dialog stays mounted. The library keys the dialog by skill id, so
  // another skill starts with a fresh try.
  const [coverFailed, setCoverFailed] = useState(false);
  // Decides both the class and the cover: when loading fails, the dialog turns to its written
  // layout instead of keeping an empty picture area.
  const isPictured = hasPicture && !coverFailed;
  return (
    <Dialog
      className={isPictured ? 'skill-detail' : 'skill-detail skill-detail--written'}
      phase={phase}
      onClose={onClose}
    >
      {isPictured && (
        <SkillCover
          cover={skill.cover}
          coverMotion={skill.coverMotion}
          sourceCovers={skill.sourceCovers}
          comparison
          lazy={false}
          onCoverError={() => setCoverFailed(true)}
        />
      )}
      <div className="skill-detail__text">
        <DialogHead eyebrow={category} heading={title} closeLabel={t('skills.detail.close')} />
        <p>{description || t('skills.detail.fallbackDescription')}</p>
        {(howToUse || examples.length > 0) && (
          <section>
            <h3>{t('skills.detail.howToUse')}</h3>
            {howToUse && <SkillHowToUse text={howToUse} />}
            {examples.length > 0 && <h3>{t('skills.detail.example')}</h3>}
            {examples.map(({ prompt }) => (
              <SkillExample key={prompt} prompt={prompt} />
            ))}
          </section>
        )}
        {similarSkills.length > 0 && (
          <section>
            <h3>{t('skills.detail.similar')}</h3>
            {similarSkills.slice(0, mostSimilar).map(({ id, displayName, difference }) => (
              <Fold key={id} title={displayName}>
                <p>{difference}</p>
              </Fold>
            ))}
          </section>
        )}
        <footer className="dialog__foot">
          <code>/skill:{name}</code>
          <button type="button" className="btn" aria-pressed={isFavorite} onClick={onToggleFavorite}>
            <Icon name="favorite" />
            {t(isFavorite ? 'common.favorited' : 'skills.library.favoriteShort')}
          </button>
          <button type="button" className="btn btn--solid" onClick={onUse}>
            {t('skills.library.use')}
          </button>
        </footer>
      </div>
    </Dialog>
  );
}

const copiedShownMs = 1_800;

/** Something to say to a skill, to take along. */
function SkillExample({ prompt }: { prompt: string }): ReactNode {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  const [isCopied, setCopied] = useState(false);
  const [failure, setFailure] = useState<string>();
  useEffect(() => {
    // The timer starts when isCopied turns true. Its cleanup also runs on unmount, so no timer
    // outlives the example.
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), copiedShownMs);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = async () => {
    setFailure(undefined);
    try {
      // Awaited inside the try, so the button says "copied" after the clipboard has accepted the
      // text, and a refusal ends in the alert below.
      await navigator.clipboard.writeText(prompt);
      setCopied(true);
    } catch (error) {
      setFailure(errorMessage(error, 'skills.error.copyExample'));
    }
  };
  return (
    <div className="skill-example">
      <q>{prompt}</q>
      <button type="button" className="btn btn--small" onClick={copy}>
        {t(isCopied ? 'skills.detail.copied' : 'skills.detail.copyExample')}
      </button>
      {failure && <p role="alert">{failure}</p>}
    </div>
  );
}
