import type { ChatProtocol } from './chat-request.js';

/** A model as the catalog describes it. */
export interface CatalogModel {
  id: string;
  display_name: string;
  protocol: ChatProtocol;
  supported_protocols?: string[];
  input_modalities: string[];
  output_modalities: string[];
  context_window?: number;
  max_output_tokens?: number;
}

export interface ModelCatalog {
  vision_model: string;
  data: CatalogModel[];
}

/** Models that this machine answers with, under their own names. The first one also looks at pictures. */
export function catalogOf(models: readonly { id: string; name: string }[], protocol: ChatProtocol): ModelCatalog {
  return {
    vision_model: models[0]?.id ?? '',
    data: models.map(({ id, name }) => ({
      id,
      display_name: name,
      protocol,
      supported_protocols: ['anthropic_messages', 'openai_chat_completions'],
      input_modalities: ['text'],
      output_modalities: ['text'],
    })),
  };
}
