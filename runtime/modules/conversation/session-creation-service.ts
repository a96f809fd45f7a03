/*
 * Creates a conversation in one go: it settles the project, checks the sources, makes a canvas if
 * none is given, inserts the session and then adds what hangs on it. The public create wraps this
 * in a transaction, while createRecords leaves that to its caller. Some checks can run only after
 * a canvas has been inserted, so a failure relies on the rollback to remove what was already
 * written. Activation comes last, when everything it points to exists.
 */
import { randomUUID } from 'node:crypto';
import { cutText, foldWhiteSpace } from '../../../platform/file-names.js';
import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { agentDefinitionRegistry, defaultAgentDefinitionForSession } from '../../../shared/agents/agent-definitions.js';
import type { SessionScope } from '../../../shared/contracts/workspace.js';
import type { WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type { ConversationTimelineService } from './conversation-timeline-service.js';
import type { SessionActivationService } from './session-activation-service.js';
import type { SessionCreationInput, SessionCreationOptions } from './session-records.js';
import type { SessionRepository } from './session-repository.js';
import { activeProjectKey, type SessionSelection } from './session-selection.js';
import type { SessionTranscripts } from './session-transcripts.js';

export interface SessionCreationDependencies {
  repository: SessionRepository;
  unitOfWork: UnitOfWork;
  assetFabric: Pick<AssetFabricGateway, 'ensureSessionProject' | 'ensurePersonalCatalog'>;
  selection: Pick<SessionSelection, 'getMetadata'>;
  activation: SessionActivationService;
  transcripts: Pick<SessionTranscripts, 'ensure'>;
  timeline: ConversationTimelineService;
  copy: WorkspaceCopy;
  now: () => string;
}

/** The goal of a conversation that nobody has given one. */
export const initialGoal = 'Import assets into the Vevavi, or tell the Agent what you want to accomplish';

/** Makes a conversation with all that belongs to it: transcript record, libraries, copied messages, its own canvas. */
export class SessionCreationService {
  readonly #dependencies: SessionCreationDependencies;

  constructor(dependencies: SessionCreationDependencies) {
    this.#dependencies = dependencies;
  }

  /** Gives the id of the new session. */
  create(input: SessionCreationInput): string {
    // The new selection is written in the same transaction, so a failure also leaves the
    // previously active conversation in place.
    return this.#dependencies.unitOfWork.run(() => this.createRecords(input));
  }

  /** Creates a conversation in the transaction of the caller, who must roll it back when this fails. */
  createRecords(input: SessionCreationInput): string {
    const { repository, assetFabric, activation, transcripts, now } = this.#dependencies;
    const { options = {} } = input;
    // Both checks read without writing, and they come before the first insert.
    const projectId = this.#projectOf(input);
    this.#checkSources(options, input.vevaviId);

    // An empty preferredId counts as none and gives a random id.
    const sessionId = input.preferredId || randomUUID();
    const title = (input.title ?? '').trim();
    const timestamp = now();
    // From here on there may be a new canvas in the database, so each later throw needs the
    // rollback.
    const vevaviId = input.vevaviId ?? this.#createVevavi(projectId, title, timestamp);
    // The node must be active on this very canvas. One that lies on another canvas is refused like
    // one that does not exist.
    if (options.boundNodeId && !repository.activeNodeExists(vevaviId, options.boundNodeId)) {
      throw new Error('The Node to edit does not exist');
    }
    // The bound node alone decides the scope, and the scope in turn limits which agent definitions
    // are allowed.
    const scope = options.boundNodeId ? 'node' : 'vevavi';
    const agentDefinition = agentDefinitionFor(scope, options);
    // Optional values that are empty are left out of the record. The session goes in before the
    // transcript, the libraries and the messages, which all refer to it by id.
    repository.insert({
      id: sessionId,
      projectId,
      vevaviId,
      scope,
      ...(options.forkedFromSessionId && { forkedFromSessionId: options.forkedFromSessionId }),
      ...(options.openedFromSessionId && { openedFromSessionId: options.openedFromSessionId }),
      ...(options.boundNodeId && { boundNodeId: options.boundNodeId }),
      ...(options.modelId && { modelId: options.modelId }),
      ...(options.thinkingLevel && { thinkingLevel: options.thinkingLevel }),
      agentDefinitionId: agentDefinition.id,
      agentDefinitionVersion: agentDefinition.version,
      title,
      // Conversations about a node are shown under the name of the node.
      titleState: title || scope === 'node' ? 'settled' : 'pending',
      goal: initialGoal,
      timestamp,
    });
    transcripts.ensure(sessionId);
    repository.touchProjectAndVevavi(projectId, vevaviId, timestamp);
    assetFabric.ensureSessionProject(sessionId);
    assetFabric.ensurePersonalCatalog(sessionId);
    // Copied before activation, so the conversation already has its messages when it becomes the
    // active one.
    if (options.copyMessagesFrom) this.#copyMessages(options.copyMessagesFrom, vevaviId, sessionId);
    // Leaving the option out activates the conversation; it takes an explicit false to keep the
    // current selection.
    if (options.activate !== false) activation.activateSession(sessionId);
    return sessionId;
  }

  /**
   * The canvas decides the project, then the given projectId, then the active project. An empty
   * projectId does not fall through to the active one, because ?? passes over just null and
   * undefined; it ends in the error below.
   */
  #projectOf({ vevaviId, projectId }: SessionCreationInput): string {
    const { repository, selection } = this.#dependencies;
    const vevaviProjectId = vevaviId === undefined ? undefined : repository.vevaviProjectId(vevaviId);
    if (vevaviId !== undefined && vevaviProjectId === undefined) throw new Error('Vevavi does not exist');
    const owner = vevaviProjectId ?? projectId ?? selection.getMetadata(activeProjectKey);
    if (!owner || !repository.projectExists(owner)) throw new Error('Project does not exist');
    // Can fail only when a canvas was given too: a canvas of "project" with projectId "other"
    // gives the owner "project" and throws.
    if (projectId !== undefined && owner !== projectId) {
      throw new Error('Vevavi does not belong to the specified Project');
    }
    return owner;
  }

  /**
   * With a given canvas, each source must be on it. Without one, it is enough here that the source
   * exists. The source of copied messages is checked in #copyMessages.
   */
  #checkSources({ forkedFromSessionId, openedFromSessionId }: SessionCreationOptions, vevaviId?: string): void {
    const { repository } = this.#dependencies;
    for (const source of [forkedFromSessionId, openedFromSessionId]) {
      if (!source) continue;
      const isKnown =
        vevaviId === undefined ? repository.sourceExists(source) : repository.sourceBelongsToVevavi(source, vevaviId);
      if (!isKnown) throw new Error('Conversation source does not belong to the current Vevavi');
    }
  }

  #createVevavi(projectId: string, sessionTitle: string, timestamp: string): string {
    const { repository, copy } = this.#dependencies;
    const id = randomUUID();
    // White space is folded before the cut, so blanks do not use up the 80 characters. A title
    // that is blank gives the untitled name from the copy. The session keeps its own title uncut.
    const title = cutText(foldWhiteSpace(sessionTitle), 80) || copy('workspace.untitledVevavi');
    repository.insertVevavi({ id, projectId, title, timestamp });
    return id;
  }

  #copyMessages(sourceSessionId: string, vevaviId: string, sessionId: string): void {
    const { repository, timeline } = this.#dependencies;
    const messages = repository.copyableMessages(sourceSessionId, vevaviId);
    if (!messages) throw new Error('Only conversation content from the current Vevavi can be copied');
    // Each copy needs a new id, because the old one already belongs to the message in the source
    // conversation. The copies pass through the timeline one by one, so each takes a revision and
    // leaves an event in the new conversation, while its creation time stays that of the source.
    for (const message of messages) timeline.appendKnownMessage(sessionId, { ...message, id: randomUUID() });
  }
}

function agentDefinitionFor(
  scope: SessionScope,
  { agentDefinitionId, agentDefinitionVersion }: SessionCreationOptions,
): AgentDefinition {
  // A version without an id has no effect, since the default for the scope is taken.
  if (!agentDefinitionId) return defaultAgentDefinitionForSession(scope);
  const definition = agentDefinitionRegistry.get(agentDefinitionId, agentDefinitionVersion);
  // A definition is made for one scope: a node agent cannot lead a conversation about the whole
  // canvas, and the other way round.
  if (definition.sessionScope !== scope) {
    throw new Error(`Agent Definition ${definition.id} does not support ${scope} Sessions`);
  }
  return definition;
}
