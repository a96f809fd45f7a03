/*
 * Runs model calls against the gateway and hands each caller its stream at once, while the
 * attempts go on behind it. An attempt forwards its events but holds back the closing done or
 * error. Settling that event either ends the output or yields an obstacle, which is overcome by a
 * new credential or by a wait before the next attempt. The token, the refresh flag and the retry
 * count belong to the call and carry over from one attempt to the next.
 */
import {
  type AssistantMessage,
  AssistantMessageStream,
  type AssistantStreamEvent,
  type Model,
  type ModelContext,
  type StreamFunction,
  type StreamOptions,
} from '../../packages/agent-loop/index.js';
import type { RuntimeAuthTokenClient } from '../host-link/runtime-auth-token-client.js';
import type { AmbrelLLMBilling } from './ambrel-llm-billing.js';
import { failedAssistantMessage } from './failed-assistant-message.js';
import {
  type GatewayCallDecision,
  GatewayCallPolicy,
  type GatewayFailure,
  type GatewayFailureCategory,
} from './gateway-call-policy.js';
import { gatewayCallOptions, streamGatewayProtocol } from './stream-gateway-protocol.js';

export { streamGatewayProtocol };

export type GatewayStreamTransition =
  | { kind: 'retry'; failure: GatewayFailure; attempt: number; delayMs: number }
  | { kind: 'credential_refresh'; failure: GatewayFailure }
  | { kind: 'recovered' }
  | { kind: 'stopped'; failure: GatewayFailure; streamEventExposed: boolean };

/** Transcripts keep these members. */
export interface GatewayAssistantMessage extends AssistantMessage {
  ambrelFailure?: { category: GatewayFailureCategory };
  ambrelBilling?: AmbrelLLMBilling;
}

export interface GatewayStreamOptions {
  authTokenClient: Pick<RuntimeAuthTokenClient, 'getLLMGatewayCredential' | 'getCredentialAfterRejection'>;
  delegate?: StreamFunction;
  policy?: GatewayCallPolicy;
  onTransition?: (transition: GatewayStreamTransition) => void;
  /** Called the moment the data arrive, also in an attempt that fails later. */
  onBilling?: (billing: AmbrelLLMBilling) => void;
}

const endedWithoutEvent = 'Upstream LLM Gateway Stream ended without a terminal done/error event';

/**
 * Streams answers of the model gateway as the signed-in user. A failed call is made again only while nobody has seen
 * anything of its answer, so that no text is shown and no tool is run twice.
 */
export function createPiGatewayStreamSimple(options: GatewayStreamOptions): StreamFunction {
  // All calls made through the returned function share this one policy object.
  const gateway = { ...options, policy: options.policy ?? new GatewayCallPolicy() };
  return (model, context, callOptions = {}) => {
    const call = new GatewayCall({ gateway, model, context, options: callOptions });
    // Not awaited: the caller holds the stream even while the credential is still being fetched.
    call.run();
    return call.output;
  };
}

interface CallInput {
  gateway: GatewayStreamOptions & { policy: GatewayCallPolicy };
  model: Model;
  context: ModelContext;
  options: StreamOptions;
}

interface Attempt {
  streamEventExposed: boolean;
  billing?: AmbrelLLMBilling;
  /** An event that is not passed on yet: it may give way to another attempt. */
  lastEvent?: Extract<AssistantStreamEvent, { type: 'done' | 'error' }>;
}

/**
 * Left by an attempt that may be repeated. The type rules out stopping, so once a refresh is ruled
 * out too, `attempt` and `delayMs` can be read from the decision.
 */
interface Obstacle {
  failure: GatewayFailure;
  decision: Exclude<GatewayCallDecision, { action: 'stop' }>;
}

class GatewayCall {
  readonly output = new AssistantMessageStream();
  readonly #gateway: CallInput['gateway'];
  readonly #model: Model;
  readonly #context: ModelContext;
  readonly #options: StreamOptions;
  /**
   * The token of the current attempt; a refresh also hands it over as the one that was refused.
   */
  #accessToken = '';
  /**
   * Set after a refresh and not cleared again during the call, so the policy can tell a second
   * rejection from the first.
   */
  #credentialAlreadyRefreshed = false;
  /**
   * Takes over the attempt number from the policy's decision and is not counted up here.
   */
  #transientRetries = 0;

  constructor({ gateway, model, context, options }: CallInput) {
    this.#gateway = gateway;
    this.#model = model;
    this.#context = context;
    this.#options = options;
  }

  /** Never rejects: the last event of `output` tells how the call ended. */
  async run(): Promise<void> {
    const { apiKey, signal } = this.#options;
    const { authTokenClient, policy } = this.#gateway;
    try {
      // A key from the caller wins and the host is not asked; an empty one counts as none.
      this.#accessToken = apiKey || (await authTokenClient.getLLMGatewayCredential({ signal })).accessToken;
      for (;;) {
        // No obstacle means that the output already has its last event, so nothing may be pushed
        // after this return.
        const obstacle = this.#settle(await this.#attempt());
        if (!obstacle) return;
        // An abort that came during the attempt jumps to the catch below, before a credential is
        // renewed or a wait begins.
        signal?.throwIfAborted();
        await this.#overcome(obstacle);
      }
    } catch (error) {
      // The signal decides, not the error: whatever was thrown after an abort ends the call as
      // aborted, with no `stopped` transition.
      if (signal?.aborted) {
        const message = failedAssistantMessage(this.#model, 'Request aborted', 'aborted');
        this.output.push({ type: 'error', reason: 'aborted', message });
      } else {
        // An exception ends the call without another attempt, whereas an error event is first put
        // to the policy's decision.
        this.#stop(policy.classify(error), 'Gateway exception transition');
      }
    }
  }

  /** Passes the answer on as it comes. */
  async #attempt(): Promise<Attempt> {
    const { delegate = streamGatewayProtocol, onBilling } = this.#gateway;
    const attempt: Attempt = { streamEventExposed: false };
    const options = gatewayCallOptions(this.#model, this.#options, this.#accessToken, (billing) => {
      attempt.billing = billing;
      withoutHarm(() => onBilling?.(billing), 'publish LLM billing balance');
    });
    for await (const event of delegate(this.#model, this.#context, options)) {
      // The closing event goes back to `#settle` unpushed, because a pushed error would end the
      // output and leave no room for a retry.
      if (event.type === 'done' || event.type === 'error') return { ...attempt, lastEvent: event };
      this.output.push(event);
      // Any event passed on counts, even one that carries no text yet.
      attempt.streamEventExposed = true;
    }
    // Reached when the stream ends without done or error; `lastEvent` stays unset and `#settle`
    // treats that as a failure of its own.
    return attempt;
  }

  /** Ends the call, or gives what stands in the way of another attempt. */
  #settle({ lastEvent, billing, streamEventExposed }: Attempt): Obstacle | undefined {
    if (lastEvent?.type === 'done') {
      // Attached before the push, so that whoever receives the done event finds the billing on its
      // message.
      if (billing) Object.assign(lastEvent.message, { ambrelBilling: billing });
      this.output.push(lastEvent);
      const repeated = this.#credentialAlreadyRefreshed || this.#transientRetries > 0;
      if (repeated) this.#report({ kind: 'recovered' }, 'Gateway recovery transition');
      return undefined;
    }
    // An abort is no failure of the gateway: it is passed on as it is, neither classified nor
    // retried.
    if (lastEvent?.reason === 'aborted') {
      this.output.push(lastEvent);
      return undefined;
    }
    const { policy } = this.#gateway;
    // An error event without a text is classified as an empty text; only a missing event gets the
    // sentence about the early end.
    const failure = policy.classify(lastEvent ? (lastEvent.message.errorMessage ?? '') : endedWithoutEvent);
    const decision = policy.decide({
      failure,
      streamEventExposed,
      credentialAlreadyRefreshed: this.#credentialAlreadyRefreshed,
      transientRetries: this.#transientRetries,
    });
    if (decision.action !== 'stop') return { failure, decision };
    const label = lastEvent ? 'Gateway stop transition' : 'unexpected Gateway EOF';
    this.#stop(failure, label, { streamEventExposed, message: lastEvent?.message });
    return undefined;
  }

  async #overcome({ failure, decision }: Obstacle): Promise<void> {
    const { policy, authTokenClient } = this.#gateway;
    const { signal } = this.#options;
    if (decision.action === 'refresh_credential') {
      this.#report({ kind: 'credential_refresh', failure }, 'Gateway credential transition');
      this.#warn('LLM Gateway credential rejected before streaming; refreshing once');
      const renewed = await authTokenClient.getCredentialAfterRejection('llm-gateway', this.#accessToken, { signal });
      this.#accessToken = renewed.accessToken;
      // Reached only when the host delivered a token; if that request throws, the call ends in
      // `run`.
      this.#credentialAlreadyRefreshed = true;
      return;
    }
    const { attempt, delayMs } = decision;
    // With `attempt` 1 stored here, the next `decide` is told of one transient retry. Without it
    // every failure would look like the first.
    this.#transientRetries = attempt;
    // Reported before the wait, so observers know of the delay while it is still running.
    this.#report({ kind: 'retry', failure, attempt, delayMs }, 'Gateway retry transition');
    const details = { attempt, maxAttempts: policy.maxTransientRetries, delayMs };
    this.#warn('LLM Gateway transient failure before streaming; retrying within Host budget', details);
    await policy.wait(delayMs, signal);
  }

  /** The message is the one that listeners have seen growing, if there is one. */
  #stop(
    failure: GatewayFailure,
    label: string,
    { streamEventExposed = false, message }: { streamEventExposed?: boolean; message?: AssistantMessage } = {},
  ): void {
    this.#report({ kind: 'stopped', failure, streamEventExposed }, label);
    const errorMessage = this.#gateway.policy.format(failure);
    const failed: GatewayAssistantMessage = message ?? failedAssistantMessage(this.#model, errorMessage);
    // Changes the event's own message: content already streamed stays, while the upstream text
    // gives way to the policy's wording.
    Object.assign(failed, { errorMessage, ambrelFailure: { category: failure.category } });
    this.output.push({ type: 'error', reason: 'error', message: failed });
  }

  #warn(text: string, details: object = {}): void {
    const { provider, id: model, api: protocol } = this.#model;
    console.warn(`[Agent Runtime] ${text}`, JSON.stringify({ provider, model, protocol, ...details }));
  }

  #report(transition: GatewayStreamTransition, label: string): void {
    withoutHarm(() => this.#gateway.onTransition?.(transition), `record ${label}`);
  }
}

/** Observers only look on: the call goes its way whatever they do. */
function withoutHarm(observe: () => void, purpose: string): void {
  // A throw let through here would land in the catch of `run`. After a done event was pushed, that
  // would add an error event to a finished answer.
  try {
    observe();
  } catch (error) {
    console.warn(`[Agent Runtime] Failed to ${purpose}`, error);
  }
}
