import type { ReactNode } from 'react';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspace } from '../../app/replica/use-workspace.js';
import { useWindowParts } from '../../vevavi/context/window-parts.js';
import { plainText } from '../approvals/plain-text.js';
import { type DeliveryMessage, deliveryTimes, tellsOfNewCards } from './joined-deliveries.js';
import { once } from './once.js';
import { timeOf } from './time-of.js';

/** What the application tells in the conversation. Where that is of new cards, a press leads to those that are still there. */
export function EventWords({ message }: { message: DeliveryMessage }): ReactNode {
  const { t } = useLocale();
  const { view } = useWindowParts();
  const nodeIds = useWorkspace(({ snapshot }) => {
    if (!snapshot?.activeSession || !tellsOfNewCards(message)) return [];
    const cards = deliveredCards(message, snapshot.activeSession.agentActivity);
    return cards.filter((card) => snapshot.activeVevavi?.nodes.some(({ id }) => id === card));
  });
  // It names things as others have written them.
  const words = plainText(message.content);
  if (nodeIds.length === 0) return <p className="event__words">{words}</p>;
  return (
    <button
      type="button"
      className="event__words"
      title={t('agent.run.showResults')}
      onClick={() => view.update({ calledNodeIds: nodeIds })}
    >
      {words}
    </button>
  );
}

/** The step of each delivery ends right after the application has told of it. */
export function deliveredCards(message: DeliveryMessage, activities: AgentActivity[]): string[] {
  const steps = new Set(deliveringSteps(activities));
  return deliveryTimes(message).flatMap((time) => {
    const told = timeOf(time);
    for (const step of steps) {
      if (timeOf(step.createdAt) > told || timeOf(step.updatedAt) < told) continue;
      steps.delete(step);
      return cardsOf(step);
    }
    return [];
  });
}

/** The steps that have put something on the canvas, in the order in which they ended. */
const deliveringSteps = once((activities: AgentActivity[]) =>
  activities
    .filter((activity) => activity.kind === 'tool' && activity.status === 'completed' && cardsOf(activity).length > 0)
    .sort((one, other) => timeOf(one.updatedAt) - timeOf(other.updatedAt)),
);

const cardsOf = once(({ output }: AgentActivity): string[] => {
  if (!output?.includes('"delivered"')) return [];
  const answer = parseJson(output);
  if (!isRecord(answer) || answer.status !== 'delivered') return [];
  const nodeIds = Array.isArray(answer.nodeIds) ? answer.nodeIds : [answer.nodeId];
  return nodeIds.filter((id) => typeof id === 'string');
});
