import type { OrderState } from '../../../shared/contracts/agent-execution.js';
import type { Translate } from '../../app/locale/translate.js';

export interface OrderCopy {
  message: string;
  guidance?: string;
}

/** What a card and the conversation say of a paid order. Nothing for a refusal without a reason, which only its error names. */
export function orderCopy(order: OrderState, t: Translate): OrderCopy | undefined {
  switch (order.is) {
    case 'unsent':
      return { message: t('agent.order.unsent') };
    case 'ordered':
    case 'atWork':
      return { message: t('agent.order.atWork') };
    case 'outOfReach':
      return { message: t('directGeneration.outOfReach') };
    case 'uncertain':
      return {
        message: t('agentError.submission_unknown.message'),
        guidance: t('agentError.submission_unknown.guidance'),
      };
    case 'fetchable':
      return { message: t('directGeneration.notHereYet') };
    case 'arrived':
      return { message: t('agent.order.arrived') };
    case 'givenUp':
      return { message: t('agent.order.givenUp') };
    case 'expired':
    case 'ofOtherAccount':
      return { message: t(`directGeneration.${order.is}`), guidance: t('directGeneration.costsAgain') };
    case 'refused':
      return order.reasons.length > 0 ? { message: order.reasons.join(' ') } : undefined;
  }
}
