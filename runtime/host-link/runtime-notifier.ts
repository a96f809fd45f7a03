import type { AppSnapshotDelta } from '../../shared/contracts/application.js';
import type { RuntimeEvent } from '../../shared/contracts/runtime-messages.js';
import type { ParentPort } from './parent-port.js';

/** Tells the host what happens, in the order in which it happens. */
export interface RuntimeNotifier {
  notify(event: RuntimeEvent): void;
  notifySnapshotDelta(delta: AppSnapshotDelta): void;
}

/** Creates the notifier. Without a port nobody listens, and nothing is told. */
export function createRuntimeNotifier(port?: ParentPort): RuntimeNotifier {
  const notify = (event: RuntimeEvent) => port?.postMessage(event);
  return { notify, notifySnapshotDelta: (delta) => notify({ type: 'snapshot.delta', delta }) };
}
