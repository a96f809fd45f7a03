/*
 * Shows the model's thinking in a fold that follows the stream. It opens and closes by itself when
 * thinking starts or ends, and in between obeys the user.
 */
import { type ReactNode, useRef, useState } from 'react';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon, WorkingMark } from '../../app/ui/icon.js';
import { MessageResponse } from './message-response.js';
import { PowerSpent } from './power-spent.js';
import { useStickToBottom } from './use-stick-to-bottom.js';

/** Open while the model thinks, folded away when it has an answer. */
export function AgentThinking({ activity }: { activity: AgentActivity }): ReactNode {
  const { t } = useLocale();
  const region = useRef<HTMLElement>(null);
  const live = activity.thinkingStatus === 'running';
  // Remembers under which live value open was set, so that a choice made before the change can be
  // told from one made after it.
  const [state, setState] = useState({ live, open: live });
  // When thinking ends, { live: true, open: true } no longer fits live = false, so open becomes
  // false at once.
  const open = state.live === live ? state.open : live;
  // Setting state while rendering makes React render again before it draws; the condition ends
  // that after one round.
  if (state.live !== live) setState({ live, open });
  useStickToBottom(region, { enabled: live && open, userCanLeave: false });
  // Stands after the hooks, which must run in the same order on each render.
  if (!activity.thinking) return null;
  return (
    <details
      className="fold thinking"
      open={open}
      onToggle={(event) => setState({ live, open: event.currentTarget.open })}
    >
      <summary>
        {live ? <WorkingMark /> : <Icon name="chevron" className="icon--small" />}
        <span>{t(live ? 'agent.thinking.running' : 'agent.thinking.done')}</span>
        {activity.status === 'completed' && <PowerSpent amount={activity.powerConsumption} by="model" />}
      </summary>
      <section
        ref={region}
        className="thinking__text"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a region that scrolls must be reachable by keys.
        tabIndex={0}
        aria-label={t(live ? 'agent.thinking.liveLabel' : 'agent.thinking.label')}
      >
        <MessageResponse text={activity.thinking} animating={live} />
      </section>
    </details>
  );
}
