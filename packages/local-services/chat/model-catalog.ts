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
  thinking?: { supported_levels: string[]; default_level: string; budgets: Record<string, number> };
}

export interface ModelCatalog {
  vision_model: string;
  data: CatalogModel[];
}

const budgets = { low: 2_048, medium: 8_192, high: 16_384 };

const model = (
  id: string,
  display_name: string,
  levels: (keyof typeof budgets)[],
  changes: Partial<CatalogModel> = {},
): CatalogModel => ({
  id,
  display_name,
  protocol: 'anthropic-messages',
  supported_protocols: ['anthropic_messages', 'openai_chat_completions'],
  input_modalities: ['text'],
  output_modalities: ['text'],
  context_window: 1_048_576,
  max_output_tokens: 131_072,
  thinking: {
    supported_levels: levels,
    default_level: levels.at(-1) ?? 'high',
    budgets: Object.fromEntries(levels.map((level) => [level, budgets[level]])),
  },
  ...changes,
});

const sees = { input_modalities: ['text', 'image'] };

/** The models that the Ambrel gateway offers. Here the same simple rules answer behind each name. */
export const localCatalog: ModelCatalog = {
  vision_model: 'gemini-3.5-flash',
  data: [
    model('deepseek-v4-flash', 'DeepSeek V4 Flash', ['high'], { max_output_tokens: 384_000 }),
    model('deepseek-v4-pro', 'DeepSeek V4 Pro', ['high']),
    model('gemini-3.5-flash', 'Gemini 3.5 Flash', ['low', 'high'], { protocol: 'openai-completions', ...sees }),
    model('kimi-k3', 'Kimi K3', ['low', 'medium', 'high'], sees),
    model('glm-5.3', 'GLM 5.3', ['high']),
    model('hy3', 'HY3', ['high']),
  ],
};
