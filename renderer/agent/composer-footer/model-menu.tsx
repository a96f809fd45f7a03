/*
 * Lets the user pick a model and, where the model has thinking levels, a level in a second list
 * that takes the place of the first. `ModelMenu` draws the button, `ModelChoice` switches between
 * the lists, and `ThinkingChoice` shows the levels. Nothing is reported until the choice is
 * complete: a model with levels reaches `onSelect` together with its level, one without them
 * reaches it at once.
 */
import { type ReactNode, useState } from 'react';
import type { ModelOption } from '../../../shared/contracts/application.js';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { ChoiceList, ListedChoice } from '../../app/ui/choice-list.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { FooterMenu, type FooterMenuProps } from './footer-menu.js';

export interface ModelMenuProps extends FooterMenuProps {
  models: ModelOption[];
  model: string;
  thinkingLevel?: ThinkingLevel;
  onSelect(model: string, thinkingLevel?: ThinkingLevel): void;
}

/** Which model answers and, for those that do, how hard it thinks first. */
export function ModelMenu(props: ModelMenuProps): ReactNode {
  const { models, model, thinkingLevel, onSelect, ...menu } = props;
  const { t } = useLocale();
  // A model that is not in the list is still named on the button, by its bare id.
  const selected = models.find(({ id }) => id === model);
  // Stays undefined without a level and is then filtered out, so the button reads "Model" rather
  // than "Model · ".
  const level = thinkingLevel && t(`agent.thinking.level.${thinkingLevel}`);
  return (
    <FooterMenu
      {...menu}
      name={t('agent.model.label')}
      title={t(menu.locked ? 'agent.model.lockedTitle' : 'agent.model.title')}
      text={[selected?.label ?? model, level].filter(Boolean).join(' · ')}
    >
      <ModelChoice {...props} />
    </FooterMenu>
  );
}

/** Lives as long as the menu is open, which so always begins with the models. */
function ModelChoice({ models, model, thinkingLevel, onSelect }: ModelMenuProps): ReactNode {
  const { t } = useLocale();
  // Undefined shows the models; an option shows its levels. Going back clears it without calling
  // `onSelect`, so the model in use stays.
  const [thinkingOf, setThinkingOf] = useState<ModelOption>();
  // The id of the model whose levels were just left. It matches the `data-value` of a row, so the
  // list can begin there instead of at the chosen model.
  const [backFrom, setBackFrom] = useState<string>();
  // The current level is marked only when these are the levels of the model in use; for another
  // model no row is marked.
  if (thinkingOf) {
    return (
      <ThinkingChoice
        option={thinkingOf}
        selected={thinkingOf.id === model ? thinkingLevel : undefined}
        onBack={() => {
          // Both updates land in one render, so the list of models is mounted with its starting
          // row already known.
          setBackFrom(thinkingOf.id);
          setThinkingOf(undefined);
        }}
        onSelect={(level) => onSelect(thinkingOf.id, level)}
      />
    );
  }
  return (
    <ChoiceList label={t('agent.model.title')} startAt={backFrom}>
      {models.map((option) => {
        // False both for a model without `thinking` and for one with an empty list of levels; a
        // press then selects directly, with no level.
        const hasLevels = Boolean(option.thinking?.supportedLevels.length);
        return (
          <button
            key={option.id}
            type="button"
            role="option"
            data-value={option.id}
            aria-selected={option.id === model}
            aria-haspopup={hasLevels ? 'listbox' : undefined}
            className="menu__item"
            onClick={() => (hasLevels ? setThinkingOf(option) : onSelect(option.id))}
          >
            <span className="cut">{option.label}</span>
            {option.id === model && <Icon name="check" className="picked" />}
            {hasLevels && <Icon name="chevron" className="icon--small" />}
          </button>
        );
      })}
    </ChoiceList>
  );
}

/**
 * Knows a single model and reports just the level; `ModelChoice` adds the model id before passing
 * it on.
 */
function ThinkingChoice({
  option,
  selected,
  onBack,
  onSelect,
}: {
  option: ModelOption;
  selected?: ThinkingLevel;
  onBack(): void;
  onSelect(level: ThinkingLevel): void;
}): ReactNode {
  const { t } = useLocale();
  const head = (
    <div className="row menu__back">
      <IconButton
        icon="chevron"
        label={t('agent.thinking.back')}
        small
        iconClassName="icon--back"
        // The row that was pressed has gone; this leads back to it.
        autoFocus
        onClick={onBack}
      />
      <span className="cut">
        {option.label} <span className="count">{t('agent.thinking.menu')}</span>
      </span>
    </div>
  );
  return (
    <ChoiceList label={t('agent.thinking.menu')} head={head}>
      {option.thinking?.supportedLevels.map((level) => (
        <ListedChoice key={level} isChosen={level === selected} onClick={() => onSelect(level)}>
          <span className="cut">{t(`agent.thinking.level.${level}`)}</span>
        </ListedChoice>
      ))}
    </ChoiceList>
  );
}
