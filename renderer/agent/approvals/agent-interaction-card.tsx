import './approvals.css';
import { type ReactNode, useReducer } from 'react';
import type {
  InteractionRequest,
  InteractionResponse,
  InteractionStep,
} from '../../../shared/contracts/agent-execution.js';
import {
  completeGenerationInteractionRequest,
  generationInteractionValues,
  isGenerationPlan,
} from '../../../shared/generation/generation-interaction-fields.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Fold } from '../../app/ui/fold.js';
import { Icon } from '../../app/ui/icon.js';
import { useMeantClicks } from '../../app/ui/use-meant-clicks.js';
import type { ComposerReference } from '../references/composer-reference.js';
import { withoutIds } from '../references/named-with-id.js';
import { ReferencePicture } from '../references/reference-picture.js';
import { InteractionPromptBlock } from './interaction-prompt-block.js';
import { chosenValues, type InteractionValues, keepChosenValues } from './interaction-request.js';
import { InteractionVevaviSettings } from './interaction-vevavi-settings.js';

export interface AgentInteractionCardProps {
  /** The id under which the choices are kept until the question is answered, also while the user is elsewhere. */
  questionId?: string;
  /** What the cards look like that the steps name. */
  references?: ComposerReference[];
  request: InteractionRequest;
  disabled: boolean;
  /** Draws what the agent has written, as the conversation does: it may hold links. */
  drawText(text: string): ReactNode;
  /** What the user has answered, once the request is settled. */
  response?: InteractionResponse;
  resolvedStatus?: 'cancelled' | 'submitted';
  /** Only a plan to generate asks how that is to be done. */
  onConfirm?(executionMode: InteractionResponse['executionMode'], values: InteractionValues): void;
  onDecline?(): void;
}

/** A plan to look through: what will be made, from what, with which words and settings. */
export function AgentInteractionCard(props: AgentInteractionCardProps): ReactNode {
  const { references = [], request, disabled, drawText, response, resolvedStatus, onConfirm, onDecline } = props;
  const { t } = useLocale();
  const meantClicks = useMeantClicks();
  const [values, change] = useInteractionValues(props);
  const { steps } = completeGenerationInteractionRequest(request, values);
  const isGeneration = isGenerationPlan(request);
  // Words may ask for something else: what becomes of the plan then, the agent says.
  const answered = response?.source === 'message' ? 'answered' : 'resolved';
  const state = resolvedStatus === 'cancelled' ? 'cancelled' : response ? answered : 'review';
  const plan = (
    <>
      {request.description && <div className="decision__text">{drawText(request.description)}</div>}
      <ol className="plan">
        {steps.map((step) => (
          <li key={step.id}>
            <h4>{step.title}</h4>
            {step.description && drawText(step.description)}
            <StepInputs step={step} references={references} />
            {step.prompt && <InteractionPromptBlock key={step.prompt} prompt={step.prompt} />}
            {(step.fields?.length || step.tool) && (
              <InteractionVevaviSettings step={step} values={values} disabled={disabled} onChange={change} />
            )}
          </li>
        ))}
      </ol>
    </>
  );
  return (
    <section className="decision" aria-label={t('agent.interaction.label')}>
      <p className="row decision__context">
        {/* The stamp is for questions of the application, and anybody may have talked the agent into this one. */}
        <Icon name="agent" />
        {t(`agent.interaction.${state}`)}
      </p>
      {resolvedStatus ? (
        <Fold title={<h3>{request.title}</h3>}>{plan}</Fold>
      ) : (
        <>
          <h3>{request.title}</h3>
          {plan}
        </>
      )}
      {response?.source === 'message' && response.message && (
        <p className="plan__message">{withoutIds(response.message)}</p>
      )}
      {response?.executionMode && isGeneration && (
        <p className="row plan__choice">
          <Icon name="check" className="icon--small" />
          {t(`agent.interaction.selection.${response.executionMode}`)}
        </p>
      )}
      {!disabled && (
        <div className="decision__answers" {...meantClicks}>
          {onDecline && (
            <button type="button" className="btn" onClick={onDecline}>
              {t('agent.approval.deny')}
            </button>
          )}
          {isGeneration && (
            <button type="button" className="btn btn--line" onClick={() => onConfirm?.('manual', values)}>
              {t('agent.interaction.createManual')}
            </button>
          )}
          <button
            type="button"
            className="btn btn--solid"
            onClick={() => onConfirm?.(isGeneration ? 'automatic' : undefined, values)}
          >
            {t(isGeneration ? 'agent.interaction.createAutomatic' : 'agent.interaction.continue')}
          </button>
        </div>
      )}
    </section>
  );
}

function StepInputs({ step, references }: { step: InteractionStep; references: ComposerReference[] }): ReactNode {
  const { t } = useLocale();
  if (!step.references?.length) return null;
  return (
    <ol className="plan__inputs" aria-label={t('agent.interaction.references')}>
      {step.references.map(({ nodeId, label }, index) => {
        const reference = references.find(({ token }) => token === nodeId);
        const picture =
          reference?.previewKind === 'image' ? reference : { token: nodeId, previewKind: 'image' as const };
        return (
          <li key={nodeId} className="chip" title={reference?.title ?? label}>
            <ReferencePicture reference={picture} />
            <span className="cut">{`${t('agent.interaction.referenceIndex', { index: index + 1 })} · ${label}`}</span>
          </li>
        );
      })}
    </ol>
  );
}

/** The values of the fields: those of the answer, or else what the user has set so far. */
function useInteractionValues({
  questionId = '',
  request,
  response,
}: AgentInteractionCardProps): [InteractionValues, (key: string, value: string) => void] {
  const [, redraw] = useReducer((changes: number) => changes + 1, 0);
  const values = response ? generationInteractionValues(request, response.values) : chosenValues(questionId, request);
  const change = (field: string, value: string) => {
    keepChosenValues(questionId, request, { ...values, [field]: value });
    redraw();
  };
  return [values, change];
}
