import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { RuntimeEvent } from '../../../shared/contracts/runtime-messages.js';
import {
  ActiveWorkspaceDeltaGapError,
  AgentActivityDeltaGapError,
  AgentRunDeltaGapError,
  applyAgentActivityEvent,
  applyAppSnapshotDelta,
  ConversationSessionDeltaGapError,
  ConversationTimelineDeltaGapError,
  VevaviDocumentDeltaGapError,
  WorkspaceCatalogDeltaGapError,
} from '../../../shared/replica/app-snapshot.js';
import { reportClientError } from '../errors/report-client-error.js';
import { invokeRuntimeCommand } from './invoke-runtime-command.js';
import { mergeBootstrapSnapshot } from './merge-bootstrap-snapshot.js';

/** The text to show when the refresh that a gap asks for fails. */
export type ReplicaGap = 'runtime.error.workspaceRefresh' | 'runtime.error.agentActivityRefresh';

const gapErrors = [
  WorkspaceCatalogDeltaGapError,
  ActiveWorkspaceDeltaGapError,
  ConversationSessionDeltaGapError,
  ConversationTimelineDeltaGapError,
  AgentRunDeltaGapError,
  VevaviDocumentDeltaGapError,
  AgentActivityDeltaGapError,
];

/** Answers the same snapshot when nothing changes. With a `gap` it is out of step and needs a whole one. */
export function applyRuntimeEvent(
  snapshot: AppSnapshot | undefined,
  event: RuntimeEvent,
): { snapshot?: AppSnapshot; gap?: ReplicaGap } {
  if (event.type === 'snapshot.changed') return { snapshot: mergeBootstrapSnapshot(snapshot, event.snapshot) };
  if (!snapshot) return {};
  try {
    if (event.type === 'snapshot.delta') return { snapshot: applyAppSnapshotDelta(snapshot, event.delta) };
    if (event.type === 'agent.activity') return { snapshot: applyAgentActivityEvent(snapshot, event) };
    return { snapshot };
  } catch (error) {
    // Missed events are part of the protocol; anything else is a fault that somebody should look into.
    if (!gapErrors.some((kind) => error instanceof kind)) {
      reportClientError('renderer.snapshot-event-refused', error, { eventType: event.type });
    }
    const activity = event.type === 'agent.activity';
    return { snapshot, gap: activity ? 'runtime.error.agentActivityRefresh' : 'runtime.error.workspaceRefresh' };
  }
}

interface SnapshotRefreshDependencies {
  onSnapshot(snapshot: AppSnapshot): void;
  onFailure(error: unknown, fallbackKey: ReplicaGap): void;
}

/** Fetches a whole snapshot after a gap. One request at a time: gaps seen meanwhile are healed by the same answer. */
export class SnapshotRefresh {
  readonly #dependencies: SnapshotRefreshDependencies;
  #inFlight = false;

  constructor(dependencies: SnapshotRefreshDependencies) {
    this.#dependencies = dependencies;
  }

  request(gap: ReplicaGap): void {
    if (this.#inFlight) return;
    this.#inFlight = true;
    invokeRuntimeCommand({ type: 'bootstrap' })
      .then(this.#dependencies.onSnapshot, (error) => this.#dependencies.onFailure(error, gap))
      .finally(() => {
        this.#inFlight = false;
      });
  }
}
