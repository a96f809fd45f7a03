import { VevaviLayoutEffectService } from '../modules/tool-effects/vevavi-layout-effect-service.js';
import type { VevaviAgentContextService } from '../modules/vevavi-agent/vevavi-agent-context-service.js';
import type { Services } from '../store/store-services.js';
import { createVevaviInspectAdapter, vevaviInspectToolDefinition } from '../tool-adapters/vevavi-inspect-adapter.js';
import {
  createVevaviLayoutAdapter,
  createVevaviLayoutEffectHandler,
  vevaviLayoutToolDefinition,
} from '../tool-adapters/vevavi-layout-adapter.js';
import type { UnboundCapabilityPackage } from '../tool-runtime/capability-package.js';
import { LocalToolPolicy } from '../tool-runtime/local-tool-policy.js';
import { type AtomicEffectServices, atomicEffectParts } from './atomic-effect-parts.js';

export type VevaviToolServices = AtomicEffectServices &
  Services<
    | 'vevaviDocumentIdentity'
    | 'vevaviDocuments'
    | 'vevaviGeometryMeasurements'
    | 'vevaviLayoutEffects'
    | 'vevaviNodeGeometryMutations'
    | 'workspaceCopy'
  > & { vevaviAgentContext: Pick<VevaviAgentContextService, 'inspect'> };

/** Tools that read the canvas and arrange it. */
export function createVevaviToolsPackage(services: VevaviToolServices): UnboundCapabilityPackage {
  const { vevaviAgentContext, conversationCopy: copy } = services;
  const inspection = createVevaviInspectAdapter(vevaviAgentContext, copy);
  const layout = createVevaviLayoutAdapter(copy);
  const layouts = new VevaviLayoutEffectService({
    ...atomicEffectParts(services),
    effects: services.vevaviLayoutEffects,
    documents: services.vevaviDocuments,
    identity: services.vevaviDocumentIdentity,
    measurements: services.vevaviGeometryMeasurements,
    geometryMutations: services.vevaviNodeGeometryMutations,
    workspaceCopy: services.workspaceCopy,
  });
  return {
    id: 'vevavi.host-tools',
    version: '1',
    definitions: [vevaviInspectToolDefinition, vevaviLayoutToolDefinition],
    adapters: [inspection, layout],
    effectHandlers: [createVevaviLayoutEffectHandler(layouts, layout)],
    policy: new LocalToolPolicy([inspection, layout]),
  };
}
