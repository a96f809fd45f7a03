/*
 * Drives the runtime channels from a page and checks what reaches the runtime, what the host does
 * itself, and how refusals come back. `open` joins connectPage to registerDesktopRuntimeIpc with a
 * runtime that echoes each message as `{ answered: message }` or throws the failure it was given.
 * The library stubs wrap that echo together with the session id, so one result shows both steps.
 * Commands come back as a value with `ok`, while the other methods reject.
 */
import { expect, test, vi } from 'vitest';
import type { AuthSnapshot } from '../../shared/contracts/authentication.js';
import type { MaterialLibraryQuery } from '../../shared/contracts/desktop.js';
import type { PageCommand } from '../../shared/contracts/runtime-commands.js';
import { RuntimeFailureError } from '../asset-access/runtime-failure-error.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import { type DesktopRuntimeDependencies, registerDesktopRuntimeIpc } from './register-desktop-runtime-ipc.js';
import { connectPage } from './testing/connected-page.js';

/**
 * Compared as a whole where a command is refused, and by its diagnostic alone where another
 * question is.
 */
const busy = {
  diagnostic: 'The provider is busy',
  error: { category: 'provider_unavailable', source: 'system' },
} as const;
const refusal = new RuntimeFailureError(busy);

function open({ balance, failure }: { balance?: number | null; failure?: unknown } = {}) {
  const page = connectPage();
  const request = vi.fn(async (message: unknown) => {
    if (failure) throw failure;
    return { answered: message };
  });
  const calls = {
    refreshAccountAfterUsage: vi.fn(),
    setLocale: vi.fn(),
    rotate: vi.fn(),
    copy: vi.fn(async () => 'copied'),
  };
  // A balance of null still makes an account, one with no known amount. Leaving the balance out
  // gives a snapshot without any account. The table below tests both.
  const account = balance === undefined ? undefined : ({ powerBalanceAmount: balance } as AuthSnapshot['account']);
  const prepare = async (sessionId: string, answer: unknown) => ({ preparedFor: sessionId, answer });
  registerDesktopRuntimeIpc({
    ...page.access,
    ...calls,
    // One spy serves commands and queries, so `request` not having been called means that the
    // runtime was asked nothing of either kind.
    getRuntime: () => ({ invoke: request, query: request }) as unknown as RuntimeLink,
    getAuthBroker: () => ({ getSnapshot: () => ({ status: 'signed_in', account }) }),
    grants: {
      activeAssetGrantSessionId: 'shown',
      shownSessionIds: new Set(['shown']),
      rotateAssetGrantGeneration: calls.rotate,
    },
    library: { prepareArtifactLibrary: prepare, prepareArtifactFamily: prepare, prepareMaterialLibrary: prepare },
    clipboard: { copyVevaviSelection: calls.copy, pasteVevaviSelection: calls.copy },
  } as unknown as DesktopRuntimeDependencies);
  return { ...page, request, ...calls };
}

const sessionId = 'shown';
const run: PageCommand = { type: 'agent.run', sessionId, prompt: 'Draw a fox' };

// A balance of exactly 0 stops `agent.run` and `agent.input`, while `agent.resume` passes even
// then. For `agent.run`, 0.5, null and a missing account pass, so an unknown balance does not
// count as an empty one.
test.each([
  [0, run, false],
  [0, { type: 'agent.input', sessionId, runId: 'run', content: 'Faster' }, false],
  [0, { type: 'agent.resume', sessionId, runId: 'run' }, true],
  [0.5, run, true],
  [null, run, true],
  [undefined, run, true],
] as [number | null | undefined, PageCommand, boolean][])(
  'with a balance of %s, %o passes: %s',
  async (balance, command, passes) => {
    const { desktop, request, refreshAccountAfterUsage } = open({ balance });
    const result = await desktop.invoke(command);
    expect(result.ok).toBe(passes);
    // With a balance of 0, `agent.run` gives no request and no refresh: the refusal comes before
    // the runtime is asked, and there is no usage to account for.
    expect(request).toHaveBeenCalledTimes(passes ? 1 : 0);
    expect(refreshAccountAfterUsage).toHaveBeenCalledTimes(passes ? 1 : 0);
    if (!result.ok) expect(result.failure.error.category).toBe('quota_exhausted');
  },
);

test('a command fails as a value, with the words of whoever refused it', async () => {
  expect(await open({ failure: refusal }).desktop.invoke({ type: 'bootstrap' })).toEqual({ ok: false, failure: busy });
  // The cast gets past the compiler, because the command policy has to refuse this type at run
  // time too.
  const refused = await open().desktop.invoke({ type: 'project.delete', projectId: 'all' } as object as PageCommand);
  expect(refused).toMatchObject({ ok: false, failure: { diagnostic: expect.stringContaining('not authorized') } });
  // `new Error()` has an empty message, so the general wording has to take its place.
  const speechless = await open({ failure: new Error() }).desktop.invoke({ type: 'bootstrap' });
  expect(speechless).toMatchObject({ failure: { diagnostic: 'Desktop Runtime operation failed' } });
});

test('every other question fails with the message alone', async () => {
  // The failure is the one that gives `{ ok: false }` for a command. Here it rejects, because this
  // method is answered through TrustedChannels and not through asInvokeResult.
  await expect(open({ failure: refusal }).desktop.getArtifactFamily(sessionId, 'family')).rejects.toThrow(
    busy.diagnostic,
  );
});

test('the windows speak the new language even when the runtime does not take it up', async () => {
  const { desktop, setLocale } = open({ failure: refusal });
  // The runtime's refusal does not make this await throw, as `invoke` returns failures as values,
  // so the check of `setLocale` is reached.
  await desktop.invoke({ type: 'app.locale.set', locale: 'zh-CN' });
  expect(setLocale).toHaveBeenCalledWith('zh-CN');
});

test('the host copies cards itself', async () => {
  const { desktop, request } = open();
  const copy: PageCommand = { type: 'vevavi.clipboard.copy', sessionId, nodeIds: ['card'] };
  // 'copied' can come from the clipboard stub alone: the runtime stub would have answered `{
  // answered: copy }`.
  expect(await desktop.invoke(copy)).toEqual({ ok: true, data: 'copied' });
  expect(request).not.toHaveBeenCalled();
});

test('lists belong to the session that is shown', async () => {
  const { desktop, request } = open();
  const query = { type: 'material.library.list', sessionId, query: 'fox' } as const;
  // The query goes to the runtime unchanged and returns as `{ answered: query }`, which the
  // preparation then wraps with the session id 'shown'.
  expect(await desktop.listMaterialLibrary(query)).toEqual({ preparedFor: sessionId, answer: { answered: query } });

  const notActive = 'Requested Session is not the active Session';
  // Forgets the successful listing above, which would otherwise make the last expectation fail.
  request.mockClear();
  await expect(desktop.listMaterialLibrary({ ...query, sessionId: 'hidden' })).rejects.toThrow(notActive);
  await expect(desktop.getArtifactFamily('hidden', 'family')).rejects.toThrow(notActive);
  // Undefined is no record, so readQuery refuses it with the same words before anything reads its
  // `sessionId`.
  await expect(desktop.listArtifactFamilies(undefined as never)).rejects.toThrow(notActive);
  // This method answers null for a session that is not in front, where the lists reject. It does
  // not ask the runtime either.
  expect(await desktop.getWorkspaceCapabilities('hidden')).toBeNull();
  expect(request).not.toHaveBeenCalled();
});

test('a page cannot ask another question by the way of a list', async () => {
  const { desktop, request } = open();
  // The session is the shown one, so the type is what gets this question refused.
  const question = { type: 'material.library.access.resolve', sessionId, versionId: 'version' };
  for (const method of ['listMaterialLibrary', 'listProjectCoverCandidates', 'listArtifactFamilies'] as const) {
    // Only the start of the message is compared, since the rest names the kind of query, which
    // differs between these channels.
    await expect(desktop[method](question as never)).rejects.toThrow('This channel answers ');
  }
  expect(request).not.toHaveBeenCalled();
});

test('covers may come from any session, which is then the one in front', async () => {
  const { desktop, rotate } = open();
  const query: MaterialLibraryQuery = { type: 'material.library.list', sessionId: 'hidden', kind: 'image' };
  // 'hidden' would be refused by `listMaterialLibrary`. This channel moves the grants to that
  // session instead of comparing it, as the next expectation shows.
  expect(await desktop.listProjectCoverCandidates(query)).toMatchObject({ preparedFor: 'hidden' });
  expect(rotate).toHaveBeenCalledWith('hidden');
  await expect(desktop.listProjectCoverCandidates({ ...query, sessionId: '' })).rejects.toThrow(
    'Project cover asset Session is invalid',
  );
});
