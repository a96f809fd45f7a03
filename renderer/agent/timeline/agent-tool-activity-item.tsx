import type { ReactNode } from 'react';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { agentErrorCopy } from '../../app/errors/agent-error-copy.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon, type IconName, WorkingMark } from '../../app/ui/icon.js';
import { useClock } from '../../app/ui/use-clock.js';
import { activityFailure, toolStatusText } from './activity-texts.js';
import { FailureButton } from './agent-error-notice.js';
import { activityElapsedSeconds, formatStepElapsed } from './elapsed-time.js';
import { PowerSpent } from './power-spent.js';
import { commandIn, stepName, stepSubject } from './step-name.js';
import { timeOf } from './time-of.js';

type ToolState = AgentActivity['status'] | 'stopped' | 'waiting_approval' | 'queued_approval';

const stateIcons: Readonly<Record<Exclude<ToolState, 'running'>, IconName>> = {
  completed: 'check',
  failed: 'warning',
  denied: 'close',
  stopped: 'pause',
  waiting_approval: 'harness',
  queued_approval: 'time',
};

function toolState({ status, phase }: AgentActivity, awaitingApproval: boolean): ToolState {
  if (status !== 'running') return status;
  if (awaitingApproval || phase === 'waiting_approval') return 'waiting_approval';
  return phase === 'queued_approval' ? phase : status;
}

/** One use of a tool: its name, how it stands, and on request what went in and came out. */
export function AgentToolActivityItem({
  activity,
  awaitingApproval = false,
  recovered = false,
  onOpenMembership,
}: {
  activity: AgentActivity;
  awaitingApproval?: boolean;
  recovered?: boolean;
  onOpenMembership?(): void;
}): ReactNode {
  const { t, locale } = useLocale();
  const { status, input, output, toolName, powerConsumption } = activity;
  const now = useClock(status === 'running') ?? timeOf(activity.createdAt);
  const elapsed = formatStepElapsed(activityElapsedSeconds(activity, now), locale);
  const isDenied = status === 'denied';
  const failure = status === 'failed' ? activityFailure(activity) : undefined;
  const failureCopy = failure && agentErrorCopy(failure, t);
  // It is stored as a failure, but nothing has gone wrong when the user wanted that.
  const stopped = failure?.category === 'cancelled' ? failureCopy : undefined;
  const state = stopped ? 'stopped' : toolState(activity, awaitingApproval);
  const stateText = stopped?.title ?? toolStatusText({ activity, awaitingApproval, locale, recovered });
  return (
    <>
      <details className={`step is-${state.replace('_', '-')}`}>
        <summary>
          {state === 'running' ? <WorkingMark /> : <Icon name={stateIcons[state]} />}
          <span className="step__name">
            <span className="cut" title={toolName}>
              {[stepName(activity, t), stepSubject(activity)].filter(Boolean).join(' · ')}
            </span>
            {status === 'completed' && <PowerSpent amount={powerConsumption} />}
          </span>
          <span className="step__state">
            <span aria-hidden="true">{isDenied ? stateText : `${stateText} · ${elapsed}`}</span>
            <span className="unseen">
              {isDenied ? stateText : t('agent.tool.stateWithElapsed', { state: stateText, elapsed })}
            </span>
          </span>
          {failureCopy && !stopped && <small>{failureCopy.title}</small>}
        </summary>
        <div className="step__detail">
          {input && <StepText label={t('agent.input')} text={commandIn(input) ?? input} />}
          {output && (stopped || !failureCopy) && !isDenied && <StepText label={t('agent.result')} text={output} />}
          {failureCopy && !stopped && (
            <StepText
              label={t('agent.errorDetails')}
              text={[failureCopy.message, failureCopy.guidance, output && `\n${output}`].filter(Boolean).join('\n')}
            />
          )}
        </div>
      </details>
      {failure && <FailureButton failure={failure} onOpenMembership={onOpenMembership} />}
    </>
  );
}

function StepText({ label, text }: { label: string; text: string }): ReactNode {
  return (
    <>
      <span>{label}</span>
      <pre className="code">{text}</pre>
    </>
  );
}
