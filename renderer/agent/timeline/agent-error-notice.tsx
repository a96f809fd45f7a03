/*
 * Shows a failure as a notice and offers the button that may help with it. AgentErrorNotice takes
 * its words from agentErrorCopy and leaves the button to FailureButton, which can also be used
 * without the notice. That one looks for the music package first, then a sign-in, and last asks
 * agentErrorAction whether points or a plan are missing.
 */
import './timeline.css';
import type { ReactNode } from 'react';
import type { AgentFailureRef } from '../../../shared/contracts/agent-execution.js';
import { agentErrorCopy } from '../../app/errors/agent-error-copy.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { SignInAgain } from '../../screens/auth/sign-in-again.js';
import { useWindowParts } from '../../vevavi/context/window-parts.js';
import { openMusicPackageSettings } from './message-response.js';

export type MembershipAction = 'top_up' | 'view_plans';

/**
 * Codes that lead to the plans, whatever category the failure has, except quota_exhausted, which
 * is decided before them.
 */
const planCodes: ReadonlySet<string> = new Set([
  'ambrel_plan_expired',
  'ambrel_plan_upgrade_required',
  'ambrel_subscription_required',
  'ambrel_subscription_change_pending',
  'ambrel_trial_unavailable',
  'ambrel_trial_not_applicable',
]);

/** What the account needs for another try, when that is what was missing. */
export function agentErrorAction({ category, source, detail }: AgentFailureRef): MembershipAction | undefined {
  // What a tool has said in words may be about somebody else's account.
  if (category === 'quota_exhausted') return source !== 'tool' || detail ? 'top_up' : undefined;
  // A failure without a detail has no code to look up and so gets no action.
  return detail && planCodes.has(detail.code) ? 'view_plans' : undefined;
}

/** Leads to what was missing: a sign-in, points, another plan, or the music package. */
export function FailureButton({ failure }: { failure: AgentFailureRef }): ReactNode {
  const { t } = useLocale();
  // The code is more exact than the category, so it is checked before it.
  if (failure.detail?.code === 'music_package_missing') {
    return (
      <button type="button" className="btn btn--small btn--line" onClick={openMusicPackageSettings}>
        {t('agentError.detail.music_package_missing.action')}
      </button>
    );
  }
  if (failure.category === 'auth_required') return <SignInAgain className="btn btn--small btn--line" />;
  const action = agentErrorAction(failure);
  // Draws nothing when there is no action.
  return action && <MembershipButton action={action} />;
}

/**
 * Both actions open the same membership window; only the label differs.
 */
export function MembershipButton({ action }: { action: MembershipAction }): ReactNode {
  const { t } = useLocale();
  const { actions } = useWindowParts();
  return (
    <button type="button" className="btn btn--small btn--line" onClick={actions.openMembership}>
      {t(action === 'top_up' ? 'agent.power.topUp' : 'membership.viewPlans')}
    </button>
  );
}

export function AgentErrorNotice({ failure }: { failure: AgentFailureRef }): ReactNode {
  const { t } = useLocale();
  const { title, message, guidance } = agentErrorCopy(failure, t);
  // Somebody wanted it so: nothing went wrong.
  const wasStopped = failure.category === 'cancelled';
  // A stop is announced as a status, politely, while a real failure is an alert that interrupts a
  // screen reader.
  return (
    <div className={wasStopped ? 'failure is-wanted' : 'failure'} role={wasStopped ? 'status' : 'alert'}>
      <Icon name={wasStopped ? 'pause' : 'warning'} />
      <strong>{title}</strong>
      <p>{message}</p>
      {guidance && <p className="note">{guidance}</p>}
      <FailureButton failure={failure} />
    </div>
  );
}
