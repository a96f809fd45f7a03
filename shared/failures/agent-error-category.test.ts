/*
 * Pins down the lookup tables and their guards. Detail codes and categories must match exactly,
 * while failure codes from outside are trimmed and put in upper case first, and HTTP statuses
 * count only as numbers.
 */
import { describe, expect, it } from 'vitest';
import {
  agentErrorCategories,
  categoryForFailureCode,
  categoryForHttpStatus,
  isAgentErrorCategory,
  isRuntimeErrorCode,
  runtimeErrorCategories,
} from './agent-error-category.js';

describe('categories of known codes', () => {
  it('cover every detail code', () => {
    expect(Object.values(runtimeErrorCategories).every(isAgentErrorCategory)).toBe(true);
    // Adding a category to the set means raising this number.
    expect(agentErrorCategories.size).toBe(18);
    expect(runtimeErrorCategories.ambrel_request_failed).toBe('unknown');
  });

  it('take detail codes and categories only as they are written', () => {
    // A plain object inherits 'constructor', so a check with `in` would accept it.
    expect(['operation_aborted', 'OPERATION_ABORTED', 'constructor', 7].map(isRuntimeErrorCode)).toEqual([
      true,
      false,
      false,
      false,
    ]);
    expect(isAgentErrorCategory('Timeout')).toBe(false);
  });

  // The number 401 finds nothing here although it is a known HTTP status: the two tables are asked
  // separately.
  it.each([
    [' unauthorized ', 'auth_required'],
    [40001, 'auth_required'],
    ['enoent', 'not_found'],
    ['40027', 'permission_denied'],
    [50006, 'provider_unavailable'],
    ['eai_again', 'network_unavailable'],
    [401, undefined],
    [undefined, undefined],
  ])('find the failure code %j', (code, category) => {
    expect(categoryForFailureCode(code)).toBe(category);
  });

  it.each([
    [400, 'invalid_input'],
    [413, 'input_too_long'],
    [503, 'provider_unavailable'],
    [599, 'provider_unavailable'],
    [600, undefined],
    [404, undefined],
    [Number.POSITIVE_INFINITY, undefined],
    ['503', undefined],
  ])('find the HTTP status %j', (status, category) => {
    expect(categoryForHttpStatus(status)).toBe(category);
  });
});
