import './composer-footer.css';
import { type ReactNode, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon, WorkingMark } from '../../app/ui/icon.js';
import { useClock } from '../../app/ui/use-clock.js';
import { formatElapsed, secondsBetween } from '../timeline/elapsed-time.js';

export interface ComposerRunStatusProps {
  /** A task waits while a question of the agent is open. */
  status: 'running' | 'queued' | 'waiting';
  /** What the agent is doing right now. */
  statusText: string;
  /** What the agent is to end before this task, in words. */
  turnAfter?: string;
  startedAt: string;
  commandBusy: boolean;
  onResume(): void;
  onCancel(): void;
}

/** The task at work, above the text that will be added to it. */
export function ComposerRunStatus(props: ComposerRunStatusProps): ReactNode {
  const { status, statusText, startedAt } = props;
  const { t, locale } = useLocale();
  const isRunning = status === 'running';
  const now = useClock(isRunning);
  const elapsed = formatElapsed(now === undefined ? 0 : secondsBetween(startedAt, now), locale);
  // A name that changes is read out, so it keeps the time at which the agent began with what it does.
  const [told, setTold] = useState({ statusText, elapsed });
  if (told.statusText !== statusText) setTold({ statusText, elapsed });
  // Also while the task is paused or asks: nobody should have to let it go on, and pay, or refuse one thing after the other.
  const stop = (
    <button type="button" className="btn btn--small" onClick={props.onCancel}>
      {t('agent.run.stop')}
    </button>
  );
  if (status === 'waiting' || props.turnAfter) {
    return (
      <div className="row run-strip">
        <div role="status">{props.turnAfter ?? t('agent.run.waitingForAnswer')}</div>
        {stop}
      </div>
    );
  }
  if (!isRunning) {
    return (
      <div className="row run-strip">
        <div role="status" aria-label={t('agent.run.paused')}>
          <Icon name="pause" />
          {t('agent.run.pausedShort')}
          <span className="note cut">{t('agent.run.canContinue')}</span>
        </div>
        {stop}
        <button
          type="button"
          className="btn btn--small btn--line"
          disabled={props.commandBusy}
          onClick={props.onResume}
        >
          {t('agent.run.continue')}
        </button>
      </div>
    );
  }
  return (
    <div className="row run-strip" title={statusText}>
      <div role="status" aria-label={t('agent.run.workingElapsed', { elapsed: told.elapsed, status: told.statusText })}>
        <WorkingMark />
        {t('agent.run.working')}
        <span className="note cut" aria-hidden="true">
          {t('agent.run.elapsedCanStop', { elapsed })}
        </span>
      </div>
      {stop}
    </div>
  );
}
