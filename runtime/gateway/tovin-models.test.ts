/*
 * Pins down how definitions and thinking settings are made from catalog options and from what is
 * packaged with the build. The option `k3` serves most cases, as it is or spread into variants, so
 * its label, levels and tiny budgets show in the results which source has won.
 */
import { describe, expect, it } from 'vitest';
import type { ModelOption } from '../../shared/contracts/application.js';
import {
  createTovinModelDefinition,
  createTovinModelDefinitions,
  tovinModelOptionsWithThinkingFallback,
  tovinModelThinkingConfiguration,
} from './tovin-models.js';

/**
 * Leaves out the token limits, so those in a definition must come from the packaged data.
 */
const k3: ModelOption = {
  id: 'kimi-k3',
  label: 'K3',
  protocol: 'anthropic-messages',
  inputModalities: ['audio'],
  thinking: { defaultLevel: 'low', supportedLevels: ['low', 'high'], budgets: { low: 1, high: 2 } },
};

describe('the definition of a model', () => {
  it('is what the build knows before any catalog has come', () => {
    // Only `high` is supported, so each other level maps to null. The name equals the id because
    // the list function makes up an option labelled with it.
    expect(createTovinModelDefinitions('deepseek-v4-flash')).toEqual([
      {
        id: 'deepseek-v4-flash',
        name: 'deepseek-v4-flash',
        api: 'anthropic-messages',
        reasoning: true,
        thinkingLevelMap: { off: null, minimal: null, low: null, medium: null, high: 'high', xhigh: null, max: null },
        input: ['text'],
        cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
        contextWindow: 1_048_576,
        maxTokens: 384_000,
        compat: {
          supportsStore: false,
          supportsDeveloperRole: false,
          supportsReasoningEffort: false,
          maxTokensField: 'max_tokens',
          supportsLongCacheRetention: false,
          requiresReasoningContentOnAssistantMessages: true,
          supportsFinishReason: false,
        },
      },
    ]);
    // Without an option the name comes from the shared list of agent models.
    expect(createTovinModelDefinition('deepseek-v4-flash').name).toBe('DeepSeek V4 Flash');
  });

  it('follows the catalog, except for what only the build knows', () => {
    const definition = createTovinModelDefinition('kimi-k3', undefined, k3);
    // 'audio' is filtered out, and the emptied list becomes ['text'].
    expect(definition).toMatchObject({ name: 'K3', input: ['text'], maxTokens: 131_072 });
    expect(definition.thinkingLevelMap).toMatchObject({ low: 'low', medium: null, high: 'high' });
    expect(definition.compat).toMatchObject({ allowEmptySignature: true, forceAdaptiveThinking: true });
    // The protocol argument is undefined, so the option's protocol decides, and the settings meant
    // for the Anthropic protocol stay away.
    const other = createTovinModelDefinition('kimi-k3', undefined, { ...k3, protocol: 'openai-completions' });
    expect(other.compat).not.toHaveProperty('allowEmptySignature');
    // An option with another id is ignored; otherwise the name would be K3 and `reasoning` true.
    expect(createTovinModelDefinition('hy3', undefined, k3)).toMatchObject({ name: 'HY3', reasoning: false });
  });

  it('exists once for each model, and for the configured one in any case', () => {
    // The third option replaces the first under the same id but keeps its place; 'own' is in no
    // option and is added last.
    const definitions = createTovinModelDefinitions('own', [k3, { id: 'hy3', label: 'H' }, { ...k3, label: 'Later' }]);
    expect(definitions.map(({ id, name }) => [id, name])).toEqual([
      ['kimi-k3', 'Later'],
      ['hy3', 'H'],
      ['own', 'own'],
    ]);
    expect(definitions[2]).toMatchObject({ api: 'openai-completions', contextWindow: 128_000, maxTokens: 16_384 });
  });
});

describe('thinking', () => {
  it('is as asked for, else as usual for the model', () => {
    expect(tovinModelThinkingConfiguration('deepseek-v4-flash')).toEqual({ level: 'high', budgets: { high: 16_384 } });
    expect(tovinModelThinkingConfiguration('kimi-k3', [k3])).toEqual({ level: 'low', budgets: { low: 1, high: 2 } });
    // The requested level beats the option's default, low.
    expect(tovinModelThinkingConfiguration('kimi-k3', [k3], 'high').level).toBe('high');
    // Neither source knows of thinking here, which gives an empty object and no error.
    expect(tovinModelThinkingConfiguration('hy3')).toEqual({});
    expect(() => tovinModelThinkingConfiguration('deepseek-v4-flash', [], 'xhigh')).toThrow(
      'Model deepseek-v4-flash does not support thinking level xhigh',
    );
  });

  it('is filled in where the catalog is silent', () => {
    const silent = { id: 'kimi-k3', label: 'K3' };
    const unknown = { id: 'hy3', label: 'H' };
    const [known, filled, left] = tovinModelOptionsWithThinkingFallback([k3, silent, unknown]);
    // `toBe` checks identity: an option that needs no filling, or for which nothing is packaged,
    // comes back uncopied.
    expect(known).toBe(k3);
    expect(filled?.thinking).toMatchObject({ defaultLevel: 'medium', budgets: { medium: 8_192 } });
    expect(left).toBe(unknown);
  });
});
