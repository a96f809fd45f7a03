/*
 * Shows the title, description and starter buttons that an agent definition names by message key.
 * A press looks up the prompt that belongs to the button's label and hands the finished text to
 * `onStart`; nothing is sent from here.
 */
import './composer-footer.css';
import type { ReactNode } from 'react';
import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon } from '../../app/ui/icon.js';

/** What an empty conversation offers. A press writes the words, and the user sends them. */
export function AgentConversationStarter({
  ui,
  disabled,
  onStart,
}: {
  ui: AgentDefinition['ui'];
  disabled: boolean;
  /**
   * Receives translated text, not a key: a starter with the label key `a.b` passes on the message
   * found under `a.b.prompt`.
   */
  onStart(prompt: string): void;
}): ReactNode {
  const { t } = useLocale();
  // The messages of every definition are in the catalog.
  const text = (key: string) => t(key as MessageKey);
  return (
    <section className="starter" aria-label={t('agent.session.starter')}>
      <Icon name="sparkle" />
      <h2>{text(ui.emptyTitleKey)}</h2>
      <p>{text(ui.emptyDescriptionKey)}</p>
      <div>
        {ui.starters.map(({ labelKey }) => (
          <button
            key={labelKey}
            type="button"
            className="starter__item"
            disabled={disabled}
            onClick={() => onStart(text(`${labelKey}.prompt`))}
          >
            {text(labelKey)}
            <Icon name="chevron" className="icon--small" />
          </button>
        ))}
      </div>
    </section>
  );
}
