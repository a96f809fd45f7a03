/*
 * Gives tests a person with an installation of their own, who can make things in projects and
 * later tell what is there. Methods such as paint, beginWork, ask and answer drive the real
 * services, while look reads a project back into a flat map of titles and contents. The maps and
 * sets on the object hold what a test expects, and the test has to keep them up to date itself,
 * apart from create and open, which enter the project in work. Restarting replaces the
 * installation but leaves these records alone.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { sha256Hex } from '../../platform/sha256-hex.js';
import type { VevaviNode } from '../../shared/contracts/vevavi.js';
import { TaskScope } from '../kernel/task-scope.js';
import type { ApprovalDecisionInput } from '../modules/agent-execution/application/agent-approval-service.js';
import type { DurableAgentContext } from '../modules/agent-execution/domain/durable-agent-context.js';
import { composeProjectShell } from '../start-up/compose-project-shell.js';
import { type Installation, openInstallation } from '../testing/portable-project-fixture.js';
import { createRuntimeToolComposition } from '../tool-tasks/runtime-tool-composition.js';

/** What somebody has made in a project: titles of cards and collections with what they show, and what was said. */
export type Work = Map<string, string>;

export interface ListedProject {
  id: string;
  root: string;
}

/** For tests: somebody who works with an application of their own, and knows what they have made. */
export class Person {
  /**
   * Not readonly, because restart puts a new installation here. Services taken from the old one
   * must not be kept across a restart.
   */
  app = openInstallation();
  /** What is in each project. */
  readonly work = new Map<string, Work>();
  /** Folders of projects that were removed from the application, with what is in them. */
  readonly shelf = new Map<string, Work>();
  /** Projects that have changed here since the other person got or gave their folder. */
  readonly changed = new Set<string>();

  /** Runs that have not ended, with what ends each. */
  readonly underWay = new Map<string, { vevaviId: string; finish: () => Promise<void> }>();

  /**
   * Read from the catalog at each access, so an array taken earlier does not show projects created
   * or deleted since.
   */
  get projects(): ListedProject[] {
    return this.app.services.workspaceCatalog
      .listProjectFolders()
      .map(({ projectId, path }) => ({ id: projectId, root: path }));
  }

  create(name: string): void {
    const { projectId } = this.app.services.workspaceCreation.createManagedProject(name);
    this.work.set(projectId, new Map());
  }

  /** Opens a folder that holds this work. Soon the folder says who has opened it. */
  open(root: string, work: Work): string {
    const { projectId } = this.app.open(root);
    this.app.services.projectPackageSchedule.tryToPersist(projectId);
    // A copy, so that changes to this person's record do not reach the map that was passed in,
    // which may be another person's.
    this.work.set(projectId, new Map(work));
    return projectId;
  }

  canvasesOf(projectId: string): string[] {
    const { canvases } = this.app.services.workspaceCatalogQueries.snapshot();
    return canvases.filter((vevavi) => vevavi.projectId === projectId).map(({ id }) => id);
  }

  /**
   * The catalog lists archived canvases apart from the others, so canvasesOf does not include
   * them.
   */
  archivedIn(projectId: string): string[] {
    const { archivedVevavies } = this.app.services.workspaceCatalogQueries.snapshot();
    return archivedVevavies.filter((vevavi) => vevavi.projectId === projectId).map(({ id }) => id);
  }

  /**
   * The session must exist: the result is asserted and not checked, so a canvas without one gives
   * undefined under the type string.
   */
  sessionOf(vevaviId: string): string {
    return this.app.services.sessions.findLatestVevaviSessionId(vevaviId)!;
  }

  cardsOf(vevaviId: string): VevaviNode[] {
    return this.app.services.vevaviStateReads.getVevavi(vevaviId).nodes.filter(({ kind }) => kind !== 'group');
  }

  /** The pictures in the library of a project, with the collections that hold them. */
  picturesOf(projectId: string): { assetId: string; content: string; collection: string | null }[] {
    // The left joins keep pictures that are in no collection, with null as its name. A picture in
    // two collections comes as two rows, one for each. The scope is found by its name, 'Project '
    // followed by the project id.
    const stored = this.app.database
      .prepare<[string], { assetId: string; versionId: string; digest: string; collection: string | null }>(
        `SELECT entry.asset_id AS assetId, entry.pinned_version_id AS versionId, content_digest AS digest,
                folder.name AS collection
         FROM asset_fabric_catalog_entries AS entry JOIN asset_fabric_scopes AS scope ON scope.id = entry.scope_id
         JOIN asset_fabric_versions AS version ON version.id = entry.pinned_version_id
         LEFT JOIN asset_fabric_folder_members AS member ON member.asset_id = entry.asset_id
         LEFT JOIN asset_fabric_folders AS folder ON folder.id = member.folder_id AND folder.scope_id = entry.scope_id
         WHERE scope.name = 'Project ' || ? AND media_kind = 'image' AND removed_at IS NULL`,
      )
      .all(projectId);
    const files = this.app.rows('asset_fabric_replicas');
    return stored.map(({ versionId, digest, ...picture }) => {
      const paths = files
        .filter(({ version_id }) => version_id === versionId)
        .map((file) => String(file.runtime_locator));
      // A version can have several replicas, and some of their files may be gone. Missing paths
      // are skipped, and a file counts only if its bytes still have the recorded digest. If none
      // does, the content is reported as 'away' and nothing is thrown.
      const contents = paths.filter((path) => existsSync(path)).map((path) => readFileSync(path));
      const content = contents.find((bytes) => sha256Hex(bytes) === digest);
      return { ...picture, content: content?.toString('utf8') ?? 'away' };
    });
  }

  /** A picture that can be worked on. Gives its card and version. */
  async paint(vevaviId: string, title: string): Promise<{ nodeId: string; versionId: string }> {
    const localPath = join(this.app.folder, `${title}.png`);
    // The colour comes from the hash of the title, so the same title gives the same colour each
    // time, while different titles will nearly always give different pictures.
    const background = `#${sha256Hex(title).slice(0, 6)}`;
    await sharp({ create: { width: 4, height: 2, channels: 3, background } }).toFile(localPath);
    // Read back after writing, because size and hash have to describe the encoded PNG and not the
    // raw pixels.
    const content = readFileSync(localPath);
    const item = {
      id: crypto.randomUUID(),
      name: `${title}.png`,
      kind: 'image',
      localPath,
      width: 4,
      height: 2,
    } as const;
    const { nodeId, items } = await this.app.services.piArtifactCollectionDelivery.deliver(this.sessionOf(vevaviId), {
      title,
      description: '',
      provider: 'test',
      items: [{ ...item, size: content.length, contentHash: sha256Hex(content) }],
    });
    return { nodeId, versionId: items[0]!.assetRef!.versionId };
  }

  /** Begins a work at a card, as the tools for pictures do. */
  beginWork(
    vevaviId: string,
    sourceNodeId: string,
  ): { runId: string; transform: (...inputs: Record<string, unknown>[]) => Promise<void> } {
    const { app } = this;
    const { services, database, folder } = app;
    const sessionId = this.sessionOf(vevaviId);
    const { agentRunCreation, agentRunUpdates, unitOfWork, vevaviOperationProjections } = services;
    // The run needs the id of its card, so the card comes first. Both are made in one unit of
    // work, so that neither is left without the other.
    const runId = unitOfWork.run(() => {
      const vevaviNodeId = vevaviOperationProjections.addRunCard(sessionId, {
        title: 'Crop',
        sourceNodeIds: [sourceNodeId],
      });
      return agentRunCreation.create({ sessionId, title: 'Crop', kernel: 'pi', vevaviNodeId });
    });
    agentRunUpdates.update(runId, { status: 'running' });
    // Works with the installation that was current when beginWork was called, even if restart has
    // replaced it since. It also ends the run, so several edits of one run belong in a single
    // call: transform(a, b) sends two tool calls together, each with an id of its own.
    const transform = async (...inputs: Record<string, unknown>[]) => {
      const scope = new TaskScope({ owner: 'test' });
      const artifactRoot = join(folder, 'artifacts');
      const shell = composeProjectShell({ repoRoot: folder, scratchRoot: folder, artifactRoot }, services);
      const tools = createRuntimeToolComposition({ database, services, scope, artifactRoot, ...shell });
      const call = { agentRunId: runId, sessionId, modelToolName: 'image_transform' };
      await tools.durableTaskCoordinator.executeModelTools(
        inputs.map((input) => ({ ...call, toolCallId: crypto.randomUUID(), input })),
      );
      // Reached only when the tools have returned without throwing; until then the run stays as it
      // was.
      agentRunUpdates.update(runId, { status: 'completed', progress: 100 });
      tools.close();
    };
    return { runId, transform };
  }

  /** An agent asks the user, and waits. Gives its run. */
  ask(sessionId: string): string {
    const { agentRunCreation, agentApprovalService } = this.app.services;
    const runId = agentRunCreation.create({ sessionId, title: 'Look', kernel: 'pi' });
    // The same call id goes into the approval, the paused call and the assistant message, which
    // ties the question to the call that it holds up. The run id inside it keeps the ids of
    // different runs apart.
    const call = { toolCallId: `read ${runId}`, input: { path: '/art' }, executionOwner: 'tool_loop' } as const;
    const capability = 'system.file.read.external';
    const approval = {
      ...call,
      id: `question ${runId}`,
      runId,
      toolName: 'read',
      capability,
      riskClass: 'R5',
    } as const;
    const { toolCallId, input } = call;
    const content = [{ type: 'tool-call', toolCallId, toolName: 'read', input }] as const;
    // Stores the question together with the messages so far, so that answer can pick up the
    // conversation from the row of the run.
    agentApprovalService.pauseAgentRunForApproval(
      runId,
      { ...call, toolName: capability, kind: 'read' },
      {
        approval: { ...approval, title: 'Read', summary: 'Read a file?', allowedDecisions: ['deny', 'allow_once'] },
        context: { messages: [{ role: 'assistant', content: [...content] }] },
        progress: 24,
        detail: 'Waiting',
        message: 'Read a file?',
      },
    );
    return runId;
  }

  /** The user says no, and the agent ends. */
  answer(runId: string): void {
    const { agentApprovalService, agentRunUpdates } = this.app.services;
    // Has to be built exactly as ask builds it, since ask hands back only the run id.
    const approvalId = `question ${runId}`;
    // The messages come from the database and not from this object, so answer needs nothing
    // remembered from ask. A run that does not exist fails here.
    const { context_json } = this.app.rows('agent_runs').find(({ id }) => id === runId)!;
    const context = JSON.parse(String(context_json)) as DurableAgentContext;
    const response = { type: 'tool-approval-response', approvalId, approved: false } as const;
    // The refusal is added after the stored messages, so the question of the assistant stays in
    // front of its answer.
    const messages = [...context.messages, { role: 'tool', content: [response] } as const];
    const checkpoint = {
      context: { messages },
      progress: 28,
      detail: 'Decided',
    } as ApprovalDecisionInput['checkpoint'];
    // The decision has to come before the run is completed, because it is made on a run that is
    // still waiting.
    agentApprovalService.decideAgentRunApproval({ runId, approvalId, decision: 'deny', checkpoint });
    agentRunUpdates.update(runId, { status: 'completed', progress: 100 });
  }

  /** Where the file of the card lies. */
  fileOf(vevaviId: string, nodeId: string): string {
    const { vevaviDocuments, vevaviWorkspacePersistence } = this.app.services;
    // Both the card and its filePath must be there; a card without a file makes join throw.
    const { filePath } = vevaviDocuments.findDocumentNode(vevaviId, nodeId)!;
    return join(vevaviWorkspacePersistence.get(vevaviId)!.vevaviRoot, filePath!);
  }

  look(projectId: string): Work {
    const remembered = this.app
      .rows('memories')
      .filter(({ project }) => project === projectId)
      .map(({ content }) => [String(content), 'remembered'] as const);
    // Pictures outside a collection add nothing here. A collection with several pictures has one
    // entry, which holds the content of the last.
    const collected = this.picturesOf(projectId).flatMap(({ collection, content }) =>
      collection === null ? [] : [[collection, content] as const],
    );
    const archived = this.archivedIn(projectId);
    const shown = [...this.canvasesOf(projectId), ...archived].flatMap((vevaviId) => [...this.lookAt(vevaviId)]);
    // A later entry replaces an earlier one with the same key, so a card called like a collection
    // hides it. Tests need distinct titles and texts across the whole project for everything to be
    // seen.
    return new Map([...remembered, ...collected, ...shown]);
  }

  lookAt(vevaviId: string): Work {
    const { vevaviStateReads } = this.app.services;
    const sessions = this.app.rows('sessions').filter(({ vevavi_id }) => vevavi_id === vevaviId);
    const conversations = sessions.map(({ id }) => String(id));
    // Structure nodes are asked for because groups are needed below; the operation cards that come
    // with them are dropped in the next step.
    const { nodes: all, trash, edges } = vevaviStateReads.getVevavi(vevaviId, { includeStructureNodes: true });
    const nodes = all.filter(({ kind }) => kind !== 'operation');
    // Holds neither operation cards nor what is in the trash, so an edge with such an end is left
    // out of the result.
    const titles = new Map(nodes.map(({ id, data }) => [id, data.title]));
    // Everything becomes a pair of texts without ids, so that the work of two installations can be
    // compared. A card 'Sea' gives its content; in the trash its key is 'Sea, thrown away'; an
    // edge to 'Sky' gives 'Sea → Sky' with 'related', and a group 'Coast' around it gives 'Sea →
    // Coast' with 'grouped'. Files are looked up through the first session of the canvas.
    return new Map([
      ...conversations.flatMap((sessionId) => this.#conversation(sessionId)),
      ...nodes.map(({ data }) => [data.title, this.#contentOf(data, conversations[0]!)] as const),
      ...trash.map(({ data }) => [`${data.title}, thrown away`, this.#contentOf(data, conversations[0]!)] as const),
      ...edges.flatMap(({ source, target }) =>
        titles.has(source) && titles.has(target)
          ? [[`${titles.get(source)} → ${titles.get(target)}`, 'related'] as const]
          : [],
      ),
      ...nodes.flatMap(({ data, groupId }) =>
        groupId ? [[`${data.title} → ${titles.get(groupId)}`, 'grouped'] as const] : [],
      ),
    ]);
  }

  #conversation(sessionId: string): [string, string][] {
    const said = this.app.services.conversationTimeline.listText(sessionId).map(({ content }) => content);
    const transcript = this.app.readTranscript(sessionId);
    // Each line of the transcript is one thought. Without trim, the line break at the end would
    // add an empty one.
    const thoughts = existsSync(transcript) ? readFileSync(transcript, 'utf8').trim().split('\n') : [];
    // A text that is both said and a line of the transcript ends up as 'thought', because that
    // pair comes later.
    return [
      ...said.map((text): [string, string] => [text, 'said']),
      ...thoughts.map((text): [string, string] => [text, 'thought']),
    ];
  }

  /** Fails when a picture is missing. */
  #contentOf({ description, items = [] }: VevaviNode['data'], sessionId: string): string {
    // The first picture with an asset reference stands for the whole card; further items are not
    // compared.
    const picture = items.find(({ assetRef, kind }) => assetRef && kind === 'image');
    // The file of a text ends with a line break of its own, which a card shows nobody.
    if (!picture) return (description ?? '').trimEnd();
    const { runtimeAssetAccess } = this.app.services;
    // Decoding a PNG as UTF-8 loses bytes, but equal files still give equal strings, and
    // picturesOf decodes in the same way.
    return readFileSync(
      runtimeAssetAccess.resolveArtifactAccess(sessionId, picture.id, picture.assetRef!).runtimeLocator,
      'utf8',
    );
  }

  /** Closes the application, or ends it in the middle, and starts it again. */
  restart(how: Parameters<Installation['startAgain']>[0] = {}): void {
    // The new installation is opened from what startAgain returns. Entries in work, shelf, changed
    // and underWay stay, so a test can compare them with what the restarted application shows.
    this.app = openInstallation(this.app.startAgain(how));
  }
}
