/*
 * Drives the two callbacks of the publication by hand, as a refresh loop would, and checks what
 * reaches the pages and the console. Page messages are counted through a mock, and console calls
 * are compared word for word. No timers run: the retry delay is just a number that ends up in the
 * log line.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { ModelOption } from '../../shared/contracts/application.js';
import { loadCredentials, toProviderStatus } from '../gateway/load-credentials.js';
import { CredentialError } from '../host-link/credential-error.js';
import { createModelCatalogPublication } from './model-catalog-publication.js';

afterEach(() => vi.restoreAllMocks());

/**
 * The registry hands out a clone of the catalog at each call, so a test changes what the next
 * refresh sees by pushing to the returned array. The returned providers are the very object that
 * onSuccess writes to.
 */
function openPublication() {
  const providers = toProviderStatus(loadCredentials({}));
  const catalog: ModelOption[] = [{ id: 'kimi-k3', label: 'Kimi K3' }];
  const notifyProviderSnapshot = vi.fn();
  const publication = createModelCatalogPublication({
    registry: { modelOptions: () => structuredClone(catalog), snapshot: () => [] },
    providers,
    notifyProviderSnapshot,
  });
  return { ...publication, providers, catalog, notifyProviderSnapshot };
}

it('tells pages of a catalog only when it is another one', () => {
  const { onSuccess, providers, catalog, notifyProviderSnapshot } = openPublication();
  onSuccess();
  onSuccess();
  expect(notifyProviderSnapshot).toHaveBeenCalledOnce();
  // The build knows how this model thinks.
  expect(providers.tovin.models).toMatchObject([{ id: 'kimi-k3', thinking: { defaultLevel: 'medium' } }]);
  catalog.push({ id: 'hy3', label: 'HY3' });
  onSuccess();
  expect(notifyProviderSnapshot).toHaveBeenCalledTimes(2);
});

it('logs a failure once, without the credential, and its end', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const { onSuccess, onFailure } = openPublication();
  // Three delays but one warning: the delay is printed, yet it is not part of the text that is
  // compared with the last failure.
  for (const delay of [1_000, 2_000, 5_000]) onFailure(new Error('Refused bearer abc'), delay);
  // A different text is logged again, cut to 300 characters before the delay is added.
  onFailure('x'.repeat(400), 1_000);
  onSuccess();
  onSuccess();
  expect(warn.mock.calls).toEqual([
    ['[Model catalog] Refused Bearer [REDACTED]; retrying in 1000ms'],
    [`[Model catalog] ${'x'.repeat(300)}; retrying in 1000ms`],
  ]);
  expect(log.mock.calls).toEqual([['[Model catalog] refresh recovered']]);
});

it.each([
  'Ambrel sign-in is required',
  'Ambrel sign-in has expired',
  '',
  'Ambrel authorization service has not started',
])('is silent while nobody has signed in, as the host says it: %s', (reason) => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const { onSuccess, onFailure } = openPublication();
  onFailure(new CredentialError(reason), 1_000);
  // A success after these failures logs no recovery either, since no failure had been logged.
  onSuccess();
  expect([...warn.mock.calls, ...log.mock.calls]).toEqual([]);
});
