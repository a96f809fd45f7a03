import type { AgentActivity } from '../../shared/contracts/agent-execution.js';
import type { ActiveSession, AppSnapshot, ProviderStatus } from '../../shared/contracts/application.js';
import type { ComponentUpdateSnapshot, FeaturedSkillSummary } from '../../shared/contracts/skills.js';
import type { ApprovalPhaseReport } from '../agent/approvals/pi-approval-service.js';
import type { RuntimeNotifier } from '../host-link/runtime-notifier.js';
import type { DurableActivityInput } from '../modules/agent-execution/application/agent-activity-event-service.js';
import type { LiveAgentNodeIds } from '../modules/read-models/active-workspace-query-service.js';
import type { Services } from '../store/store-services.js';
import { createRuntimeCatalogSnapshotPublisher } from './runtime-catalog-snapshot-publisher.js';

/** Keeps the copies that pages have of the state in step with it. All of them are plain functions. */
export interface RuntimeStatePublisher extends RuntimeNotifier {
  /** Everything that a window shows. */
  snapshot(): AppSnapshot;
  notifySnapshot(): void;
  /** The runs of a conversation, and the lists that show how far they are. */
  publishAgentState(sessionId: string): void;
  /** The lists of projects, canvases and conversations, and what is in front. Posts only what has changed. */
  notifyWorkspaceSnapshot(): void;
  notifyComponentSnapshot(): void;
  notifyProviderSnapshot(): void;
  /** Stores the activity first, so that a page that was away can catch up. */
  publishDurableAgentActivity(input: DurableActivityInput): void;
  publishApprovalPhase(report: ApprovalPhaseReport): void;
}

export interface RuntimeStatePublisherDependencies {
  notifier: RuntimeNotifier;
  /** One record for as long as the process lives. */
  providers: ProviderStatus;
  componentUpdates(): ComponentUpdateSnapshot;
  featuredSkills(): FeaturedSkillSummary[];
  services: Services<
    | 'applicationSnapshotQueries'
    | 'activeSessionQueries'
    | 'workspaceCatalogQueries'
    | 'conversationSessionQueries'
    | 'activeWorkspaceQueries'
    | 'sessionActivation'
    | 'projectPackageSchedule'
    | 'agentActivityEvents'
  >;
  liveAgentNodeIds: LiveAgentNodeIds;
  transcriptActivities(sessionId: string): AgentActivity[];
}

export function createRuntimeStatePublisher(dependencies: RuntimeStatePublisherDependencies): RuntimeStatePublisher {
  const { notifier, providers, componentUpdates, featuredSkills, services, liveAgentNodeIds } = dependencies;
  const { notify, notifySnapshotDelta } = notifier;
  const { activeSessionQueries, agentActivityEvents, applicationSnapshotQueries, projectPackageSchedule } = services;

  const withActivityBaseline = (session: ActiveSession): ActiveSession => {
    const fromTranscript = readTranscript(dependencies, session.id);
    const { activities, cursor } = agentActivityEvents.projectSession(session.id, fromTranscript);
    return { ...session, agentActivity: activities, agentActivityCursor: cursor };
  };
  const catalogs = createRuntimeCatalogSnapshotPublisher({
    publish: notifySnapshotDelta,
    services,
    liveAgentNodeIds,
    withActivityBaseline,
  });
  const components = () => ({ componentUpdates: componentUpdates(), featuredSkills: featuredSkills() });

  const snapshot = (): AppSnapshot => {
    services.sessionActivation.bringActiveProjectUpToDate();
    projectPackageSchedule.requestAll();
    const { activeSession, ...rest } = applicationSnapshotQueries.snapshot(providers, liveAgentNodeIds);
    return { ...rest, ...components(), ...(activeSession && { activeSession: withActivityBaseline(activeSession) }) };
  };
  const publishDurableAgentActivity = (input: DurableActivityInput): void => {
    const { sessionId, runId } = input;
    const { activity, sequence, previousSequence } = agentActivityEvents.record(input);
    notify({ type: 'agent.activity', sessionId, runId, activity, sequence, previousSequence });
  };

  return {
    notify,
    notifySnapshotDelta,
    snapshot,
    notifySnapshot: () => notify({ type: 'snapshot.changed', snapshot: snapshot() }),
    publishAgentState(sessionId) {
      const runs = activeSessionQueries.refreshRuns(sessionId);
      if (runs) notifySnapshotDelta({ domain: 'agent.runs.delta', value: runs });
      catalogs.conversation();
    },
    notifyWorkspaceSnapshot: catalogs.workspace,
    notifyComponentSnapshot: () => notifySnapshotDelta({ domain: 'runtime.components', value: components() }),
    notifyProviderSnapshot: () => notifySnapshotDelta({ domain: 'runtime.providers', value: { providers } }),
    publishDurableAgentActivity,
    publishApprovalPhase: (report) => publishDurableAgentActivity(approvalActivity(report)),
  };
}

/**
 * Reads the transcript. Without it, pages still show what the database knows of the runs. A crash can leave a file that
 * nobody can read.
 */
function readTranscript(
  { transcriptActivities }: RuntimeStatePublisherDependencies,
  sessionId: string,
): AgentActivity[] {
  try {
    return transcriptActivities(sessionId);
  } catch (error) {
    console.warn(`The transcript of conversation ${sessionId} cannot be read`, error);
    return [];
  }
}

function approvalActivity(report: ApprovalPhaseReport): DurableActivityInput {
  const { sessionId, runId, approvalId, phase, toolCallId, toolName, input } = report;
  const now = new Date().toISOString();
  return {
    sessionId,
    runId,
    idempotencyKey: `approval:${approvalId}:${phase}`,
    activity: {
      id: `tool:${toolCallId}`,
      kind: 'tool',
      status: 'running',
      phase,
      toolName,
      input: JSON.stringify(input, null, 2),
      createdAt: now,
      updatedAt: now,
    },
  };
}
