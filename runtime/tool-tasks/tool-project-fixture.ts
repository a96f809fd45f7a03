import { onTestFinished } from 'vitest';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { type DurableToolsOptions, openDurableTools } from './durable-tools-fixture.js';

/** For tests: a new project, in which an agent may call every tool. It goes with the test. */
export function openToolProject(options?: DurableToolsOptions) {
  const { connection: database, path, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const runtime = openDurableTools(database, folder, options);
  const { services } = runtime;
  onTestFinished(() => services.projectPackageSchedule.flush());
  const { sessionId, vevaviId } = services.workspaceCreation.createManagedProject('Film');
  return {
    runtime,
    database,
    path,
    folder,
    sessionId,
    vevaviId,
    startRun: () => services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' }),
    /** A text card at the top of the canvas. Gives its id. */
    addNote: (title: string, x: number, sourceNodeIds: string[] = []) =>
      services.vevaviNodeCreations.addNodeWithSources({
        sessionOrVevaviId: vevaviId,
        kind: 'instruction',
        data: { title },
        position: { x, y: 0 },
        sourceNodeIds,
      }),
  };
}
