/*
 * Tests a browser interaction from its input to the page: first the checks on the request, then
 * the policy's judgement of the planned manifest, and last the registry that runs the call on a
 * page bound to its task. The cases start from one valid click and alter a copy of it, so that a
 * failure points to the rule that was broken.
 */
import { describe, expect, it, vi } from 'vitest';
import {
  BrowserInteractionPolicy,
  browserInteractionToolDefinition,
  createBrowserInteractionAdapter,
  normalizeBrowserInteractionInput,
} from './browser-interaction-adapter.js';
import { LiveBrowserInteractionRegistry } from './live-browser-interaction-registry.js';

const origin = 'https://shop.example';
const target = { by: 'text', value: 'Buy' } as const;
const click = { origin, action: 'click', target } as const;

// The reason is only a part of the message, which is enough for toThrow with a string. The last
// row leaves out the target on purpose: press does not need one, so the missing key is what gets
// reported.
it.each([
  [{ ...click, script: 'x' }, 'undeclared fields'],
  [{ ...click, action: 'open' }, 'action is invalid'],
  [{ ...click, target: { ...target, xpath: '/' } }, 'target contains undeclared fields'],
  [{ ...click, target: { ...target, index: -1 } }, 'target.index is invalid'],
  [{ origin, action: 'click' }, 'Browser click requires a target'],
  [{ ...click, action: 'fill' }, 'Browser fill requires a value'],
  [{ ...click, action: 'select', values: [''] }, 'values are invalid'],
  [{ ...click, action: 'select' }, 'Browser select requires value or values'],
  [{ origin, action: 'press' }, 'Browser press requires a key'],
])('refuses the interaction %o', (input, reason) => {
  expect(() => normalizeBrowserInteractionInput(input)).toThrow(reason);
});

it.each([
  'https://shop.example/',
  'https://Shop.example',
  'https://shop.example:443',
  'https://me@shop.example',
  'ftp://a.b',
])('does not take %s for an origin', (other) => {
  const input = { ...click, origin: other };
  expect(() => normalizeBrowserInteractionInput(input)).toThrow('must be a canonical public HTTP(S) origin');
});

it('allows one interaction with one site, after the user was asked, and nothing else', () => {
  const adapter = createBrowserInteractionAdapter();
  const policy = new BrowserInteractionPolicy(adapter);
  const manifest = adapter.plan({
    capability: 'browser.interact',
    specVersion: 1,
    sessionId: 's',
    input: { ...click },
  });
  // Lays the changes over a valid manifest, so each judgement below differs from the allowed one
  // in a single respect.
  const judge = (changes: Partial<typeof manifest>, route = adapter) =>
    policy.evaluate({
      spec: browserInteractionToolDefinition.spec,
      adapter: route,
      manifest: { ...manifest, ...changes },
    }).decision;
  // The untouched manifest has to pass, or the refusals after it would prove nothing.
  expect(judge({})).toBe('allow');
  expect(judge({}, { ...adapter, digest: 'other' })).toBe('deny');
  expect(judge({ requiredGates: [] })).toBe('deny');
  expect(judge({ recovery: 'replay' })).toBe('deny');
  expect(judge({ effects: [...manifest.effects, ...manifest.effects] })).toBe('deny');
  // Both expected keys are still present here; one more is enough for a refusal.
  expect(judge({ resourceKeys: [...manifest.resourceKeys, 'more'] })).toBe('deny');
});

describe('the page of an allowed interaction', () => {
  const browser = { currentOrigin: () => origin, run: vi.fn(async () => 'done') };
  const page = { durableTaskId: 'task', sessionId: 'session', browser };
  const call = {
    durableTaskId: 'task',
    sessionId: 'session',
    request: { ...click },
    signal: new AbortController().signal,
  };

  it('is found by its task for as long as the call lasts', async () => {
    const registry = new LiveBrowserInteractionRegistry();
    const release = registry.attach(page);
    expect(() => registry.attach(page)).toThrow('already bound');
    expect(await registry.execute(call)).toBe('done');
    // The origin is used for the check and is not passed on to the page, while the signal of the
    // call is.
    expect(browser.run).toHaveBeenCalledWith({ action: 'click', target }, call.signal);
    await expect(registry.execute({ ...call, sessionId: 'other' })).rejects.toThrow('page session is closed');
    release();
    await expect(registry.execute(call)).rejects.toThrow('page session is closed');
    registry.attach(page);
    // A release belongs to its own attachment. Called late, it must not unbind the page that was
    // attached after it, which the next call shows.
    release(); // of the earlier call
    expect(await registry.execute(call)).toBe('done');
  });

  it('is left alone when it shows another site', async () => {
    const registry = new LiveBrowserInteractionRegistry();
    // Task and session still match, so only the origin that the page now reports can cause the
    // refusal.
    registry.attach({ ...page, browser: { ...browser, currentOrigin: () => 'https://elsewhere.example' } });
    await expect(registry.execute(call)).rejects.toThrow('page changed after approval');
  });
});
