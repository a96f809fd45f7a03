import type { RuntimeCommandAnswer } from '../../shared/contracts/desktop.js';
import type { RuntimeCommand } from '../../shared/contracts/runtime-commands.js';
import type { RuntimeQuery, RuntimeQueryAnswers } from '../../shared/contracts/runtime-queries.js';
import type { VevaviViewport } from '../../shared/contracts/vevavi.js';

/** The requests that the host sends to the Agent Runtime. What the runtime refuses rejects with a `RuntimeFailureError`. */
export interface RuntimeLink {
  invoke<Command extends RuntimeCommand>(command: Command): Promise<RuntimeCommandAnswer<Command>>;
  query<Query extends RuntimeQuery>(query: Query): Promise<RuntimeQueryAnswers[Query['type']]>;
  /**
   * Asks for the preparation of snapshots. An ordinary answer waits for the snapshots before it, and so would never
   * reach a preparation that asks.
   */
  queryForSnapshotPreparation<Query extends RuntimeQuery>(query: Query): Promise<RuntimeQueryAnswers[Query['type']]>;
  persistVevaviViewport(sessionId: string, viewport: VevaviViewport): Promise<void>;
}

/** The runtime, or a failure for those who cannot do without it. */
export function startedRuntime(runtime: RuntimeLink | undefined): RuntimeLink {
  if (runtime) return runtime;
  throw new Error('Agent Runtime has not started');
}
