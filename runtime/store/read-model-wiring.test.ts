/*
 * Runs random sequences of changes against a wired store and checks that a page which only applies
 * deltas shows what a fresh snapshot shows. Each generated step pairs a change with a number, and
 * the number picks the session to act on. After a step the resulting deltas are published to the
 * page, whose state is then compared with a new snapshot and with the lists that newly built
 * repositories load from the same database. The page object holds the services, the shown snapshot
 * and the set of live card ids, and each run builds its own.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import type { AppSnapshot, AppSnapshotDelta, ProviderStatus } from '../../shared/contracts/application.js';
import { applyAppSnapshotDelta } from '../../shared/replica/app-snapshot.js';
import { SQLiteEventConsumerCheckpointRepository } from '../infrastructure/sqlite/sqlite-event-consumer-checkpoint-repository.js';
import { CommittedEventProjector } from '../modules/read-models/committed-event-projector.js';
import { ConversationTimelineEventProjection } from '../modules/read-models/conversation-timeline-event-projection.js';
import { SQLiteConversationSessionProjectionRepository } from '../modules/read-models/sqlite-conversation-session-projection-repository.js';
import { SQLiteWorkspaceCatalogProjectionRepository } from '../modules/read-models/sqlite-workspace-catalog-projection-repository.js';
import { openWiredServices } from './wired-services-fixture.js';

/**
 * No step changes a provider, so an empty object does for both sides of the comparison.
 */
const providers = {} as ProviderStatus;

/** A page that was opened once and has followed the deltas ever since, which are published after each change. */
function openPage() {
  const { services, deltas: vevaviDeltas, outbox, database } = openWiredServices();
  const { applicationSnapshotQueries, conversationSessionQueries, workspaceCatalogQueries } = services;
  // Read through the function below at the time of use. The snapshot and the refresh get that same
  // function, so both see the same live cards.
  const agentNodeIds = new Set<string>();
  const live = () => [...agentNodeIds];
  // The loop of the test picks a session from the shown ones and stops when there is none, so the
  // page has to start with one.
  services.workspaceCreation.createVevavi('First', services.workspaceCreation.createProject('Cats'));
  const read = () => applicationSnapshotQueries.snapshot(providers, live) as AppSnapshot;
  /** The lists as the next start reads them. */
  const readLists = () => ({
    ...new SQLiteWorkspaceCatalogProjectionRepository(database).load(),
    sessions: new SQLiteConversationSessionProjectionRepository(database).listActive(),
  });
  let shown = read();
  const show = (delta: AppSnapshotDelta) => {
    shown = applyAppSnapshotDelta(shown, delta);
  };
  const timeline = new CommittedEventProjector({
    consumerId: 'pages',
    unitOfWork: services.unitOfWork,
    outbox,
    checkpoints: new SQLiteEventConsumerCheckpointRepository(database),
    projection: new ConversationTimelineEventProjection((value) =>
      show({ domain: 'conversation.timeline.delta', value }),
    ),
  });
  // All refreshes run before their deltas are shown. The sessions are refreshed before the active
  // workspace, because its refresh takes the session list as input. A refresh that yields nothing
  // adds no delta.
  const publish = (sessionId: string) => {
    // Taking the deltas out of the shared array in place keeps one from being applied again at the
    // next step.
    for (const value of vevaviDeltas.splice(0)) show({ domain: 'vevavi.document', value });
    timeline.projectBatch();
    const runs = services.activeSessionQueries.refreshRuns(sessionId);
    const conversations = conversationSessionQueries.refresh();
    const { sessions } = conversationSessionQueries.snapshot();
    const active = services.activeWorkspaceQueries.refresh(sessions, live);
    const catalog = workspaceCatalogQueries.refresh();
    if (runs) show({ domain: 'agent.runs.delta', value: runs });
    if (catalog) show({ domain: 'workspace.catalog.delta', value: catalog });
    if (conversations) show({ domain: 'conversation.sessions.delta', value: conversations });
    if (active) show({ domain: 'workspace.active.delta', value: active });
  };
  // The snapshot is handed out through a function because the variable is replaced with each
  // delta. A plain member would keep the first one.
  return { services, agentNodeIds, read, readLists, publish, shown: () => shown };
}

/** Pages lay the entry of the catalog over the open canvas, and that one has more members. */
function comparable({ activeVevavi, ...snapshot }: AppSnapshot) {
  // Without an active canvas, or without an entry for it, this is undefined, and spreading that
  // below adds nothing.
  const entry = snapshot.canvases.find(({ id }) => id === activeVevavi?.id);
  // A card that goes into the trash comes last there, until the canvas is read again.
  const trash = activeVevavi?.trash.toSorted((one, other) => (one.id < other.id ? -1 : 1));
  // The entry is spread after the canvas, so its values win where both have a member.
  return { ...snapshot, activeVevavi: activeVevavi && { ...activeVevavi, ...entry, trash } };
}

type Page = ReturnType<typeof openPage>;

/** Chosen among what is there. */
interface Choice {
  vevaviId: string;
  sessionId: string;
  number: number;
}

/**
 * The keys serve as the kinds of steps, and `satisfies` checks the signatures without widening
 * those keys to plain strings. A change that finds nothing to act on does nothing.
 */
const changes = {
  createVevavi: ({ services }: Page, { number }: Choice) => services.workspaceCreation.createVevavi(`Canvas ${number}`),
  select: ({ services }: Page, { sessionId }: Choice) => services.sessionActivation.activateSession(sessionId),
  rename: ({ services }: Page, { vevaviId, number }: Choice) =>
    services.workspaceCatalogLifecycle.renameVevavi(vevaviId, `Name ${number}`),
  // Even numbers pin and odd ones unpin: 4 pins, 7 unpins.
  pin: ({ services }: Page, { vevaviId, number }: Choice) =>
    services.workspaceCatalogLifecycle.setVevaviPinned(vevaviId, number % 2 === 0),
  archive: ({ services }: Page, { vevaviId }: Choice) => services.workspaceCatalogLifecycle.archiveVevavi(vevaviId),
  restore: ({ services, read }: Page) => {
    const [archived] = read().archivedVevavies;
    if (archived) services.workspaceCatalogLifecycle.restoreVevavi(archived.id);
  },
  converse: ({ services }: Page, { vevaviId }: Choice) => services.sessionCreation.create({ vevaviId }),
  say: ({ services }: Page, { sessionId, number }: Choice) =>
    services.conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content: `${number}` }),
  work: ({ services }: Page, { sessionId }: Choice) =>
    services.agentRunCreation.create({ sessionId, title: 'Draw', kernel: 'pi' }),
  finish: ({ services }: Page, { sessionId }: Choice) => {
    const { runs } = services.activeSessionQueries.read(sessionId);
    for (const { id } of runs) services.agentRunUpdates.update(id, { status: 'completed', progress: 100 });
  },
  // Acts on the active canvas, which need not be the one of the chosen session, and passes over
  // groups.
  trash: ({ services, read }: Page) => {
    const { activeVevavi } = read();
    const node = activeVevavi?.nodes.find(({ kind }) => kind !== 'group');
    if (node) services.vevaviNodeTrash.remove(activeVevavi!.id, [node.id]);
  },
  undo: ({ services }: Page, { vevaviId }: Choice) => services.vevaviRevisions.restoreLatest(vevaviId, 'undo'),
  // Spares the project of the chosen canvas, because the loop still reads and publishes the chosen
  // session after the change. If that project is not found, nothing is deleted, as every project
  // would then count as another one.
  deleteOtherProject: ({ services, readLists }: Page, { vevaviId }: Choice) => {
    const { projects, canvases } = readLists();
    const own = canvases.find(({ id }) => id === vevaviId)?.projectId;
    const other = projects.find(({ id }) => id !== own);
    if (own && other) services.projectDeletion.delete(other.id);
  },
  createProject: ({ services }: Page, { number }: Choice) =>
    services.workspaceCreation.createManagedProject(`Project ${number}`),
  addCard: ({ services, agentNodeIds }: Page, { sessionId }: Choice) =>
    agentNodeIds.add(services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: sessionId })),
  // Emptied in place, since the page reads this very set.
  leaveCards: ({ agentNodeIds }: Page) => agentNodeIds.clear(),
} satisfies Record<string, (page: Page, choice: Choice) => unknown>;

const kinds = Object.keys(changes) as (keyof typeof changes)[];
/**
 * Numbers run from 0 to 20 inclusive. With size 'max' the lengths really range up to 25, where the
 * default size would favour much shorter sequences.
 */
const steps = fc.array(fc.tuple(fc.constantFrom(...kinds), fc.nat(20)), { maxLength: 25, size: 'max' });

it('lets pages follow by deltas alone', async () => {
  await fc.assert(
    fc.property(steps, (steps) => {
      // A new page for each run lets fast-check replay and shrink a failing sequence without
      // leftovers from earlier ones.
      const page = openPage();
      for (const [kind, number] of steps) {
        const { sessions } = page.shown();
        // With 3 sessions the number 7 picks index 1. With none, the remainder is NaN, the lookup
        // gives undefined and the run ends.
        const session = sessions[number % sessions.length];
        if (!session) break;
        try {
          changes[kind](page, { vevaviId: session.vevaviId, sessionId: session.id, number });
        } catch (error) {
          // Only these two refusals are accepted, and any other message fails the run. A refused
          // step is still published and compared like the rest.
          expect((error as Error).message).toMatch(/^(Stop the running|Cannot rename the Vevavi directory while)/);
        }
        // As the agent does. Pages must still hear of the change.
        page.services.activeSessionQueries.read(session.id);
        page.publish(session.id);
        expect(comparable(page.shown())).toEqual(comparable(page.read()));
        // The page has more members than the lists, so only those that the lists have are
        // compared.
        expect(page.shown()).toMatchObject(page.readLists());
      }
    }),
    { numRuns: 30 },
  );
});
