/*
 * Shows one example prompt with a button that copies it to the clipboard. A success changes the
 * button's label for a while, and a failure is shown as an alert until the next try.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';

const copiedShownMs = 1_800;

/** Something to say to a skill, to take along. */
export function SkillExample({ prompt }: { prompt: string }): ReactNode {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  const [isCopied, setCopied] = useState(false);
  const [failure, setFailure] = useState<string>();
  useEffect(() => {
    if (!isCopied) return;
    // A second press while the label still shows does not prolong it: state and effect stay as
    // they are, so presses at 0 and 1,000 ms both end at 1,800 ms.
    const timer = setTimeout(() => setCopied(false), copiedShownMs);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = async () => {
    setFailure(undefined);
    try {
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
