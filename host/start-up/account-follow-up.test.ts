/*
 * Tests the follow-ups of a sign-in and the way of runtime events against mocks of the runtime,
 * the auth broker and the windows. `follow` builds a fresh `AccountFollowUp` for each test, and a
 * test decides through `host.runtime` when the runtime appears. The last test puts the real event
 * route in front of it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { RuntimeEvent } from '../../shared/contracts/runtime-messages.js';
import type { DesktopWindowManager } from '../windows/desktop-window-manager.js';
import { AccountFollowUp } from './account-follow-up.js';
import { createRuntimeEventRoute } from './runtime-event-route.js';

// Gives `console.error` back after the test that silences it.
afterEach(() => void vi.restoreAllMocks());

function follow() {
  const refreshModelCatalog = vi.fn(
    async () => ({ status: 'completed', commandType: 'model.catalog.refresh' }) as const,
  );
  const refreshAccount = vi.fn(async () => ({ status: 'signed_in' }) as const);
  const observeUsagePowerBalance = vi.fn();
  // Read anew at each call, so a test can bring the runtime up later.
  const host = { runtime: undefined as { refreshModelCatalog: typeof refreshModelCatalog } | undefined };
  const accounts = new AccountFollowUp({
    getAuthBroker: () => ({ refreshAccount }),
    getRuntime: () => host.runtime,
  });
  return { host, accounts, refreshModelCatalog, refreshAccount, observeUsagePowerBalance };
}

test('the runtime looks up the models of each sign-in once', async () => {
  const { host, accounts, refreshModelCatalog } = follow();
  accounts.refreshModelCatalogForAccount('ada'); // the runtime is not there yet
  host.runtime = { refreshModelCatalog };
  // Three of these ask: the first `ada`, because the call without a runtime was not remembered,
  // then `ada` again after `undefined` has cleared the account, and `ben`. The second `ada` is
  // skipped.
  for (const account of ['ada', 'ada', undefined, 'ada', 'ben']) accounts.refreshModelCatalogForAccount(account);
  expect(refreshModelCatalog).toHaveBeenCalledTimes(3);
});

test('a failed look-up is told without tokens, and made good by the next snapshot', async () => {
  const { host, accounts, refreshModelCatalog } = follow();
  host.runtime = { refreshModelCatalog };
  const print = vi.spyOn(console, 'error').mockReturnValue();
  // The lower-case word and the two spaces check that the pattern ignores case and takes a run of
  // white space.
  refreshModelCatalog.mockRejectedValueOnce(new Error('HTTP 401 for bearer  abc.def'));
  accounts.refreshModelCatalogForAccount('ada');
  await vi.waitFor(() => expect(print).toHaveBeenCalled());
  const line = '[Model catalog] auth-triggered refresh failed: HTTP 401 for Bearer [REDACTED]';
  expect(print.mock.calls).toEqual([[line]]);
  // The failure cleared the remembered account before it was printed, so the same account asks
  // again.
  accounts.refreshModelCatalogForAccount('ada');
  expect(refreshModelCatalog).toHaveBeenCalledTimes(2);
});

test('events go to the pages, the balance to the account', () => {
  const { accounts, refreshAccount, observeUsagePowerBalance } = follow();
  const pushed: unknown[] = [];
  const window = (name: string) => ({
    destroyed: false,
    page: { destroyed: false, push: (channel: string, event: unknown) => pushed.push([name, channel, event]) },
  });
  const route = createRuntimeEventRoute({
    getAuthBroker: () => ({ observeUsagePowerBalance }),
    windows: { rendererWindows: () => [window('main'), window('settings')] } as unknown as DesktopWindowManager,
    accounts,
  });
  route({ type: 'account.power-balance.observed', source: 'llm_gateway', powerBalanceAmount: 12 });
  expect(observeUsagePowerBalance).toHaveBeenCalledWith(12);
  expect(pushed).toEqual([]);

  const activity = { toolName: 'ambrel_cli', status: 'completed' };
  const event = { type: 'agent.activity', sessionId: 'session', runId: 'run', activity } as RuntimeEvent;
  route(event);
  expect(pushed).toEqual([
    ['main', 'desktop:event', event],
    ['settings', 'desktop:event', event],
  ]);
  // Counted over both events, so the balance and the finished tool together led to one refresh.
  expect(refreshAccount).toHaveBeenCalledOnce();
});
