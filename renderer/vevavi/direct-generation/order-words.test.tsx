// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { OrderState } from '../../../shared/contracts/agent-execution.js';
import type { OpenOrder } from '../../../shared/contracts/application.js';
import { AgentToolActivityItem } from '../../agent/timeline/agent-tool-activity-item.js';
import { done, run } from '../../testing/conversation-states.js';
import { HeldReplica, InWindow } from '../../testing/in-window.js';
import { previewSnapshot } from '../../testing/preview-workspace.js';
import { renderPage } from '../../testing/render-page.js';
import { DirectGenerationFailureStrip } from './paid-run.js';

/** Errors of old, which need not be true any more: those of the card and of the conversation. */
const staleErrors = [
  [{ runtimeError: { code: 'ambrel_remote_recovery_required' } }, 'cancelled'],
  [{ category: 'submission_unknown' }, 'submission_unknown'],
] as const;
/**
 * In these pairs the Chinese words stand first and the English second, as the locales do in the
 * cases below, so that one index fits both.
 */
const unsent = ['没有下单', 'Nothing was ordered'];
const uncertain = ['请求可能已经提交', 'The request may already have been submitted'];
const gone = ['服务上已没有这个结果。', 'The result no longer exists at the service.'];
const another = ['这是另一个账户下的单', 'Another account has ordered this'];
const fetchable = ['已下单，尚未取回', 'Ordered, not here yet'];
/**
 * The reason comes with the order itself and is not translated, so both languages expect the same
 * words.
 */
const refused = ['No faces', 'No faces'];

/** What the line of the stopped call says in the conversation, and what its card says, if anything. */
test.each<[state: OrderState, inLine: string[], atCard?: string[]]>([
  [{ is: 'unsent' }, unsent, unsent],
  [{ is: 'ordered' }, ['已下单', 'Ordered, and being made']],
  [{ is: 'atWork' }, ['已下单', 'Ordered, and being made']],
  [{ is: 'outOfReach' }, ['没有连接，正在重试', 'No connection. Trying again']],
  [{ is: 'uncertain' }, uncertain, uncertain],
  [{ is: 'fetchable' }, fetchable, fetchable],
  [{ is: 'fetchable', answer: 'No faces' }, refused, refused],
  [{ is: 'arrived' }, ['之后已取回', 'It has arrived since']],
  [{ is: 'givenUp' }, ['已放弃取回', 'You have given this up']],
  [{ is: 'expired' }, gone, gone],
  [{ is: 'ofOtherAccount' }, another, another],
  [{ is: 'refused', reasons: ['No faces'] }, refused, refused],
])('conversation and card say the same of an order that is %j', async (order, inLine, atCard) => {
  // In this table only the fetchable and the uncertain order are still open. The same entry goes
  // to the session and, as a bare state, to the card.
  const openOrders: OpenOrder[] =
    order.is === 'fetchable' || order.is === 'uncertain' ? [{ id: 'order', stepId: 'step', state: order.is }] : [];
  const step = { id: 'step', toolCallId: 'call', order } as ReturnType<typeof run>['steps'][number];
  const snapshot = previewSnapshot();
  // One mock serves all cases of a row, so its calls add up until the count at the end.
  const invoke = vi.fn();
  // Two stale errors in two languages make four cases. The index is that of the language, not of
  // the case.
  const cases = staleErrors.flatMap((stale) =>
    (['zh-CN', 'en-US'] as const).map((locale, index) => ({ stale, locale, index })),
  );
  for (const {
    stale: [failure, category],
    locale,
    index,
  } of cases) {
    // The detail holds the stale error while the order holds the newer state. The words expected
    // below follow the order, whichever error the run ended with.
    const stopped = run('failed', 1, { detail: JSON.stringify(failure), order, steps: [step] });
    const replica = new HeldReplica({
      ...snapshot,
      activeSession: { ...snapshot.activeSession!, runs: [stopped], openOrders },
    });
    vi.spyOn(replica, 'invoke').mockImplementation(invoke);
    const error = { category, source: 'tool' } as const;
    const activity = done(2, 1, { id: 'tool:call', toolName: 'ambrel_cli', status: 'failed', error });
    const line = renderPage(
      <InWindow replica={replica}>
        <AgentToolActivityItem activity={activity} />
      </InWindow>,
      { locale },
    );
    expect(line.container.querySelector('small')?.textContent).toContain(inLine[index]);
    // A line without a state gives undefined here, which is neither true nor false, so the next
    // check also fails when the state is missing.
    const isDone = line.container.querySelector('.step__state')?.textContent?.startsWith(['已完成', 'Done'][index]!);
    expect(isDone).toBe(order.is === 'arrived');
    // The first button of the line has to be the one that fetches. For other states there may be
    // no button at all, since even one without words would give an empty string and not undefined.
    const fetch = line.container.querySelector('button');
    expect(fetch?.textContent).toBe(order.is === 'fetchable' ? ['免费取回', 'Fetch it for nothing'][index] : undefined);
    // Waits for what the click sets off before the line is unmounted. Without a button nothing is
    // clicked.
    await act(async () => fetch?.click());
    line.unmount();
    const card = renderPage(<DirectGenerationFailureStrip run={stopped} openOrder={openOrders[0]?.state} />, {
      locale,
    });
    const { textContent } = card.container;
    // Where the table has no third entry, the strip must not show a single word, although the run
    // has failed.
    if (atCard) expect(textContent).toContain(atCard[index]);
    else expect(textContent).toBe('');
    card.unmount();
  }
  // A fetchable order is fetched once in each case, four times in all. For the others the count of
  // 0 shows that rendering alone sends no command.
  expect(invoke).toHaveBeenCalledTimes(order.is === 'fetchable' ? cases.length : 0);
});
