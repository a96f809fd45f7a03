/*
 * Offers two ways to a skill of one's own: starting from an idea, or bringing in a file or folder.
 * The first sends a ready prompt at once. The second asks the desktop host to import the source,
 * then puts the returned name and path into a prompt. Either prompt leaves through onChoose, and a
 * failed import stays here as an alert.
 */
import { type ReactNode, useState } from 'react';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';

/**
 * Translation keys in the order of the numbered track. The list writes a literal 0 before index +
 * 1, giving 01, 02 and 03, which fits up to nine steps.
 */
const steps = [
  'skills.create.agent.trackIdea',
  'skills.create.agent.trackIntake',
  'skills.create.agent.trackSkill',
] as const;

/** How users come by skills of their own. Both ways end in a message to the agent, who does the work. */
export function SkillIntake({
  sessionId,
  onChoose,
  onBack,
}: {
  sessionId: string;
  onChoose(text: string): void;
  onBack(): void;
}): ReactNode {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  const [failure, setFailure] = useState<string>();
  const [isChoosing, setChoosing] = useState(false);

  const importFrom = async (sourceKind: 'file' | 'folder') => {
    // An earlier failure goes away before the new try, so an old alert cannot be taken for its
    // result.
    setFailure(undefined);
    setChoosing(true);
    try {
      // Without a desktop bridge the optional call gives undefined. An empty result sends no
      // message and shows no failure; the buttons just become usable again.
      const imported = await ambrelDesktop()?.importSkillForIntake(sessionId, sourceKind);
      if (imported) {
        const { name, intakePath: path } = imported;
        onChoose(t('skills.intake.existingPrompt', { name, path }));
      }
    } catch (error) {
      setFailure(intakeFailure(errorMessage(error, 'skills.error.intake'), error));
    }
    // The catch above swallows the failure, so this line is reached after success, an empty result
    // and an error alike. Otherwise both source buttons would stay disabled.
    setChoosing(false);
  };
  // Both buttons share isChoosing, so while one import runs the other cannot be started either.
  const source = (kind: 'file' | 'folder') => (
    <button type="button" className="skill-intake__source" disabled={isChoosing} onClick={() => importFrom(kind)}>
      <Icon name={kind === 'file' ? 'file' : 'collection'} />
      <strong>{t(`skills.create.import.${kind}`)}</strong>
      <span className="note">{t(`skills.create.import.${kind}Hint`)}</span>
    </button>
  );
  return (
    <section className="skill-intake" aria-label={t('skills.create.label')}>
      <header>
        <button type="button" className="btn btn--small btn--flush" onClick={onBack}>
          <Icon name="chevron" className="icon--small icon--back" />
          {t('skills.create.back')}
        </button>
        <p className="eyebrow">{t('skills.create.eyebrow')}</p>
        <h3>{t('skills.create.heading')}</h3>
      </header>
      <section>
        <p className="eyebrow">{t('skills.create.agent.eyebrow')}</p>
        <h4>
          {t('skills.create.agent.titleLineOne')}
          <br />
          {t('skills.create.agent.titleLineTwo')}
        </h4>
        <p>{t('skills.create.agent.description')}</p>
        <ol aria-label={t('skills.create.agent.trackLabel')}>
          {steps.map((step, index) => (
            <li key={step}>
              <span className="note">0{index + 1}</span>
              {t(step)}
            </li>
          ))}
        </ol>
        <button type="button" className="btn btn--solid" onClick={() => onChoose(t('skills.intake.newPrompt'))}>
          {t('skills.create.agent.action')}
        </button>
        <p className="note">{t('skills.create.agent.localNote')}</p>
      </section>
      <section>
        <p className="eyebrow">{t('skills.create.import.eyebrow')}</p>
        <h4>{t('skills.create.import.title')}</h4>
        <p>{t('skills.create.import.description')}</p>
        {source('file')}
        {source('folder')}
        {failure && <p role="alert">{failure}</p>}
        <p className="note">{t('skills.create.import.safety')}</p>
      </section>
    </section>
  );
}

/** What is wrong with the chosen files only the host can say. */
function intakeFailure(message: string, error: unknown): string {
  // Anything thrown that is not an Error has no readable cause, and the general message then
  // stands alone.
  const cause = error instanceof Error ? error.message : '';
  // The cause is added in brackets unless the message already holds it: "Preparing the Skill
  // intake failed" with the cause "Select a file named SKILL.md" becomes "Preparing the Skill
  // intake failed (Select a file named SKILL.md)".
  return cause && !message.includes(cause) ? `${message} (${cause})` : message;
}
