import type { Frame, Locator, Page } from 'playwright-core';

export const browserActions = [
  'open',
  'inspect',
  'click',
  'fill',
  'press',
  'select',
  'wait',
  'screenshot',
  'back',
  'reload',
  'close',
] as const;
export const browserTargetKinds = ['role', 'text', 'label', 'placeholder', 'testId', 'css'] as const;
export const browserWaitStates = ['visible', 'hidden', 'attached', 'detached'] as const;

/** An element, as the model describes it. */
export interface BrowserTarget {
  by: (typeof browserTargetKinds)[number];
  value: string;
  /** The accessible name, beside a role. */
  name?: string;
  exact?: boolean;
  /** Which one of several it is, from 0. */
  index?: number;
}

export interface BrowserActionInput {
  action: (typeof browserActions)[number];
  url?: string;
  target?: BrowserTarget;
  value?: string;
  values?: readonly string[];
  key?: string;
  state?: (typeof browserWaitStates)[number];
  timeoutMs?: number;
  /** The most characters of the page's text in the answer. */
  maxChars?: number;
}

const longestIdleMs = 10_000;
/** Failures after which the browser shows a page of its own. */
const failuresWithPage = /net::ERR_(?!ABORTED)/;
const errorPageMs = 3_000;
/** What the browser makes of a refusal by its proxy. */
const refusals = /ERR_(?:HTTP_RESPONSE_CODE_FAILURE|TUNNEL_CONNECTION_FAILED)/;

export const clampedTimeout = ({ timeoutMs = 10_000 }: Pick<BrowserActionInput, 'timeoutMs'>): number =>
  Math.min(30_000, Math.max(250, Math.floor(timeoutMs)));

/** The driver's own kind of failure; this file is also for processes that do not load the driver. */
export const isTimeout = (failure: unknown): failure is Error =>
  failure instanceof Error && failure.name === 'TimeoutError';

/**
 * Carries out what changes the page or waits for it. Actions that only look at it do nothing here. An `allowed` element is
 * used in place of the one that the input describes.
 */
export async function actOnPage(page: Page, input: BrowserActionInput, allowed?: Locator): Promise<void> {
  const { action, target, value = '', key, state = 'visible' } = input;
  const timeout = clampedTimeout(input);
  const loaded = { waitUntil: 'domcontentloaded', timeout } as const;
  const findTarget = async () => allowed ?? findElement(page, requireTarget(input));
  switch (action) {
    case 'open':
      await navigate(page, () => page.goto(input.url!, loaded));
      return;
    case 'back':
      await navigate(page, () => page.goBack(loaded));
      return;
    case 'reload':
      await navigate(page, () => page.reload(loaded));
      return;
    case 'click':
      await (await findTarget()).click({ timeout });
      return;
    case 'fill':
      await (await findTarget()).fill(value, { timeout });
      return;
    case 'select': {
      const element = await findTarget();
      await element.selectOption(optionsToSelect(input), { timeout });
      return;
    }
    case 'press':
      if (!key) throw new Error('Browser press key cannot be empty');
      if (allowed || target) await (await findTarget()).press(key, { timeout });
      else await page.keyboard.press(key);
      return;
    case 'wait':
      if (target) await locate(page, target).waitFor({ state, timeout });
      else await page.waitForTimeout(Math.min(timeout, longestIdleMs));
  }
}

async function navigate(page: Page, go: () => Promise<unknown>): Promise<void> {
  try {
    await go();
  } catch (failure) {
    // The browser shows its error page only now, and that would cut off the next navigation.
    if (failuresWithPage.test(String(failure))) {
      const predicate = (frame: Frame) => frame === page.mainFrame();
      await page.waitForEvent('framenavigated', { predicate, timeout: errorPageMs }).catch(() => {});
    }
    if (isTimeout(failure)) failure.message = 'The page did not load in time. Inspect it to see what there is of it';
    if (!refusals.test(String(failure))) throw failure;
    throw new Error('The page, or one that it leads to, is not there, cannot be reached or is not public', {
      cause: failure,
    });
  }
}

/** The one element that fits the description. */
export async function findElement(page: Page, target: BrowserTarget): Promise<Locator> {
  const matches = locate(page, target);
  if (target.index !== undefined) return matches;
  const count = await matches.count();
  if (count === 1) return matches;
  throw new Error(
    count === 0
      ? 'Browser target matched no elements'
      : `Browser target matched ${count} elements; provide a name or index`,
  );
}

function locate(page: Page, { by, value, name, exact, index }: BrowserTarget): Locator {
  const matches = {
    role: () => page.getByRole(value as Parameters<Page['getByRole']>[0], { name, exact }),
    text: () => page.getByText(value, { exact }),
    label: () => page.getByLabel(value, { exact }),
    placeholder: () => page.getByPlaceholder(value, { exact }),
    testId: () => page.getByTestId(value),
    css: () => page.locator(value),
  }[by];
  if (!matches) throw new Error(`Unsupported Browser target: ${by}`);
  return index === undefined ? matches() : matches().nth(index);
}

function requireTarget({ action, target }: BrowserActionInput): BrowserTarget {
  if (target) return target;
  throw new Error(`Browser ${action} requires a target`);
}

function optionsToSelect({ value, values }: BrowserActionInput): string[] {
  if (values?.length) return [...values];
  if (value) return [value];
  throw new Error('Browser select requires value or values');
}
