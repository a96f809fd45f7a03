/*
 * Draws the card on which the user allows or denies what the agent asks for, and hands the answer
 * to `onDecision`. The text taken from the input by `wordsToAllow` is shown in a block that
 * `useSeenWhole` is given; until that hook reports it as seen, denying is the only answer that can
 * be pressed. The card does not remember the answer, so the caller has to set `disabled` or take
 * the card away.
 */
import './approvals.css';
import { type ReactNode, useRef } from 'react';
import type { ApprovalDecision } from '../../../shared/contracts/agent-execution.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Fold } from '../../app/ui/fold.js';
import { Icon } from '../../app/ui/icon.js';
import { useMeantClicks } from '../../app/ui/use-meant-clicks.js';
import { CommandToAllow, useSeenWhole, wordsToAllow } from './command-to-allow.js';
import { plainText } from './plain-text.js';

export interface AgentInlineApprovalProps {
  contextLabel: string;
  title: string;
  summary: string;
  input: unknown;
  /**
   * Decides whether the answer for the session is offered; when left out, the card shows only deny
   * and allow once.
   */
  allowedDecisions?: ApprovalDecision[];
  /**
   * Replaces the translated wording of the session button, and has no effect unless
   * `allow_session` is among the decisions.
   */
  sessionGrantLabel?: string;
  disabled: boolean;
  onDecision(decision: ApprovalDecision): void;
}

/** Orders say by hashes what their cards were like. */
const withoutHashes = (name: string, value: unknown) => (name === 'basis' ? undefined : value);

/** A question that the agent waits for. The smallest yes stands last, and nobody says it to what they have not seen. */
export function AgentInlineApproval(props: AgentInlineApprovalProps): ReactNode {
  const { input, allowedDecisions = ['deny', 'allow_once'], disabled, onDecision } = props;
  const { t } = useLocale();
  const words = wordsToAllow(input);
  const block = useRef<HTMLPreElement>(null);
  const { isSeen, readOn } = useSeenWhole(block, words);
  const meantClicks = useMeantClicks();
  // Refusing needs no reading, so `deny` depends on `disabled` alone, while an answer that allows
  // something also waits for `isSeen`.
  const answer = (decision: ApprovalDecision, className: string, text: string) => (
    <button
      type="button"
      className={className}
      disabled={disabled || (decision !== 'deny' && !isSeen)}
      onClick={() => onDecision(decision)}
    >
      {text}
    </button>
  );
  // `JSON.stringify` calls `withoutHashes` at every depth, so a nested `basis` is left out of the
  // details too. It gives undefined for an undefined input, which is why an empty text stands in.
  return (
    <section className="decision" aria-label={t('agent.approval.label')}>
      <p className="row decision__context">
        <Icon name="harness" />
        {props.contextLabel}
      </p>
      <h3>{plainText(props.title)}</h3>
      <p className="decision__text">{plainText(props.summary)}</p>
      {words !== undefined && <CommandToAllow text={words} block={block} />}
      <Fold title={t('agent.approval.viewDetail')}>
        <pre className="code">{plainText(JSON.stringify(input, withoutHashes, 2) ?? '')}</pre>
      </Fold>
      {!isSeen && (
        <button type="button" className="text-btn to-beginning" onClick={readOn}>
          {t('agent.approval.seeWhole')}
        </button>
      )}
      <div className="decision__answers" {...meantClicks}>
        {answer('deny', 'btn', t('agent.approval.deny'))}
        {allowedDecisions.includes('allow_session') &&
          answer(
            'allow_session',
            'btn btn--line',
            plainText(props.sessionGrantLabel ?? t('agent.approval.allowSession')),
          )}
        {answer('allow_once', 'btn btn--solid', t('agent.approval.allowOnce'))}
      </div>
    </section>
  );
}
