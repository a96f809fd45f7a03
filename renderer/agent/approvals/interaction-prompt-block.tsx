import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { plainText } from './plain-text.js';

const closedLines = 4;

/** The very words that a model will get. Make a new one for other words. */
export function InteractionPromptBlock({ prompt }: { prompt: string }): ReactNode {
  const { t } = useLocale();
  const text = useRef<HTMLParagraphElement>(null);
  const [expanded, setExpanded] = useState(false);
  const [copied, setCopied] = useState<boolean>();
  const isLong = useIsTallerThan(text, closedLines);
  const copy = () =>
    navigator.clipboard.writeText(prompt).then(
      () => setCopied(true),
      () => setCopied(false),
    );
  return (
    <section className="prompt" aria-label={t('agent.interaction.prompt')}>
      <p ref={text} lang={textLanguage(prompt)} className={expanded ? 'prompt__text' : 'prompt__text first-lines'}>
        {plainText(prompt)}
      </p>
      <div className="row prompt__foot">
        {isLong && (
          <button type="button" className="text-btn" aria-expanded={expanded} onClick={() => setExpanded(!expanded)}>
            {t(expanded ? 'agent.interaction.promptCollapse' : 'agent.interaction.promptExpand')}
          </button>
        )}
        <button type="button" className="text-btn" onClick={() => void copy()}>
          {t('agent.interaction.promptCopy')}
        </button>
        <span role="status" className="note">
          {copied !== undefined && t(copied ? 'agent.interaction.promptCopied' : 'agent.interaction.promptCopyFailed')}
        </span>
      </div>
    </section>
  );
}

/** Measured again whenever the element changes its size. */
function useIsTallerThan(element: RefObject<HTMLElement | null>, lines: number): boolean {
  const [isTaller, setIsTaller] = useState(false);
  useLayoutEffect(() => {
    const { current } = element;
    if (!current || typeof ResizeObserver === 'undefined') return;
    const measure = () => {
      const lineHeight = Number.parseFloat(getComputedStyle(current).lineHeight);
      setIsTaller(current.scrollHeight > lines * lineHeight + 1);
    };
    const observer = new ResizeObserver(measure);
    observer.observe(current);
    measure();
    return () => observer.disconnect();
  }, [element, lines]);
  return isTaller;
}
