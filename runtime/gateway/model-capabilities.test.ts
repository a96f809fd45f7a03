/*
 * Checks how an answer of the gateway becomes a catalog, and how the registry holds on to it. The
 * first suite hands plain objects to `readModelCatalog`, mostly through `read`, which wraps one
 * record in an otherwise valid answer. The second drives a `ModelCapabilityRegistry` against a
 * test gateway whose catalog answers are scripted beforehand and used up in order. Its steps build
 * on each other: what the successful refresh left is what the failed one must not touch.
 */
import { describe, expect, it } from 'vitest';
import { openTestGateway } from './gateway-fixture.js';
import { loadCredentials } from './load-credentials.js';
import { ModelCapabilityRegistry } from './model-capabilities.js';
import { readModelCatalog } from './read-model-catalog.js';

/** What the catalog makes of one record. */
const read = (record: object) =>
  [...readModelCatalog({ vision_model: 'v', data: [{ id: 'hy3', ...record }] }).capabilities][0];

describe('the catalog of the gateway', () => {
  it('is read with a default for everything that a record lacks or has wrong', () => {
    // The id is trimmed and also serves as the label, because the display name is blank. 1.5 and
    // -1 are no token counts and 'much' is no thinking record, so these members are left out
    // instead of being given a default.
    expect(
      read({ id: ' hy3 ', display_name: ' ', context_window: 1.5, max_output_tokens: -1, thinking: 'much' }),
    ).toEqual([
      'hy3',
      {
        label: 'hy3',
        protocol: 'anthropic-messages',
        inputModalities: ['text'],
        outputModalities: ['text'],
        toolUse: true,
      },
    ]);
    const [, capability] = read({
      id: 'x',
      name: ' X ',
      protocol: '',
      supported_protocols: ['openai_chat_completions'],
      input_modalities: [' text ', 'text', '', 7, 'b', 'c', 'd', 'e', 'f', 'g', 'h', 'i'],
      output_modalities: [],
      context_window: 9,
    })!;
    // Trimming makes ' text ' a duplicate of 'text', while '' and 7 drop out. That leaves nine
    // names, 'text' and 'b' to 'i', of which the first eight are kept. An empty output list counts
    // as lacking.
    expect(capability).toEqual({
      label: 'X',
      protocol: 'openai-completions',
      inputModalities: ['text', 'b', 'c', 'd', 'e', 'f', 'g', 'h'],
      outputModalities: ['text'],
      contextWindow: 9,
      toolUse: true,
    });
  });

  // In the first row the unknown 'turbo', the second 'high' and the budget of the unsupported
  // 'low' are dropped. The second row has no budget for its default level, and the third has a
  // default that is not supported; either is enough to lose all of the thinking.
  it.each([
    [{ supported_levels: ['high', 'high', 'turbo'], default_level: 'high', budgets: { high: 4096, low: 1 } }, true],
    [{ supported_levels: ['high'], default_level: 'high', budgets: {} }, false],
    [{ supported_levels: ['high'], default_level: 'low', budgets: { high: 1, low: 1 } }, false],
  ])('takes the thinking %j whole or not at all', (thinking, taken) => {
    const whole = { defaultLevel: 'high', supportedLevels: ['high'], budgets: { high: 4096 } };
    expect(read({ thinking })?.[1].thinking).toEqual(taken ? whole : undefined);
  });

  it('needs no budget where no thinking is the default', () => {
    const thinking = { supported_levels: ['off'], default_level: 'off' };
    expect(read({ thinking })?.[1].thinking).toEqual({ defaultLevel: 'off', supportedLevels: ['off'], budgets: {} });
  });

  it('lacks only the model whose protocol nobody here speaks', () => {
    // The records may come under `models` as well as under `data`.
    const answer = { vision_model: 'v', models: [{ id: 'hy3' }, { id: 'b', protocol: 'responses' }] };
    expect([...readModelCatalog(answer).capabilities.keys()]).toEqual(['hy3']);
  });

  it.each([
    [{ data: [{ id: 'a' }] }, 'Tovin model catalog is missing a vision model'],
    [null, 'Tovin model catalog is missing a vision model'],
    [{ vision_model: 'v', data: [{ id: ' ' }, null] }, 'Tovin model catalog has no available models'],
  ])('is refused as %j', (answer, message) => {
    expect(() => readModelCatalog(answer)).toThrow(message);
  });
});

describe('what the models can do', () => {
  it('is known from the first refresh on, and stays so when a later one fails', async () => {
    const { services, authTokenClient, tokens } = await openTestGateway();
    const credentials = loadCredentials({ TOVIN_AI_MODEL: '' });
    const registry = new ModelCapabilityRegistry({ credentials, authTokenClient, language: () => 'zh-CN' });
    expect(registry.modelOptions()).toEqual([]);
    expect(registry.snapshot()).toMatchObject([
      { role: 'agent', model: 'deepseek-v4-flash', inputModalities: [], toolUse: false, catalogVerified: false },
      { role: 'visual', model: 'deepseek-v4-flash-vision-exp', catalogVerified: false },
    ]);

    const thinking = { supported_levels: ['high'], default_level: 'high', budgets: { high: 16_384 } };
    const catalog = {
      vision_model: 'gemini-3.5-flash',
      data: [
        { id: 'deepseek-v4-flash', protocol: 'anthropic-messages', input_modalities: ['text'], thinking },
        { id: 'gemini-3.5-flash', protocol: 'openai-completions', input_modalities: ['text', 'image'], thinking },
      ],
    };
    // The 401 uses up the first credential, and the catalog is then fetched with a second one. One
    // refresh therefore gives out two tokens.
    await services.script({ service: 'model-catalog', status: 401 });
    await services.script({ service: 'model-catalog', body: catalog });
    const refreshed = await registry.refresh();
    expect(tokens).toHaveLength(2);
    // The visual model reports no tool use although its record does not rule it out, because the
    // summary grants that to the agent role alone.
    expect(refreshed).toMatchObject([
      { role: 'agent', toolUse: true, catalogVerified: true },
      { role: 'visual', model: 'gemini-3.5-flash', inputModalities: ['text', 'image'], toolUse: false },
    ]);
    expect(credentials.tovinVerifierModel).toBe('gemini-3.5-flash');
    const [first] = registry.modelOptions();
    expect(first).toMatchObject({ id: 'deepseek-v4-flash', thinking: { budgets: { high: 16_384 } } });
    expect(first).not.toHaveProperty('toolUse');

    await services.script({ service: 'model-catalog', status: 500 });
    await expect(registry.refresh()).rejects.toThrow('Tovin model catalog query failed (500)');
    expect(registry.snapshot()).toEqual(refreshed);
  });
});
