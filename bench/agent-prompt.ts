/*
 * Measures building the agent's whole prompt, system part and run part, for a canvas with 2,000
 * linked cards against an empty one. prepare fills a temporary workspace database through the
 * runtime's own services and checks the content and length of both prompts once. Each timing then
 * builds twenty prompts in a row on one of the two sessions. The module variables carry the
 * workspace from prepare to dispose, so nothing else works before prepare has run.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildAmbrelSystemPrompt } from '../runtime/agent/prompt/ambrel-system-prompt.js';
import { composePromptForRun, type RunPromptContext } from '../runtime/agent/prompt/run-prompt.js';
import { openSQLiteConnection, type SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { WorkspaceMigrationService } from '../runtime/infrastructure/sqlite/migrations/workspace-migration-service.js';
import type { StoreServices } from '../runtime/store/store-services.js';
import { startCanvasServices } from '../runtime/testing/canvas-services.js';
import { vevaviAgentDefinition } from '../shared/agents/agent-definitions.js';
import type { Benchmark } from './benchmark.js';

/**
 * Has to stay above 1,000, since card-1000 is both the card that the user works on and the target
 * of the reference edges.
 */
const cardCount = 2_000;
const referenceCount = 5;
const runsInARow = 20;

let folder: string;
let database: SQLiteConnection;
let services: StoreServices;
let emptySessionId: string;
let fullSessionId: string;

/** What a prompt for the model costs, in time and in length: the model is paid for what it reads. */
export default {
  name: 'what an agent reads first, with 2,000 cards beside an empty canvas',
  target: 2,

  prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    database = openSQLiteConnection(join(folder, 'workspace.sqlite'));
    new WorkspaceMigrationService({ database }).migrate();
    ({ services } = startCanvasServices(database, folder));
    // Stands in for the service of this name and answers that no executions are pending.
    Object.assign(services, { piAmbrelExecutionObservations: { resolvePendingVevaviExecutions: () => [] } });
    emptySessionId = services.workspaceCreation.createManagedProject('Empty').sessionId;
    const full = services.workspaceCreation.createManagedProject('Full');
    fullSessionId = full.sessionId;
    services.unitOfWork.run(() => addCards(full.vevaviId));
    const [empty, crowded] = [promptOn(emptySessionId), promptOn(fullSessionId)];
    // Without this check a prompt that had lost its references would look fast and short, and the
    // benchmark would still hold.
    if (!crowded.includes('"role":"direct_reference"')) throw new Error('The prompt does not name the references');
    // Length is held to the same factor as time: if the empty canvas gives 10,000 characters, the
    // full one may give 20,000.
    if (crowded.length > 2 * empty.length) throw new Error('The prompt grows with the canvas');
  },

  subject: () => promptAgain(fullSessionId),
  baseline: () => promptAgain(emptySessionId),

  dispose() {
    database.close();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

function promptAgain(sessionId: string): void {
  for (let run = 0; run < runsInARow; run += 1) promptOn(sessionId);
}

/** A prompt on the full canvas, where the user works on a card with references. */
function promptOn(sessionId: string): string {
  const sandbox = { platform: 'linux', sandboxBackend: 'bubblewrap', available: true } as const;
  const system = buildAmbrelSystemPrompt({
    cwd: folder,
    definition: vevaviAgentDefinition,
    context: {
      repoRoot: folder,
      artifactRoot: folder,
      hostRuntimes: {
        platform: 'linux',
        sandbox: () => sandbox,
        shell: () => ({ ...sandbox, commandLanguage: 'posix-shell', shell: 'bash' }),
      },
    },
  });
  const context: RunPromptContext = { agentDefinition: vevaviAgentDefinition };
  // Only the full canvas adds work on a card, so the measured ratio includes finding that card and
  // its five references among the others.
  if (sessionId === fullSessionId) {
    context.nodeWork = services.vevaviAgentContext.prepareNodeWork({
      sessionId,
      prompt: 'Draw it',
      request: {
        targetNodeId: 'card-1000',
        action: 'revise',
        references: Array.from({ length: referenceCount }, (_, index) => ({
          token: `[^${index + 1}]`,
          nodeId: `card-${index}`,
        })),
      },
    });
  }
  return `${system}\n\n${composePromptForRun(context, 'Draw it')}`;
}

function addCards(vevaviId: string): void {
  const { vevaviDocuments } = services;
  for (let card = 0; card < cardCount; card += 1) {
    const data = {
      title: `Card ${card}`,
      description: 'A text of some length. '.repeat(10),
      contentKind: 'text' as const,
    };
    // Rows of 50 cards: card 123 stands in column 23 of row 2, at x 6,900 and y 400.
    const place = { x: (card % 50) * 300, y: Math.floor(card / 50) * 200 };
    vevaviDocuments.insertNode({ id: `card-${card}`, vevaviId, kind: 'instruction', ...place, data });
  }
  // Edges wait for a second loop because they point ahead: edge-5 leads to card-6, which would not
  // exist yet in the first one.
  for (let card = 0; card < cardCount; card += 1) {
    // Cards 0 to 4 lead to card-1000 and become its references; the others form a chain. Card
    // 1,999 would lead to card-2000, which does not exist, so it gets no edge.
    const target = card < referenceCount ? 1_000 : card + 1;
    const edge = { id: `edge-${card}`, vevaviId, source: `card-${card}`, target: `card-${target}` };
    if (target < cardCount) vevaviDocuments.insertEdgeIfMissing(edge);
  }
}
