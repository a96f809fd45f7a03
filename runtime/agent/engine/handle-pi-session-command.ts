/*
 * Turns a slash command typed into a conversation into its effect: an event message, another
 * model, a further conversation or a run. The handler parses the text, activates the sending
 * conversation, settles a fallback model choice and passes these to a `SlashCommands` object made
 * for that one command. `carryOut` then picks the branch. Commands that can carry a task end in
 * `#run`, which does nothing without a prompt, and the others end in `#answer`. Failures are
 * thrown to the caller and are not written into the conversation.
 */
import { materialLibraryAgentDefinition } from '../../../shared/agents/agent-definitions.js';
import {
  conversationCommandHelpMessage,
  conversationListMessage,
  type PiSessionSlashCommand,
  parsePiSessionSlashCommand,
} from '../../../shared/agents/session-slash-commands.js';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { ModelOption } from '../../../shared/contracts/application.js';
import type { RuntimeCommandOf } from '../../../shared/contracts/runtime-commands.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { DomainError } from '../../kernel/domain-error.js';
import type { SessionNavigationRecord } from '../../modules/conversation/session-repository.js';
import type { Services } from '../../store/store-services.js';
import { createForkedPiSession } from '../transcripts/fork-pi-session.js';
import type { PiTranscriptContext } from '../transcripts/open-pi-transcript.js';
import { chooseModel, type ModelChoice, type ModelOffer } from './choose-model.js';
import type { ExecutePiRun } from './execute-pi-run.js';

export type HandlePiSessionCommand = (command: RuntimeCommandOf<'agent.command'>) => Promise<void>;

export interface PiSessionCommandDependencies {
  services: PiTranscriptContext['services'] &
    Services<
      | 'sessions'
      | 'sessionActivation'
      | 'conversationTimeline'
      | 'activeSessionQueries'
      | 'getAppLocale'
      | 'workspaceCopy'
    >;
  /**
   * Held by reference and read at each command, so a change made inside this object counts from
   * the next command on.
   */
  offer: ModelOffer;
  transcripts: PiTranscriptContext;
  executePiRun: ExecutePiRun;
}

/** What a slash command works on. */
interface Sender {
  command: RuntimeCommandOf<'agent.command'>;
  session: SessionNavigationRecord;
  /** The choice for conversations that have none of their own. */
  choice: ModelChoice;
}

/** Carries out what begins with a slash in the composer. The answers go into the conversation. */
export function createHandlePiSessionCommand(dependencies: PiSessionCommandDependencies): HandlePiSessionCommand {
  const { services, offer } = dependencies;
  return async (command) => {
    // Parsing comes before anything is touched, so a text that is no known command leaves the
    // conversation as it was.
    const slashCommand = parsePiSessionSlashCommand(command.command);
    if (!slashCommand) {
      throw new Error('Unsupported conversation command. Enter /help to list available commands.');
    }
    const { sessionId, model, thinkingLevel } = command;
    services.sessionActivation.activateSession(sessionId);
    const session = services.sessions.findNavigationRecord(sessionId)!;
    // `||` lets a blank model fall through: "  " trims to an empty string, and the model of the
    // conversation is used instead. With `??` the empty string would be taken as the wish.
    const choice = chooseModel(offer, { modelId: model?.trim() || session.modelId, thinkingLevel }, session);
    await new SlashCommands(dependencies, { command, session, choice }).carryOut(slashCommand);
  };
}

/**
 * Serves a single command. The sender's record was read before the command is carried out, so it
 * does not show what the command itself stores.
 */
class SlashCommands {
  readonly #dependencies: PiSessionCommandDependencies;
  readonly #sender: Sender;

  constructor(dependencies: PiSessionCommandDependencies, sender: Sender) {
    this.#dependencies = dependencies;
    this.#sender = sender;
  }

  async carryOut(slashCommand: PiSessionSlashCommand): Promise<void> {
    const { sessionNavigation, getAppLocale } = this.#dependencies.services;
    const { session, choice } = this.#sender;
    switch (slashCommand.kind) {
      case 'help':
        return this.#answer(conversationCommandHelpMessage(getAppLocale()));
      case 'sessions':
        return this.#listConversations();
      case 'model':
        return slashCommand.modelId === undefined ? this.#listModels() : this.#switchModel(slashCommand.modelId);
      case 'new': {
        // The sibling gets the chosen model, so a model sent with the command goes before the one
        // stored in the sending conversation.
        const sessionId = sessionNavigation.createSiblingSession(session.id, choice.modelId);
        return this.#run(sessionId, slashCommand.prompt);
      }
      // Without a reference there is nothing to take up, so the user gets the list to pick from.
      case 'resume':
        return slashCommand.sessionRef === undefined
          ? this.#listConversations()
          : this.#resume(slashCommand.sessionRef, slashCommand.prompt);
      case 'fork':
        // The fork is made before `#run` is entered. If it is refused, the error leaves here and
        // no run starts.
        return this.#run(this.#fork(), slashCommand.prompt);
    }
  }

  #listConversations(): void {
    const { getAppLocale } = this.#dependencies.services;
    this.#answer(conversationListMessage(this.#conversations(), this.#sender.session.id, getAppLocale()));
  }

  /**
   * The conversations that the panel offers, too: the canvas and its material library each have an agent and
   * conversations.
   */
  #conversations(): SessionSummary[] {
    const { id: ownId, vevaviId, agentDefinitionId } = this.#sender.session;
    const isOfLibrary = (definitionId: string) => definitionId === materialLibraryAgentDefinition.id;
    // Comparing the two booleans pairs library with library and everything else with everything
    // else. Conversations bound to a node are left out. The sender's own one stays in any case, so
    // that the list can mark it as current.
    return this.#dependencies.services.sessionNavigation
      .listForVevavi(vevaviId)
      .filter(
        ({ id, boundNodeId, agentDefinition }) =>
          id === ownId || (!boundNodeId && isOfLibrary(agentDefinition.id) === isOfLibrary(agentDefinitionId)),
      );
  }

  #listModels(): void {
    const { services, offer } = this.#dependencies;
    const { conversationCopy: copy, getAppLocale } = services;
    const models = offer.providers.tovin.models;
    // A conversation without a model of its own is shown with the default of the gateway
    // credentials. If the offer does not contain that id, the bare id stands in for the label.
    const currentId = this.#sender.session.modelId ?? offer.credentials.tovinModel;
    const current = models.find(({ id }) => id === currentId);
    this.#answer(
      [
        copy('session.model.current', { model: current?.label ?? currentId }),
        copy('session.model.available'),
        ...models.map((model) => modelLine(model, getAppLocale())),
        // Otherwise what follows would read on in the last line of the list.
        '',
        copy('session.model.switchHint'),
      ].join('\n'),
    );
  }

  #switchModel(modelId: string): void {
    const { services, offer } = this.#dependencies;
    const { models } = offer.providers.tovin;
    const model = models.find(({ id }) => id === modelId);
    // The check comes before the store is written, so an unknown id leaves the setting unchanged.
    // An empty offer joins to an empty string, which `(none)` replaces in the details.
    if (!model) {
      throw new DomainError(
        'conversation_model_not_found',
        `Conversation command /model received an unknown model identifier: ${modelId}`,
        { models: models.map((known) => modelLine(known, 'en-US')).join('\n') || '(none)' },
      );
    }
    // The thinking level is worked out from the new model alone. The empty record keeps the level
    // stored for the old model out of the choice.
    const { thinkingLevel } = chooseModel(offer, { modelId }, {});
    services.sessionSettings.setModel(this.#sender.session.id, modelId, thinkingLevel);
    this.#answer(services.conversationCopy('session.model.switched', { model: model.label }));
  }

  #resume(sessionRef: string, prompt: string | undefined): Promise<void> {
    const { sessionNavigation, sessionActivation } = this.#dependencies.services;
    // Resolved against the same filtered list that `/sessions` prints, so a number means the line
    // the user saw. Against an unfiltered list, `/resume 2` could reach a conversation of the
    // other agent.
    const { id } = sessionNavigation.resolveForVevavi(this.#sender.session.vevaviId, sessionRef, this.#conversations());
    // Activation happens even without a prompt, so a plain `/resume 1` still switches the
    // conversation.
    sessionActivation.activateSession(id);
    return this.#run(id, prompt);
  }

  /** Gives the conversation that goes on from here. */
  #fork(): string {
    const { services, transcripts } = this.#dependencies;
    const { session, choice } = this.#sender;
    const { title, runs } = services.activeSessionQueries.read(session.id);
    // One unfinished run is enough to refuse, and the check comes before the fork is created, so a
    // refusal leaves no half-made conversation behind.
    if (runs.some(holdsTranscript)) {
      throw new DomainError('conversation_task_active', 'Wait for the current task to finish before creating a branch');
    }
    const fork = {
      sourceSessionId: session.id,
      title: services.workspaceCopy('session.branchTitle', { title }),
      modelId: session.modelId ?? choice.modelId,
    };
    const sessionId = createForkedPiSession(fork, transcripts);
    // The answer goes into the fork, with the title of its source, so the source gets no new
    // message.
    this.#answer(services.conversationCopy('session.forked', { title }), sessionId);
    return sessionId;
  }

  /** Runs a prompt with the model of the conversation itself, and how much that one thinks. */
  async #run(sessionId: string, prompt: string | undefined): Promise<void> {
    if (prompt === undefined) return;
    const { services, executePiRun } = this.#dependencies;
    const { command, choice } = this.#sender;
    // Looked up again, because the id may belong to a new, resumed or forked conversation and not
    // to the sender.
    const stored = services.sessions.findNavigationRecord(sessionId);
    const modelId = stored?.modelId ?? choice.modelId;
    // The level in `choice` was settled for the model in `choice`. If the sender chose `hy3` but
    // the resumed conversation is stored with `deepseek-v4-flash`, the ids differ and the level is
    // left out. It is left out as well when the conversation has a level of its own.
    const takesLevel = stored?.thinkingLevel === undefined && modelId === choice.modelId;
    const { selectedNodeIds, nodeWork, workspaceContext } = command;
    await executePiRun({
      sessionId,
      prompt,
      modelId,
      selectedNodeIds,
      nodeWork,
      workspaceContext,
      ...(takesLevel && { thinkingLevel: choice.thinkingLevel }),
    });
  }

  #answer(content: string, sessionId = this.#sender.session.id): void {
    const { conversationTimeline } = this.#dependencies.services;
    conversationTimeline.addMessage({ sessionId, role: 'assistant', kind: 'event', content });
  }
}

/** While an agent works or waits for an answer, its transcript ends in the middle of a call. */
function holdsTranscript({ kernel, status, approval }: AgentRun): boolean {
  // Runs of another kernel, and those whose approval carries this notice, do not block a fork,
  // even while they are queued or running.
  if (kernel !== 'pi' || approval?.notice?.kind === 'vevaviDirect.generate') return false;
  return status === 'queued' || status === 'running' || status === 'waiting_approval';
}

/**
 * For `hy3` this gives `- HY3 (hy3)` in `en-US` and `- HY3（hy3）` in any other locale, with
 * full-width brackets and no space.
 */
function modelLine({ id, label }: ModelOption, locale: AppLocale): string {
  return locale === 'en-US' ? `- ${label} (${id})` : `- ${label}（${id}）`;
}
