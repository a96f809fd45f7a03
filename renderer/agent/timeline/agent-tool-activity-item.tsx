/*
 * Draws one tool call as a fold with its name, state and time, and inside it the input and the
 * result or error. A call of ambrel_cli first looks up its order in the active session, because
 * the order can change after the call has ended. Step then weighs three sources against each
 * other: the stored status, the failure worked out from it, and the order. A result that has
 * arrived outranks the other two for the state shown.
 */
import type { ReactNode } from 'react';
import type { AgentActivity, OrderState } from '../../../shared/contracts/agent-execution.js';
import type { ActiveSession, OpenOrder } from '../../../shared/contracts/application.js';
import { agentErrorCopy } from '../../app/errors/agent-error-copy.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { fetchPaidResult } from '../../app/replica/fetch-paid-result.js';
import { useWorkspace, useWorkspaceReplica } from '../../app/replica/use-workspace.js';
import { Icon, type IconName, WorkingMark } from '../../app/ui/icon.js';
import { useClock } from '../../app/ui/use-clock.js';
import { useWork } from '../../app/ui/use-work.js';
import { activityFailure, toolStatusText } from './activity-texts.js';
import { FailureButton } from './agent-error-notice.js';
import { activityElapsedSeconds, formatStepElapsed } from './elapsed-time.js';
import { orderCopy } from './order-copy.js';
import { PowerSpent } from './power-spent.js';
import { commandIn, stepName, stepSubject } from './step-name.js';
import { timeOf } from './time-of.js';

/**
 * The stored statuses, with a failure that was a cancellation and the two ways of waiting set
 * apart.
 */
type ToolState = AgentActivity['status'] | 'stopped' | 'waiting_approval' | 'queued_approval';

/**
 * Running is left out because it gets the moving mark instead of an icon.
 */
const stateIcons: Readonly<Record<Exclude<ToolState, 'running'>, IconName>> = {
  completed: 'check',
  failed: 'warning',
  denied: 'close',
  stopped: 'pause',
  waiting_approval: 'harness',
  queued_approval: 'time',
};

function toolState({ status, phase }: AgentActivity, awaitingApproval: boolean): ToolState {
  // Approval matters only while the call runs; a finished call keeps its status even if the flag
  // or an old phase remains.
  if (status !== 'running') return status;
  if (awaitingApproval || phase === 'waiting_approval') return 'waiting_approval';
  return phase === 'queued_approval' ? phase : status;
}

interface StepProps {
  activity: AgentActivity;
  awaitingApproval?: boolean;
  recovered?: boolean;
}

/** One use of a tool: its name, how it stands, and on request what went in and came out. */
export function AgentToolActivityItem(props: StepProps): ReactNode {
  // The choice lies between two components, so other tools do not subscribe to the workspace and
  // no hook is called conditionally.
  return props.activity.toolName === 'ambrel_cli' ? <PaidStep {...props} /> : <Step {...props} />;
}

/** What has become of its order is newer than the error with which the call has ended. */
function PaidStep(props: StepProps): ReactNode {
  const { order, fetchable } = useWorkspace(({ snapshot }) => orderOf(props.activity, snapshot?.activeSession));
  return (
    <>
      <Step {...props} order={order} />
      {fetchable && <FetchButton order={fetchable} />}
    </>
  );
}

function orderOf({ id, runId }: AgentActivity, session: ActiveSession | undefined) {
  const steps = session?.runs.find((run) => run.id === runId)?.steps;
  // The activity id ends with the call's id after a colon. The colon belongs to the test: for the
  // call "7", "run:7" fits and "run:17" does not.
  const step = steps?.find(({ toolCallId }) => id.endsWith(`:${toolCallId}`));
  // An order is offered only in the state fetchable; without a session or a matching step both
  // results are undefined.
  const fetchable = session?.openOrders?.find(({ stepId, state }) => stepId === step?.id && state === 'fetchable');
  return { order: step?.order, fetchable };
}

function FetchButton({ order }: { order: OpenOrder }): ReactNode {
  const { t } = useLocale();
  const replica = useWorkspaceReplica();
  const [isBusy, work] = useWork();
  // The button is disabled while the fetch is under way, so a second press does not start another.
  const fetch = () => work(() => fetchPaidResult(replica, order));
  return (
    <button type="button" className="btn btn--small btn--line" disabled={isBusy} onClick={fetch}>
      {t('directGeneration.fetchPaid')}
    </button>
  );
}

function Step({
  activity,
  awaitingApproval = false,
  recovered = false,
  order,
}: StepProps & { order?: OrderState }): ReactNode {
  const { t, locale } = useLocale();
  const { status, input, output, toolName, powerConsumption } = activity;
  // The clock ticks only for a running call; when it gives nothing, the creation time stands in.
  const now = useClock(status === 'running') ?? timeOf(activity.createdAt);
  const elapsed = formatStepElapsed(activityElapsedSeconds(activity, now), locale);
  const isDenied = status === 'denied';
  // Worked out for failed calls only, so failure also tells further down that the call failed.
  const failure = status === 'failed' ? activityFailure(activity) : undefined;
  const failureCopy = failure && agentErrorCopy(failure, t);
  // It is stored as a failure, but nothing has gone wrong when the user wanted that.
  const stopped = failure?.category === 'cancelled' ? failureCopy : undefined;
  // Why nothing was ordered is worth more than that, unless nobody knew then whether it was.
  const saysMore = order?.is === 'unsent' && !stopped && failure?.category !== 'submission_unknown';
  // With an unsent order, a quota failure keeps its own words, while submission_unknown or a
  // cancellation gives way to those of the order.
  const told = order && !saysMore ? orderCopy(order, t) : undefined;
  // What the order says comes first. A cancelled call without an order has no reason to show,
  // since its title already serves as the state.
  const reason = told ?? (stopped ? undefined : failureCopy);
  // The result may have come in the moment in which the call ended without it, or have been fetched since.
  const hasArrived = order?.is === 'arrived';
  // The order of the checks matters: a call stored as failed whose result has arrived is drawn as
  // completed, and a cancelled one as stopped instead of failed.
  const state = hasArrived ? 'completed' : stopped ? 'stopped' : toolState(activity, awaitingApproval);
  // Follows the same order as the state above, so that icon and words agree.
  const stateText = hasArrived
    ? t('agent.tool.completed')
    : (stopped?.title ?? toolStatusText({ activity, awaitingApproval, locale, recovered }));
  // The short state with its dot is hidden from screen readers, which get a full sentence instead.
  // A denied call never ran, so it shows no time and no output. For a failure the output goes
  // below the reason under the error details, but after a cancellation it is shown as a plain
  // result. Replacing one underscore is enough, as no state has more.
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
          <span className="note step__state">
            <span aria-hidden="true">{isDenied ? stateText : `${stateText} · ${elapsed}`}</span>
            <span className="unseen">
              {isDenied ? stateText : t('agent.tool.stateWithElapsed', { state: stateText, elapsed })}
            </span>
          </span>
          {failure && reason && <small>{told?.message ?? failureCopy?.title}</small>}
        </summary>
        <div className="note step__detail">
          {input && <StepText label={t('agent.input')} text={commandIn(input) ?? input} />}
          {output && (stopped || !failureCopy) && !isDenied && <StepText label={t('agent.result')} text={output} />}
          {failureCopy && !stopped && (
            <StepText
              label={t('agent.errorDetails')}
              text={[reason?.message, reason?.guidance, output && `\n${output}`].filter(Boolean).join('\n')}
            />
          )}
        </div>
      </details>
      {failure && <FailureButton failure={failure} />}
    </>
  );
}

/**
 * The pre element keeps the line breaks of commands, output and the joined error details.
 */
function StepText({ label, text }: { label: string; text: string }): ReactNode {
  return (
    <>
      <span>{label}</span>
      <pre className="code">{text}</pre>
    </>
  );
}
