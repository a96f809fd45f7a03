/*
 * Wires the services that record and guard the effects of tool calls. The repositories work on the
 * one workspace database; the guard combines the ledger with the fences, and the artifact service
 * joins all of these with two services built earlier. The same instances are shared inside and
 * handed out, so other services work with the very objects that the guard uses.
 */
import type { DurableTaskFenceRepository } from '../modules/durable-task/durable-task-fence-repository.js';
import { SQLiteDurableTaskAtomicEffectRepository } from '../modules/durable-task/sqlite-durable-task-atomic-effect-repository.js';
import { SQLiteDurableTaskFenceRepository } from '../modules/durable-task/sqlite-durable-task-fence-repository.js';
import { ArtifactEffectService } from '../modules/tool-effects/artifact-effect-service.js';
import { SQLiteAssetToolEffectRepository } from '../modules/tool-effects/sqlite-asset-tool-effect-repository.js';
import { SQLiteVevaviLayoutEffectRepository } from '../modules/tool-effects/sqlite-vevavi-layout-effect-repository.js';
import { DurableTaskAtomicEffectService } from '../tool-runtime/durable-task-atomic-effect-service.js';
import { SQLiteToolEffectLedgerRepository } from '../tool-runtime/sqlite-tool-effect-ledger-repository.js';
import { ToolEffectGuardService } from '../tool-runtime/tool-effect-guard-service.js';
import type { ToolEffectLedgerRepository } from '../tool-runtime/tool-effect-ledger-repository.js';
import type { AgentExecutionServices } from './agent-execution-wiring.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { StoreContext } from './store-context.js';

/**
 * Becomes part of `StoreServices`, so these names must differ from those of the other wiring
 * files.
 */
export interface ToolEffectServices {
  durableTaskFences: DurableTaskFenceRepository;
  durableTaskAtomicEffects: DurableTaskAtomicEffectService;
  toolEffectLedger: ToolEffectLedgerRepository;
  toolEffectGuards: ToolEffectGuardService;
  assetToolEffects: SQLiteAssetToolEffectRepository;
  artifactEffects: ArtifactEffectService;
  vevaviLayoutEffects: SQLiteVevaviLayoutEffectRepository;
}

/**
 * Reads `agentToolCallWrites` and `artifactObjectManifestService` at once, not through a function
 * that looks later. Both must therefore be wired before this is called, which the type of `built`
 * demands.
 */
export function wireToolEffects(
  { database }: StoreContext,
  built: AssetFoundationServices & AgentExecutionServices,
): ToolEffectServices {
  const fences = new SQLiteDurableTaskFenceRepository(database);
  const ledger = new SQLiteToolEffectLedgerRepository(database);
  // Gets the ledger and the fences that are returned below, not instances of its own.
  const effectGuards = new ToolEffectGuardService({ ledger, fences });
  const atomicEffects = new DurableTaskAtomicEffectService(new SQLiteDurableTaskAtomicEffectRepository(database));
  // Used twice: on its own as `assetToolEffects`, and inside the artifact service.
  const effects = new SQLiteAssetToolEffectRepository(database);
  return {
    durableTaskFences: fences,
    durableTaskAtomicEffects: atomicEffects,
    toolEffectLedger: ledger,
    toolEffectGuards: effectGuards,
    assetToolEffects: effects,
    artifactEffects: new ArtifactEffectService({
      effects,
      effectGuards,
      ledger,
      fences,
      atomicEffects,
      toolCallWrites: built.agentToolCallWrites,
      objectManifests: built.artifactObjectManifestService,
    }),
    vevaviLayoutEffects: new SQLiteVevaviLayoutEffectRepository(database),
  };
}
