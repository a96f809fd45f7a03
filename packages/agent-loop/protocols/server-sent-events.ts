import { createParser } from 'eventsource-parser';

/** The data of each event of a model service's answer: a JSON value, or the text `[DONE]` that ends some streams. */
export async function* readServerSentEvents(body: AsyncIterable<Uint8Array>): AsyncGenerator<unknown, void> {
  let values: unknown[] = [];
  const parser = createParser({ onEvent: ({ data }) => values.push(...eventValue(data)) });
  const decoder = new TextDecoder();
  const take = () => {
    const taken = values;
    values = [];
    return taken;
  };
  for await (const chunk of body) {
    parser.feed(decoder.decode(chunk, { stream: true }));
    yield* take();
  }
  // The last event may lack the empty line that ends it.
  parser.feed('\n\n');
  yield* take();
}

/**
 * Other data is left out: services send it to keep a connection alive, and a line that was cut off shows in the answer's
 * missing end.
 */
function eventValue(data: string): unknown[] {
  if (data.trim() === '[DONE]') return ['[DONE]'];
  try {
    return [JSON.parse(data)];
  } catch {
    return [];
  }
}
