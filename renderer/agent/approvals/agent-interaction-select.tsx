import { type KeyboardEvent, type ReactNode, useId } from 'react';
import type { InteractionField, InteractionValue } from '../../../shared/contracts/agent-execution.js';
import { generationModel } from '../../../shared/generation/generation-interaction-fields.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { ListedChoice } from '../../app/ui/choice-list.js';
import { Icon } from '../../app/ui/icon.js';
import { interactionOptionLabel } from './interaction-request.js';

export interface AgentInteractionSelectProps {
  field: InteractionField;
  value: InteractionValue;
  label: string;
  /** How the value is shown. Models have their own names. */
  displayText: string;
  /** Stands before the name where models are chosen. */
  modelIcon?: 'image' | 'video';
  disabled: boolean;
  onSelect(value: string): void;
}

/** One choice of a form: a word that opens its list, if there is one. */
export function AgentInteractionSelect(props: AgentInteractionSelectProps): ReactNode {
  const { field, value, label, modelIcon, disabled, onSelect } = props;
  const { t } = useLocale();
  const id = useId();

  const options = field.options ?? [];
  const found = options.findIndex((option) => option.value === String(value));
  const selected = options[Math.max(0, found)];
  const optionLabel = selected?.label ?? String(value);
  const text = modelIcon ? modelName(String(value), optionLabel) : props.displayText;
  const content = (
    <>
      {modelIcon && <Icon name={modelIcon} className="icon--small" />}
      <span className="cut">{text}</span>
    </>
  );
  if (disabled || !selected) {
    return (
      <span className="plan__setting" title={selected ? optionLabel : label}>
        <span className="unseen">{label}</span>
        {content}
      </span>
    );
  }

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const next = step && options[(Math.max(0, found) + step + options.length) % options.length];
    if (!next) return;
    event.preventDefault();
    onSelect(next.value);
  };
  return (
    <span className="plan__select">
      <button
        type="button"
        className="btn"
        aria-label={`${label}: ${text}`}
        aria-haspopup="listbox"
        popoverTarget={id}
        onKeyDown={onKeyDown}
      >
        {content}
        <Icon name="chevron" className="icon--small icon--down" />
      </button>
      {/* Above everything, or the end of the conversation would cut it off. */}
      <span id={id} className="menu" role="listbox" aria-label={label} popover="auto">
        {options.map((option) => (
          <ListedChoice
            key={option.value}
            tabIndex={-1}
            isChosen={option === selected}
            className={option === selected ? 'is-active' : ''}
            popoverTarget={id}
            popoverTargetAction="hide"
            onClick={() => onSelect(option.value)}
          >
            <span className="cut">
              {/* An agent that names no model but by its id leaves the name to us. */}
              {modelIcon && option.label === option.value
                ? modelName(option.value, option.label)
                : interactionOptionLabel({ field, ...option, translate: t })}
            </span>
          </ListedChoice>
        ))}
      </span>
    </span>
  );
}

/** The catalog's name for a model, else what the agent calls it, without its remarks. */
function modelName(value: string, label: string): string {
  return generationModel(value)?.label ?? label.replace(/\s*[(（][^)）]*[)）]\s*$/, '');
}
