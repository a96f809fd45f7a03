import type { AssistantStreamEvent } from './assistant-message-stream.js';
import type { LoopSettings } from './loop-settings.js';
import type { AssistantMessage } from './messages.js';
import type { Model, ModelContext, StreamOptions } from './model.js';
import type { ModelRuntime } from './model-runtime.js';
import { failMessage, newAssistantMessage } from './protocols/assistant-message.js';
import { pause, settleWithin } from './settle-within.js';

export interface ModelCaller {
  models: ModelRuntime;
  model: Model;
  settings: LoopSettings;
  /** Asks the call to stop. */
  signal: AbortSignal;
  /** Fires when nobody waits for it any longer. */
  abandoned: AbortSignal;
}

export interface ModelCallObserver {
  onUpdate(update: AssistantStreamEvent): void;
  onRetryStart(retry: { attempt: number; maxAttempts: number; delayMs: number; errorMessage: string }): void;
  onRetryEnd(end: { success: boolean; attempt: number; finalError?: string }): void;
}

/** Faults of the way to the model or of its service, which may be gone at the next attempt. */
const passingFault =
  /\b(?:408|409|429|5\d\d)\b|timed? ?out|connection|network|fetch failed|overloaded|terminated|rate.?limit/i;

/** One answer of the model. Failures do not reject: the message's stop reason tells them. */
export async function callModel(
  caller: ModelCaller,
  context: ModelContext,
  options: StreamOptions,
  observer?: ModelCallObserver,
): Promise<AssistantMessage> {
  const { retry, provider } = caller.settings;
  const announced = retry.enabled ? retry.maxRetries : 0;
  for (let failures = 0; ; ) {
    const message = await callOnce(caller, context, options, observer);
    const failed = message.stopReason === 'error';
    // What was shown once must not be answered anew.
    const repeatable = failed && message.content.length === 0 && passingFault.test(message.errorMessage ?? '');
    if (!repeatable || failures >= provider.maxRetries + announced) {
      const attempt = failures - provider.maxRetries;
      const finalError = failed ? { finalError: message.errorMessage } : {};
      if (attempt > 0) observer?.onRetryEnd({ success: !failed, attempt, ...finalError });
      return message;
    }
    failures += 1;
    const delayMs = Math.min(retry.baseDelayMs * 2 ** (failures - 1), provider.maxRetryDelayMs);
    if (failures > provider.maxRetries) {
      const errorMessage = message.errorMessage ?? '';
      observer?.onRetryStart({
        attempt: failures - provider.maxRetries,
        maxAttempts: announced,
        delayMs,
        errorMessage,
      });
    }
    // An aborted wait ends in the next attempt, which reports the abort.
    await pause(delayMs, caller.signal).catch(() => {});
  }
}

async function callOnce(
  { models, model, settings, signal, abandoned }: ModelCaller,
  context: ModelContext,
  options: StreamOptions,
  observer?: ModelCallObserver,
): Promise<AssistantMessage> {
  let message = newAssistantMessage(model);
  try {
    signal.throwIfAborted();
    const request = { timeoutMs: settings.provider.timeoutMs, ...options, signal };
    const stream = await settleWithin(models.stream(model, context, request), { signal: abandoned });
    const events = stream[Symbol.asyncIterator]();
    for (;;) {
      const { done, value: event } = await settleWithin(events.next(), { signal: abandoned });
      if (done) throw new Error('The model stream ended without an answer');
      message = event.message;
      if (event.type === 'done' || event.type === 'error') return message;
      observer?.onUpdate(event);
    }
  } catch (error) {
    failMessage(message, error, signal);
    return message;
  }
}
