/*
 * Draws the choice of a model and of its options as buttons. Nothing chosen is kept here: the
 * caller passes in what is selected, hears of a press through a callback, and has to render again
 * with the new value before another button shows as pressed. Aspect ratios also get a small drawn
 * shape beside their words.
 */
import type { CSSProperties, ReactNode } from 'react';
import type { DirectModel } from '../../../shared/generation/direct-model.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon } from '../../app/ui/icon.js';
import { parameterText } from './direct-generation-model.js';

/**
 * Marks the selected model by identity, so the selected object must be one of the models passed
 * in. A copy with the same id would leave every button unpressed.
 */
export function ModelPicker({
  models,
  selected,
  onSelect,
}: {
  models: readonly DirectModel[];
  selected: DirectModel;
  onSelect(model: DirectModel): void;
}): ReactNode {
  const { t } = useLocale();
  return models.map((model) => {
    const description = t(model.descriptionKey as MessageKey);
    return (
      <button
        key={model.id}
        type="button"
        className="menu__item menu__item--two"
        title={description}
        aria-pressed={model === selected}
        onClick={() => onSelect(model)}
      >
        <span>
          {model.label}
          <small>{description}</small>
        </span>
        {model === selected && <Icon name="check" className="picked" />}
      </button>
    );
  });
}

/**
 * Values are compared as strings. An option that has no entry in the parameters shows its group
 * with no button pressed.
 */
export function ParameterPicker({
  model,
  parameters,
  onChange,
}: {
  model: DirectModel;
  parameters: Readonly<Record<string, string>>;
  onChange(name: string, value: string): void;
}): ReactNode {
  const { t } = useLocale();
  return model.options.map(({ name, values }) => (
    <fieldset key={name}>
      <legend className="note">{t(`directModel.option.${name}`)}</legend>
      <div className="picker__values">
        {values.map((value) => (
          <button
            key={value}
            type="button"
            className={parameters[name] === value ? 'is-active' : ''}
            aria-pressed={parameters[name] === value}
            aria-label={name === 'batch' ? t('directModel.batchCount', { count: value }) : undefined}
            onClick={() => onChange(name, value)}
          >
            {name === 'aspect-ratio' && <RatioShape value={value} />}
            {parameterText(name, value, t)}
          </button>
        ))}
      </div>
    </fieldset>
  ));
}

/** An aspect ratio, drawn. One that the model chooses itself is a square. */
export function RatioShape({ value = '' }: { value?: string }): ReactNode {
  // From '16:9' come 16 and 9, and the style gets '16 / 9'. A word without a colon leaves the
  // height undefined, so no ratio is set and the stylesheet alone decides the shape.
  const [width, height] = value.split(':').map(Number);
  const ratio = width && height ? ({ '--ratio': `${width} / ${height}` } as CSSProperties) : undefined;
  return <span className="ratio" style={ratio} />;
}
