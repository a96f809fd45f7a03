import type { Services } from '../store/store-services.js';

export type AtomicEffectServices = Services<
  | 'agentToolCallWrites'
  | 'conversationCopy'
  | 'durableTaskAtomicEffects'
  | 'durableTaskFences'
  | 'toolEffectGuards'
  | 'toolEffectLedger'
  | 'unitOfWork'
>;

/** What every effect needs that happens in one transaction with the end of its task. */
export function atomicEffectParts(services: AtomicEffectServices) {
  return {
    effectGuards: services.toolEffectGuards,
    ledger: services.toolEffectLedger,
    fences: services.durableTaskFences,
    toolCallWrites: services.agentToolCallWrites,
    atomicEffects: services.durableTaskAtomicEffects,
    unitOfWork: services.unitOfWork,
    copy: services.conversationCopy,
  };
}
