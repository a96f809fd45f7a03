import './composer-footer.css';
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';

/** What an empty conversation offers. A press writes the words, and the user sends them. */
export function AgentConversationStarter({
  title,
  description,
  starters,
  disabled,
  onStart,
}: {
  title: string;
  description: string;
  starters: { id: string; label: string; prompt: string }[];
  disabled: boolean;
  onStart(prompt: string): void;
}): ReactNode {
  const { t } = useLocale();
  return (
    <section className="starter" aria-label={t('agent.session.starter')}>
      <Icon name="sparkle" />
      <h2>{title}</h2>
      <p>{description}</p>
      <div>
        {starters.map(({ id, label, prompt }) => (
          <button key={id} type="button" className="starter__item" disabled={disabled} onClick={() => onStart(prompt)}>
            {label}
            <Icon name="chevron" className="icon--small" />
          </button>
        ))}
      </div>
    </section>
  );
}
