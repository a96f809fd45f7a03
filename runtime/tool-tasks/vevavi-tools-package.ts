/*
 * Assembles the package of canvas tools: one that inspects the canvas and one that changes its
 * layout. Each has an adapter, and a local policy covers both. Only the layout has an effect
 * handler, which passes its work to a service built here from the document, geometry and effect
 * services of the workspace.
 */
import { VevaviLayoutEffectService } from '../modules/tool-effects/vevavi-layout-effect-service.js';
import type { VevaviAgentContextService } from '../modules/vevavi-agent/vevavi-agent-context-service.js';
import type { Services } from '../store/store-services.js';
import { createVevaviInspectAdapter, vevaviInspectTool } from '../tool-adapters/vevavi-inspect-adapter.js';
import {
  createVevaviLayoutAdapter,
  createVevaviLayoutEffectHandler,
  vevaviLayoutTool,
} from '../tool-adapters/vevavi-layout-adapter.js';
import { LocalToolPolicy } from '../tool-runtime/local-tool-policy.js';
import { type AtomicEffectServices, atomicEffectParts } from './atomic-effect-parts.js';
import type { DurableToolPackage } from './bind-tool-package.js';

/**
 * From the agent context just `inspect` is asked for, so a caller can supply a small object with
 * that one method.
 */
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
export function createVevaviToolsPackage(services: VevaviToolServices): DurableToolPackage {
  const { vevaviAgentContext, conversationCopy: copy } = services;
  const inspection = createVevaviInspectAdapter(vevaviAgentContext, copy);
  // The handler, the package and the policy below share this instance.
  const layout = createVevaviLayoutAdapter(copy);
  // The common parts of atomic effects are spread first; the services named after them win over
  // fields of the same name.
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
    tools: [vevaviInspectTool, vevaviLayoutTool],
    adapters: [inspection, layout],
    effectHandlers: [createVevaviLayoutEffectHandler(layouts, layout)],
    policy: new LocalToolPolicy([inspection, layout]),
  };
}
