import type { AssistantMessageStream } from '../assistant-message-stream.js';
import type { Model, StreamOptions } from '../model.js';
import { AnswerWriter } from './answer-writer.js';
import { requestModelEvents } from './model-request.js';

/** An answer that is whole may still be followed by accounting data, but nobody waits long for it. */
const silenceAfterAnswerMs = 5_000;

/** Sends the request and lets `read` turn each event of the answer into pieces of the message. */
export function streamAnswer(
  model: Model,
  request: { url: string; headers: Record<string, string>; body: unknown },
  options: StreamOptions,
  read: (event: unknown, answer: AnswerWriter) => void,
): AssistantMessageStream {
  const answer = new AnswerWriter(model);
  const receive = async () => {
    const silenceLimitMs = () => (answer.whole ? silenceAfterAnswerMs : options.timeoutMs);
    try {
      for await (const event of requestModelEvents({ ...request, options, silenceLimitMs })) read(event, answer);
    } catch (error) {
      // After a whole answer only accounting data can be missing.
      if (!answer.whole || options.signal?.aborted) throw error;
    }
    if (!answer.whole) throw new Error('Connection failure: the model stream ended before the answer was complete');
    answer.finish();
  };
  receive().catch((error: unknown) => answer.fail(error, options.signal));
  return answer.stream;
}
