import { type ReactNode, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { AgentAssistantItem } from './agent-assistant-item.js';
import { AgentToolActivityItem } from './agent-tool-activity-item.js';
import { formatStepElapsed } from './elapsed-time.js';
import { PowerSpent } from './power-spent.js';
import { timeOf } from './time-of.js';
import { type ActivityItem, isStep } from './timeline-items.js';

/** Finished steps, folded into a line that says how many they were and how long they took. */
export function AgentProcessDisclosure({ items }: { items: ActivityItem[] }): ReactNode {
  const { t, locale } = useLocale();
  // Steps hold whole files at times: those that nobody looks at are not drawn.
  const [open, setOpen] = useState(false);
  const start = Math.min(...items.map(({ activity }) => timeOf(activity.createdAt)));
  const end = Math.max(...items.map(({ activity }) => timeOf(activity.updatedAt)));
  const elapsed = formatStepElapsed(Math.max(0, end - start) / 1000, locale);
  const count = items.filter(isStep).length;
  const cost = items.reduce((sum, { activity }) => sum + (activity.powerConsumption ?? 0), 0);
  return (
    <details className="fold" onToggle={(event) => setOpen(event.currentTarget.open)}>
      {/* Drawn with the press: what grows only after it has opened is taken for news, and the view moves to the end. */}
      <summary onClickCapture={() => setOpen(true)}>
        <Icon name="chevron" className="icon--small" />
        {t('agent.process.completed', { count, elapsed })}
        <PowerSpent amount={cost || undefined} />
      </summary>
      {open && (
        <ol className="steps">
          {items.filter(isShown).map((item) => (
            <li key={item.id}>
              {item.activity.kind === 'assistant' ? (
                <AgentAssistantItem item={item} />
              ) : (
                <AgentToolActivityItem activity={item.activity} recovered={item.recovered} />
              )}
            </li>
          ))}
        </ol>
      )}
    </details>
  );
}

const isShown = (item: ActivityItem) =>
  isStep(item) || Boolean(item.activity.thinking || item.activity.content?.trim());
