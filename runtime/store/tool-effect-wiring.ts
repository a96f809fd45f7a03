import type { DurableTaskFenceRepository } from '../modules/durable-task/durable-task-fence-repository.js';
import { SQLiteDurableTaskAtomicEffectRepository } from '../modules/durable-task/sqlite-durable-task-atomic-effect-repository.js';
import { SQLiteDurableTaskFenceRepository } from '../modules/durable-task/sqlite-durable-task-fence-repository.js';
import { SQLiteAssetToolEffectRepository } from '../modules/tool-effects/sqlite-asset-tool-effect-repository.js';
import { DurableTaskAtomicEffectService } from '../tool-runtime/durable-task-atomic-effect-service.js';
import { SQLiteToolEffectLedgerRepository } from '../tool-runtime/sqlite-tool-effect-ledger-repository.js';
import { ToolEffectGuardService } from '../tool-runtime/tool-effect-guard-service.js';
import type { ToolEffectLedgerRepository } from '../tool-runtime/tool-effect-ledger-repository.js';
import type { StoreContext } from './store-context.js';

export interface ToolEffectServices {
  durableTaskFences: DurableTaskFenceRepository;
  durableTaskAtomicEffects: DurableTaskAtomicEffectService;
  toolEffectLedger: ToolEffectLedgerRepository;
  toolEffectGuards: ToolEffectGuardService;
  assetToolEffects: SQLiteAssetToolEffectRepository;
}

export function wireToolEffects({ database }: StoreContext): ToolEffectServices {
  const fences = new SQLiteDurableTaskFenceRepository(database);
  const ledger = new SQLiteToolEffectLedgerRepository(database);
  return {
    durableTaskFences: fences,
    durableTaskAtomicEffects: new DurableTaskAtomicEffectService(new SQLiteDurableTaskAtomicEffectRepository(database)),
    toolEffectLedger: ledger,
    toolEffectGuards: new ToolEffectGuardService({ ledger, fences }),
    assetToolEffects: new SQLiteAssetToolEffectRepository(database),
  };
}
