import './direct-generation.css';
import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { AgentRun, ApprovalDecision, OrderState } from '../../../shared/contracts/agent-execution.js';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';
import { approvalPresentation } from '../../agent/approvals/approval-presentation.js';
import { FailureButton } from '../../agent/timeline/agent-error-notice.js';
import { type OrderCopy, orderCopy } from '../../agent/timeline/order-copy.js';
import { agentErrorCopy } from '../../app/errors/agent-error-copy.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import { claimFocus } from '../../app/ui/claim-focus.js';
import { Icon, type IconName, WorkingMark } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { useMeantClicks } from '../../app/ui/use-meant-clicks.js';
import type { ApprovalAnswer } from '../context/agent-commands.js';
import type { PaidBarInput, RunBarActions } from '../context/node-bar-inputs.js';
import { isUnderWay, partlyMadeBy } from '../rules/direct-generation-runs.js';
import { referenceDisplayTitle } from '../rules/reference-nodes.js';

// What every bar that costs something shows of its run.

const selectedCard = () => document.querySelector<HTMLElement>('.react-flow__node.selected');

/**
 * Leaves the focus to the selected card when a part of the bar gives way to this one, and when the run has ended, unless
 * another part takes it. For a tool that is the card with the new picture, and no longer the one where the bar stood.
 */
function useFocusLeftToCard(part: RefObject<HTMLElement | null>): void {
  useEffect(() => claimFocus(selectedCard), []);
  useLayoutEffect(() => {
    const { current: element } = part;
    return () => {
      if (element?.contains(document.activeElement)) afterFrames(2, () => claimFocus(selectedCard));
    };
  }, [part]);
}

/** Whether the user has said no to this run. It ends in a moment, and there is nothing to be seen of it. */
export function useRefusal({
  generationRun: run,
  onApprovalRespond,
}: Pick<PaidBarInput, 'onApprovalRespond'> & { generationRun?: AgentRun }) {
  const [refused, setRefused] = useState<string>();
  return {
    isRefused: run !== undefined && run.id === refused,
    onApprovalRespond: (answer: ApprovalAnswer) => {
      setRefused(answer.decision === 'deny' ? answer.runId : undefined);
      return onApprovalRespond(answer);
    },
  };
}

/** The question before anything is paid for. */
export function PaidRunApproval({
  run,
  balance,
  openOrder,
  onApprovalRespond,
}: Pick<PaidBarInput, 'balance' | 'openOrder' | 'onApprovalRespond'> & { run: AgentRun }): ReactNode {
  const { t, formatNumber } = useLocale();
  const [answering, setAnswering] = useState(false);
  const question = useRef<HTMLElement>(null);
  // It takes the place of the form, and the keys would be nowhere. They come to no button: some cost money.
  useEffect(() => claimFocus(() => question.current), []);
  const meantClicks = useMeantClicks();
  const { approval } = run;
  if (!approval) return null;
  const { title, summary, sessionGrantLabel } = approvalPresentation(approval, t);
  const { id: approvalId, revision: expectedRevision, allowedDecisions, notice } = approval;
  const isPaid = notice?.kind === 'vevaviDirect.generate' && notice.isPaid;
  const answer = (decision: ApprovalDecision) => async () => {
    setAnswering(true);
    await onApprovalRespond({ runId: run.id, approvalId, expectedRevision, decision });
    setAnswering(false);
  };
  return (
    <section
      ref={question}
      className="generation-bar paid-question"
      tabIndex={-1}
      aria-label={t('directGeneration.approvalLabel')}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        if (!answering) void answer('deny')();
      }}
    >
      {!isPaid && (
        <p className="row decision__context">
          <Icon name="harness" />
          {t('directGeneration.approvalHint')}
          {balance !== undefined && ` · ${t('directGeneration.balance', { amount: formatNumber(balance) })}`}
        </p>
      )}
      <h3>{title}</h3>
      <p className="decision__text">{summary}</p>
      {openOrder === 'uncertain' && <p className="decision__text">{t('directGeneration.mayCostTwice')}</p>}
      <div className="decision__answers" {...meantClicks}>
        <button type="button" className="btn" disabled={answering} onClick={answer('deny')}>
          {t('agent.approval.deny')}
        </button>
        {sessionGrantLabel && allowedDecisions.includes('allow_session') && (
          <button type="button" className="btn btn--line" disabled={answering} onClick={answer('allow_session')}>
            {sessionGrantLabel}
          </button>
        )}
        <button type="button" className="btn btn--solid" disabled={answering} onClick={answer('allow_once')}>
          {t('agent.approval.allowOnce')}
        </button>
      </div>
    </section>
  );
}

export function PaidRunProgress({
  label,
  run,
  text,
  waitsFor,
  onStop,
  onDismiss,
}: Pick<RunBarActions, 'onDismiss'> &
  Pick<PaidBarInput, 'waitsFor'> & {
    label: string;
    run?: AgentRun;
    /** What is said in place of how the order stands. */
    text?: string;
    /** Absent for a run that does more than fill this card. */
    onStop?: RunBarActions['onStop'];
  }): ReactNode {
  const { t } = useLocale();
  const progress = useRef<HTMLDivElement>(null);
  useFocusLeftToCard(progress);
  return (
    <div ref={progress} className="bar bar--status" role="status" tabIndex={-1}>
      {run?.status === 'waiting_approval' ? <Icon name="harness" /> : <WorkingMark />}
      {text ?? progressText({ run, waitsFor }, t)}
      <span className="note">{label}</span>
      {onStop && isUnderWay(run) && <StopButton onStop={() => onStop(run.id)} />}
      <IconButton icon="close" label={t('directGeneration.close')} onClick={onDismiss} />
    </div>
  );
}

function StopButton({ onStop }: { onStop(): Promise<unknown> }): ReactNode {
  const { t } = useLocale();
  const meantClicks = useMeantClicks();
  return (
    <button type="button" className="btn btn--small" {...meantClicks} onClick={() => void onStop()}>
      {t('agent.run.stop')}
    </button>
  );
}

function progressText({ run, waitsFor }: { run?: AgentRun } & Pick<PaidBarInput, 'waitsFor'>, t: Translate): string {
  if (run?.status === 'waiting_approval') return t('node.status.waitingApproval');
  if (run?.order?.is === 'outOfReach') return t('directGeneration.outOfReach');
  if (!waitsFor) return t('node.status.running');
  const { card } = waitsFor;
  return card
    ? t('directGeneration.waitsFor', { title: referenceDisplayTitle(card, t) })
    : t('directGeneration.waitsForOrder');
}

/** Why the run has failed, and how to get what was paid for all the same. One that somebody ended on purpose has not failed. */
export function DirectGenerationFailureStrip({
  run,
  openOrder,
  fallback = 'directGeneration.failed',
  onFetchPaid,
  onGiveUpPaid,
}: Partial<Pick<PaidBarInput, 'openOrder' | 'onFetchPaid' | 'onGiveUpPaid'>> & {
  run?: AgentRun;
  /** Stands for a failure that does not say why. */
  fallback?: MessageKey;
}): ReactNode {
  const { t } = useLocale();
  const isFetchable = openOrder === 'fetchable';
  const failure =
    run?.status === 'failed' ? presentAgentError(run.detail ?? t('node.status.failed'), 'system') : undefined;
  // Such an error only says that nobody knew what would become of the order. By now the order tells.
  const isOnlyLate =
    failure?.category === 'submission_unknown' || (isFetchable && failure?.category === 'result_unavailable');
  const saysWhy = failure && !isOnlyLate && (failure.category !== 'unknown' || failure.detail !== undefined);
  const answers = isFetchable && run?.order?.is === 'fetchable' && run.order.answer !== undefined;
  const saysLast =
    run?.order && (answers || finalStates.has(run.order.is) || (isOnlyLate && run.order.is === 'unsent'));
  const lastWord = failure && saysLast ? orderCopy(run.order!, t) : undefined;
  const partlyMade = run?.status === 'completed' ? partlyMadeBy(run) : undefined;
  // Also after a restart, when the run says nothing of it any more.
  if (openOrder === 'uncertain') {
    if (run?.status === 'cancelled') return <OrderStrip icon="pause" message={t('directGeneration.stopped')} />;
    return <OrderStrip isFailed {...orderCopy({ is: 'uncertain' }, t)} />;
  }
  if (partlyMade && !isFetchable) {
    const { arrived, ordered, reasons } = partlyMade;
    return <OrderStrip message={[t('directGeneration.partlyMade', { arrived, ordered }), ...reasons].join(' ')} />;
  }
  // Nobody is to change their words, and pay again, for a result that only has to be fetched.
  const isFailed = failure && failure.category !== 'cancelled' && (saysWhy || lastWord || !isFetchable);
  if (!isFetchable && (!isFailed || isSettled(run?.order) || (isOnlyLate && !lastWord))) return null;
  const { message, guidance } = lastWord ?? (saysWhy ? agentErrorCopy(failure, t) : { message: t(fallback) });
  const note = isFetchable ? isFailed && t('directGeneration.notHereYet') : guidance;
  return (
    <OrderStrip
      isFailed={Boolean(isFailed)}
      icon={isFailed ? 'warning' : 'download'}
      message={isFailed ? message : t('directGeneration.notHereYet')}
      guidance={note || undefined}
    >
      <span className="bar__answers">
        {isFetchable && onFetchPaid && (
          <button type="button" className="btn btn--small btn--line" onClick={() => void onFetchPaid()}>
            {t('directGeneration.fetchPaid')}
          </button>
        )}
        {isFetchable && onGiveUpPaid && <OrderAgainButton onGiveUpPaid={onGiveUpPaid} />}
        {failure && <FailureButton failure={failure} />}
      </span>
    </OrderStrip>
  );
}

const isSettled = (order: OrderState | undefined): boolean => order?.is === 'arrived' || order?.is === 'givenUp';

/** States that say why nothing comes, and are newer than the error with which the run has ended. */
const finalStates: ReadonlySet<OrderState['is'] | undefined> = new Set(['refused', 'expired', 'ofOtherAccount']);

function OrderStrip({
  isFailed = false,
  icon = 'warning',
  message,
  guidance,
  children,
}: Partial<OrderCopy> & { isFailed?: boolean; icon?: IconName; children?: ReactNode }): ReactNode {
  return (
    <div className={`bar bar--status ${isFailed ? 'is-failed' : ''}`} role={isFailed ? 'alert' : 'status'}>
      <Icon name={icon} />
      <p>
        {message}
        {guidance && <span className="note">{guidance}</span>}
      </p>
      {children}
    </div>
  );
}

/** Orders what the form at the card asks for now, which the user is asked about as ever. */
function OrderAgainButton({ onGiveUpPaid }: Pick<PaidBarInput, 'onGiveUpPaid'>): ReactNode {
  const { t } = useLocale();
  return (
    <button
      type="button"
      className="btn btn--small"
      onClick={async ({ currentTarget }) => {
        const form = currentTarget.closest('.node-bar')?.querySelector('form');
        await onGiveUpPaid();
        form?.requestSubmit();
      }}
    >
      {t('directGeneration.orderAgain')}
    </button>
  );
}
