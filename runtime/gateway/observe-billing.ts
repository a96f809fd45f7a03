import { type AmbrelLLMBilling, parseAmbrelLLMBilling } from './ambrel-llm-billing.js';

const lineFeed = 0x0a;
const marker = 'ambrel_billing';

/** The response with a body that reports the billing data in it while it is read. */
export function observeBilling(response: Response, onBilling: (billing: AmbrelLLMBilling) => void): Response {
  const reader = response.body?.getReader();
  if (!reader) return response;
  const lines = new BillingLines(onBilling);
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const { done, value } = await reader.read().catch((cause: unknown) => {
          throw new Error('Connection failure in the middle of the answer', { cause });
        });
        if (done) {
          lines.end();
          controller.close();
        } else {
          lines.read(value);
          controller.enqueue(value);
        }
      },
      cancel: (reason) => reader.cancel(reason),
    },
    { highWaterMark: 0 }, // reads on only when it is read itself
  );
  const { status, statusText, headers } = response;
  return new Response(body, { status, statusText, headers });
}

/**
 * Finds the event lines with billing data. Almost none has any, so bytes are searched before anything is decoded; since
 * lines are cut at a byte that no other character contains, a character that came in two chunks is whole again.
 */
class BillingLines {
  readonly #onBilling: (billing: AmbrelLLMBilling) => void;
  #unfinished: Uint8Array[] = [];

  constructor(onBilling: (billing: AmbrelLLMBilling) => void) {
    this.#onBilling = onBilling;
  }

  read(chunk: Uint8Array): void {
    const end = chunk.lastIndexOf(lineFeed) + 1;
    if (end > 0) {
      this.#unfinished.push(chunk.subarray(0, end));
      this.end();
    }
    if (end < chunk.length) this.#unfinished.push(chunk.subarray(end));
  }

  /** Takes what has come so far for whole lines. */
  end(): void {
    const bytes = Buffer.concat(this.#unfinished);
    this.#unfinished = [];
    if (!bytes.includes(marker)) return;
    for (const line of bytes.toString().split('\n')) {
      const billing = line.startsWith('data:') && line.includes(marker) ? billingOf(line.slice(5)) : undefined;
      if (billing) this.#onBilling(billing);
    }
  }
}

function billingOf(data: string): AmbrelLLMBilling | undefined {
  try {
    return parseAmbrelLLMBilling(JSON.parse(data)?.ambrel_billing);
  } catch {
    return undefined; // no JSON: whoever reads the answer deals with it
  }
}
