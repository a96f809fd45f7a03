/*
 * Opens the material library in the page, searches it and previews the first family it offers. The
 * panel has to be open before the other two functions find their elements. Each function first
 * acts, then pauses, and then checks the page in a separate wait, because a click that worked does
 * not yet prove that the page followed. Error notices of the application are read along the way
 * and end up in the messages.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { type DrivenPage, patiently } from './driven-page.js';

const panel = '.artifact-library-panel';

export async function openLibrary(page: DrivenPage): Promise<void> {
  await patiently(async () => {
    const button = '[data-diagnostic-action="open-material-library"]';
    // A panel that is already open is left alone, since another click on its button could close
    // it.
    if (await page.has(`${button}[aria-expanded="true"]`)) return;
    if ((await page.click(button)) !== 'clicked') {
      throw new Error('Diagnostics could not find the Session asset library entry point');
    }
  });
  await pause(500);
  await patiently(async () => {
    if (await page.has(panel)) return;
    const reason = (await page.readErrorNotice()) ?? 'panel was not rendered';
    throw new Error(`Session asset library diagnostics failed to open: ${reason}`);
  });
}

export async function searchLibrary(page: DrivenPage, query: string): Promise<void> {
  await patiently(async () => {
    // `fillSearch` travels as source text, so it may use nothing but its argument and the globals
    // of the page. When it answers 'missing-input' it has just clicked the button that opens the
    // search, and the next attempt can find the field.
    const filled = await page.run(fillSearch, query);
    if (filled !== 'success') {
      throw new Error(`Session asset library diagnostics could not fill the search field: ${filled}`);
    }
  });
  await pause(120);
  const submitted = await page.run(() => {
    const form = document.querySelector<HTMLFormElement>('.artifact-library-search');
    // Unlike `submit()`, `requestSubmit()` validates the form and fires its submit event, so the
    // handlers of the page run.
    form?.requestSubmit();
    return form !== null;
  });
  if (!submitted) throw new Error('Session asset library diagnostics could not submit the search: missing-form');
  await pause(600);
  await patiently(async () => {
    // The notice is looked at first: a search that failed may well leave the panel and its query
    // in place.
    const notice = await page.readErrorNotice();
    if (notice) throw new Error(`Session asset library diagnostic search failed: ${notice}`);
    const isShown = await page.run(
      ({ panel, query }) =>
        document.querySelector(panel) !== null &&
        document.querySelector<HTMLInputElement>('.artifact-library-search input')?.value === query,
      { panel, query },
    );
    if (!isShown) throw new Error('Session asset library diagnostic state is inconsistent after search');
  });
}

/** Runs in the page. Opens the search where it is closed, and writes as typing does. */
function fillSearch(query: string): 'success' | 'missing-input' | 'missing-setter' {
  const input = document.querySelector<HTMLInputElement>('.artifact-library-search input');
  if (!input) {
    document.querySelector<HTMLButtonElement>('[data-diagnostic-action="search-materials"]')?.click();
    return 'missing-input';
  }
  // React puts a `value` property of its own on an input to notice changes. The setter of the
  // prototype goes round it, so the event sent below counts as a real change.
  const setter = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set;
  if (!setter) return 'missing-setter';
  setter.call(input, query);
  // The events must bubble to reach handlers that are registered further up in the document.
  for (const type of ['input', 'change']) input.dispatchEvent(new Event(type, { bubbles: true }));
  return 'success';
}

export async function previewFirstFamily(page: DrivenPage, query?: string): Promise<void> {
  const familyId = await patiently(async () => {
    // Clicks and reads the id in one go, so both concern the same button. Without an enabled
    // button the answer is undefined, and the search goes on.
    const opened = await page.run(() => {
      const button = document.querySelector<HTMLButtonElement>('.artifact-family-open:not(:disabled)');
      button?.click();
      return button?.dataset.familyId;
    });
    if (opened) return opened;
    const notice = await page.readErrorNotice();
    if (notice) throw new Error(`Session asset library diagnostics could not preview the first family: ${notice}`);
    // The query serves only to explain why the list may be empty. It does not filter anything
    // here.
    const searched = query ? ` (query: ${query})` : '';
    throw new Error(`Session asset library diagnostics found no previewable family${searched}`);
  });
  await pause(500);
  await patiently(async () => {
    const notice = await page.readErrorNotice();
    if (notice) throw new Error(`Session asset library family preview failed: ${notice}`);
    if (!(await page.has('.artifact-dialog'))) {
      throw new Error(`Session asset library family preview did not open: ${familyId}`);
    }
  });
}
