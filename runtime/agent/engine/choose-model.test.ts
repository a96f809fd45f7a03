/*
 * Checks which thinking level comes out when one model, wise, is on offer with low and medium and
 * a default of medium.
 */
import { expect, it } from 'vitest';
import type { ProviderStatus } from '../../../shared/contracts/application.js';
import { chooseModel } from './choose-model.js';

const thinking = { defaultLevel: 'medium', supportedLevels: ['low', 'medium'], budgets: {} } as const;
const models = [{ id: 'wise', label: 'Wise', thinking }];
const offer = { credentials: { tovinModel: 'wise' }, providers: { tovin: { models } } as unknown as ProviderStatus };

it('goes on with the level that was chosen for the model, as long as the catalog has it', () => {
  const stored = (thinkingLevel: 'low' | 'high', modelId = 'wise') => ({ modelId, thinkingLevel });
  expect(chooseModel(offer, {}, stored('low'))).toEqual({ modelId: 'wise', thinkingLevel: 'low' });
  // The catalog no longer has high, so the stored level is dropped without an error and the
  // default applies.
  expect(chooseModel(offer, {}, stored('high'))).toEqual({ modelId: 'wise', thinkingLevel: 'medium' });
  // This low was stored for another model and says nothing about wise.
  expect(chooseModel(offer, {}, stored('low', 'other'))).toEqual({ modelId: 'wise', thinkingLevel: 'medium' });
  // Asked for now, the same high throws instead of falling back.
  expect(() => chooseModel(offer, { thinkingLevel: 'high' }, stored('low'))).toThrow('does not support thinking level');
});
