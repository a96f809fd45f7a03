import { withinTimeLimit } from '../../platform/within-time-limit.js';
import { parseJson } from '../../shared/values/parse-json.js';
import { gatewayNetworkFetch } from '../infrastructure/network/gateway-network-fetch.js';
import { AMBREL_BILLING_VERSION_HEADER, type AmbrelLLMBilling, parseAmbrelLLMBilling } from './ambrel-llm-billing.js';

const timeoutMs = 60_000;
const longestRefusalText = 1_000;

export interface GatewayChatQuestion {
  accessToken: string;
  openApiBaseUrl: string;
  model: string;
  instructions: string;
  text: string;
  /** A JPEG. */
  image: Uint8Array;
  /** The JSON schema that the answer is to follow. Whether it does is for the caller to check. */
  responseSchema?: { name: string; description: string; schema: Record<string, unknown> };
  signal?: AbortSignal;
}

export interface GatewayChatAnswer {
  text: string;
  /** The JSON value in the text, if a schema was given and the text is JSON. */
  structured?: unknown;
  /** Tokens, in the words of the service. */
  usage?: unknown;
  billing?: AmbrelLLMBilling;
}

/** Asks a model one question about one picture. Each try costs the user, so there is only one. */
export function requestGatewayChat(question: GatewayChatQuestion): Promise<GatewayChatAnswer> {
  return withinTimeLimit({ ms: timeoutMs, what: 'The vision model', signal: question.signal }, async (signal) => {
    const response = await gatewayNetworkFetch(`${question.openApiBaseUrl}/v1/llm/chat/completions`, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${question.accessToken}`,
        'Content-Type': 'application/json',
        [AMBREL_BILLING_VERSION_HEADER]: '1',
      },
      body: JSON.stringify(chatRequest(question)),
      signal,
    });
    if (response.ok) return readAnswer(await response.json(), question);
    const reason = (await response.text()).slice(0, longestRefusalText);
    throw new Error(`The model gateway refused the question with ${response.status} ${response.statusText}: ${reason}`);
  });
}

function chatRequest({ model, instructions, text, image, responseSchema }: GatewayChatQuestion): object {
  const url = `data:image/jpeg;base64,${Buffer.from(image).toString('base64')}`;
  const content = [
    { type: 'text', text },
    { type: 'image_url', image_url: { url } },
  ];
  return {
    model,
    messages: [
      { role: 'system', content: instructions },
      { role: 'user', content },
    ],
    ...(responseSchema ? { response_format: { type: 'json_schema', json_schema: responseSchema } } : {}),
  };
}

interface ChatCompletion {
  choices?: { message?: { content?: string | null } }[];
  usage?: unknown;
  ambrel_billing?: unknown;
}

function readAnswer(completion: ChatCompletion, { responseSchema }: GatewayChatQuestion): GatewayChatAnswer {
  const text = completion.choices?.[0]?.message?.content ?? '';
  return {
    text,
    structured: responseSchema && parseJson(text),
    usage: completion.usage,
    billing: parseAmbrelLLMBilling(completion.ambrel_billing),
  };
}
