/*
 * Chooses the sentences that tell how an order stands. Most states look up translation keys in a
 * table, but a refusal, or a fetchable order with an answer, brings words of its own, so these are
 * handled first.
 */
import type { OrderState } from '../../../shared/contracts/agent-execution.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';

export interface OrderCopy {
  message: string;
  guidance?: string;
}

/**
 * The first key is the message, the second the optional guidance. The `Record` type demands an
 * entry for each state except `refused`.
 */
const copies: Readonly<Record<Exclude<OrderState['is'], 'refused'>, readonly [MessageKey, guidance?: MessageKey]>> = {
  unsent: ['agent.order.unsent'],
  ordered: ['agent.order.atWork'],
  atWork: ['agent.order.atWork'],
  outOfReach: ['directGeneration.outOfReach'],
  uncertain: ['agentError.submission_unknown.message', 'agentError.submission_unknown.guidance'],
  fetchable: ['directGeneration.notHereYet'],
  arrived: ['agent.order.arrived'],
  givenUp: ['agent.order.givenUp'],
  expired: ['directGeneration.expired', 'directGeneration.costsAgain'],
  ofOtherAccount: ['directGeneration.ofOtherAccount', 'directGeneration.costsAgain'],
};

/** What a card and the conversation say of a paid order. Nothing for a refusal without a reason, which only its error names. */
export function orderCopy(order: OrderState, t: Translate): OrderCopy | undefined {
  if (order.is === 'refused') return order.reasons.length > 0 ? { message: order.reasons.join(' ') } : undefined;
  // The answer takes the place of the usual message, which moves down to the guidance.
  if (order.is === 'fetchable' && order.answer) return { message: order.answer, guidance: t(copies.fetchable[0]) };
  const [message, guidance] = copies[order.is];
  return { message: t(message), guidance: guidance && t(guidance) };
}
