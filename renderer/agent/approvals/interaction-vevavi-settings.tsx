/*
 * Turns the fields of one interaction step into a row of small selects, with the model first and
 * the other options after it. The sorted fields decide what leads the row: a model field if there
 * is one, otherwise a plain label for the tool. Shown values come from the caller's `values` and
 * fall back to the field's own; a choice goes back through `onChange` under the same key, so no
 * state is kept here.
 */
import type { ReactNode } from 'react';
import type { InteractionField, InteractionStep, InteractionValue } from '../../../shared/contracts/agent-execution.js';
import { generationInteractionOptionName } from '../../../shared/generation/generation-interaction-fields.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { AgentInteractionSelect } from './agent-interaction-select.js';
import {
  type InteractionValues,
  interactionFieldOrder,
  interactionMediaIcon,
  interactionOptionLabel,
  interactionToolLabel,
  interactionValueKey,
  isLocalInteractionTool,
  isOwnTool,
  sortInteractionFields,
} from './interaction-request.js';

/** How a step will be generated: the model, then its options in a row. */
export function InteractionVevaviSettings({
  step,
  values,
  disabled,
  onChange,
}: {
  step: InteractionStep;
  values: InteractionValues;
  disabled: boolean;
  onChange(key: string, value: string): void;
}): ReactNode {
  const { t } = useLocale();
  const { id, tool, fields = [] } = step;
  // The model field is looked up in this sorted array and later left out of it by identity, so
  // both uses must share the same field objects.
  const sorted = sortInteractionFields(fields);
  const modelField = sorted.find((field) => interactionFieldOrder(field) === 0);
  // An edited value wins over the field's own. An empty string counts as edited, because `??`
  // passes over null and undefined only.
  const model = modelField && (values[interactionValueKey(id, modelField.id)] ?? modelField.value);
  const icon = interactionMediaIcon(tool, model);
  // The key joins the step id and the field id, so reading, writing and the React key all address
  // the same entry.
  const parameter = (field: InteractionField) => {
    const key = interactionValueKey(id, field.id);
    return (
      <InteractionInlineParameter
        key={key}
        field={field}
        value={values[key] ?? field.value}
        modelIcon={field === modelField ? icon : undefined}
        disabled={disabled}
        onSelect={(value) => onChange(key, value)}
      />
    );
  };
  return (
    <div className="plan__settings">
      {modelField && parameter(modelField)}
      {!modelField && tool && isLocalInteractionTool(tool) && (
        <span className="plan__setting">{t('agent.interaction.local')}</span>
      )}
      {!modelField && tool && !isLocalInteractionTool(tool) && (
        <span className="plan__setting" title={tool}>
          {!isOwnTool(tool) && <Icon name={icon} className="icon--small" />}
          <span className="cut">{interactionToolLabel(tool, t)}</span>
        </span>
      )}
      {sorted.filter((field) => field !== modelField).map(parameter)}
    </div>
  );
}

function InteractionInlineParameter({
  field,
  value,
  modelIcon,
  disabled,
  onSelect,
}: {
  field: InteractionField;
  value: InteractionValue;
  modelIcon?: 'image' | 'video';
  disabled: boolean;
  onSelect(value: string): void;
}): ReactNode {
  const { t } = useLocale();
  // A field with a known option name takes its label from the catalog; any other brings its own
  // `field.label`.
  const optionName = generationInteractionOptionName(field);
  const label = optionName ? t(`directModel.option.${optionName}`) : field.label;
  // Options are compared as text, so a value of 5 finds the option "5". Without a match the text
  // itself serves as the label.
  const text = String(value);
  const option = field.options?.find((candidate) => candidate.value === text);
  const valueText = interactionOptionLabel({ field, value: text, label: option?.label ?? text, translate: t });
  return (
    <AgentInteractionSelect
      field={field}
      value={value}
      label={label}
      // "16:9" and "5 s" explain themselves, the answers to the agent's own questions do not.
      displayText={optionName ? valueText : t('agent.interaction.namedValue', { label, value: valueText })}
      modelIcon={modelIcon}
      disabled={disabled}
      onSelect={onSelect}
    />
  );
}
