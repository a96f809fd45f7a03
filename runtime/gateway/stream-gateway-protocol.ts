import {
  AssistantMessageStream,
  type Model,
  type ModelContext,
  type StreamOptions,
  streamAnthropicMessages,
  streamOpenAICompletions,
} from '../../packages/agent-loop/index.js';
import { gatewayNetworkFetch } from '../infrastructure/network/gateway-network-fetch.js';
import { AMBREL_BILLING_VERSION_HEADER, type AmbrelLLMBilling } from './ambrel-llm-billing.js';
import { failedAssistantMessage } from './failed-assistant-message.js';
import { observeBilling } from './observe-billing.js';

/** One call in the protocol of the model, without retries. */
export function streamGatewayProtocol(
  model: Model,
  context: ModelContext,
  options?: StreamOptions,
): AssistantMessageStream {
  if (model.api === 'anthropic-messages') return streamAnthropicMessages(model, context, options);
  if (model.api === 'openai-completions') return streamOpenAICompletions(model, context, options);
  const stream = new AssistantMessageStream();
  const message = failedAssistantMessage(model, `Ambrel LLM Gateway does not support protocol ${model.api}`);
  stream.push({ type: 'error', reason: 'error', message });
  return stream;
}

/** What a call needs so that the gateway knows the user and reports what the answer costs. */
export function gatewayCallOptions(
  model: Model,
  options: StreamOptions,
  accessToken: string,
  onBilling: (billing: AmbrelLLMBilling) => void,
): StreamOptions {
  const request = options.fetch ?? gatewayNetworkFetch;
  const headers = { ...options.headers, [AMBREL_BILLING_VERSION_HEADER]: '1' };
  return {
    ...options,
    fetch: async (url, init) => observeBilling(await request(url, init), onBilling),
    // The token is that of a sign-in, which the protocol's own header for API keys would not take.
    ...(model.api === 'anthropic-messages'
      ? { apiKey: undefined, headers: { ...headers, Authorization: `Bearer ${accessToken}` } }
      : { apiKey: accessToken, headers }),
  };
}
