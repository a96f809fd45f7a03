import type { DurableTaskFenceRepository } from '../modules/durable-task/durable-task-fence-repository.js';
import { SQLiteDurableTaskAtomicEffectRepository } from '../modules/durable-task/sqlite-durable-task-atomic-effect-repository.js';
import { SQLiteDurableTaskFenceRepository } from '../modules/durable-task/sqlite-durable-task-fence-repository.js';
import type { AssetMutationEffectService } from '../modules/tool-effects/asset-mutation-effect-service.js';
import type { HtmlPublishEffectService } from '../modules/tool-effects/html-publish-effect-service.js';
import type { ImageTransformEffectService } from '../modules/tool-effects/image-transform-effect-service.js';
import type { VevaviLayoutEffectService } from '../modules/tool-effects/vevavi-layout-effect-service.js';
import { DurableTaskAtomicEffectService } from '../tool-runtime/durable-task-atomic-effect-service.js';
import { SQLiteToolEffectLedgerRepository } from '../tool-runtime/sqlite-tool-effect-ledger-repository.js';
import { ToolEffectGuardService } from '../tool-runtime/tool-effect-guard-service.js';
import type { ToolEffectLedgerRepository } from '../tool-runtime/tool-effect-ledger-repository.js';
import { type StoreContext, standIn } from './store-context.js';

export interface ToolEffectServices {
  durableTaskFences: DurableTaskFenceRepository;
  durableTaskAtomicEffects: DurableTaskAtomicEffectService;
  toolEffectLedger: ToolEffectLedgerRepository;
  toolEffectGuards: ToolEffectGuardService;
  vevaviLayoutEffects: VevaviLayoutEffectService;
  assetMutationEffects: AssetMutationEffectService;
  imageTransformEffects: ImageTransformEffectService;
  htmlPublishEffects: HtmlPublishEffectService;
}

export function wireToolEffects({ database }: StoreContext): ToolEffectServices {
  const fences = new SQLiteDurableTaskFenceRepository(database);
  const ledger = new SQLiteToolEffectLedgerRepository(database);
  return {
    durableTaskFences: fences,
    durableTaskAtomicEffects: new DurableTaskAtomicEffectService(new SQLiteDurableTaskAtomicEffectRepository(database)),
    toolEffectLedger: ledger,
    toolEffectGuards: new ToolEffectGuardService({ ledger, fences }),
    vevaviLayoutEffects: standIn<VevaviLayoutEffectService>('VevaviLayoutEffectService'),
    assetMutationEffects: standIn<AssetMutationEffectService>('AssetMutationEffectService'),
    imageTransformEffects: standIn<ImageTransformEffectService>('ImageTransformEffectService'),
    htmlPublishEffects: standIn<HtmlPublishEffectService>('HtmlPublishEffectService'),
  };
}
