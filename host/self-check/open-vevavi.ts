import { setTimeout as pause } from 'node:timers/promises';
import { type DrivenPage, patiently } from './driven-page.js';

/** Waits until the window shows more than that it is starting. */
export async function awaitWindow(page: DrivenPage): Promise<void> {
  await patiently(async () => {
    const isStarting = await page.has('.auth-gate-card--status, .start-screen');
    if (isStarting || !(await page.has('button'))) throw new Error('Diagnostics found the main window empty');
  });
}

/** The browser of the system may ask the user for a password. */
const signInLimitMs = 60_000;

/** Signs in where nobody is signed in yet. */
export async function signIn(page: DrivenPage): Promise<void> {
  await patiently(async () => {
    if (await page.has('[data-diagnostic-action="open-project"], .vevavi-flow')) return;
    await page.click('[data-diagnostic-action="sign-in"]');
    await pause(500);
    throw new Error('Diagnostics could not sign in');
  }, signInLimitMs);
}

/** The window begins with the projects. Opens the given one, or the first. */
export async function openVevavi(page: DrivenPage, projectId?: string): Promise<void> {
  await patiently(async () => {
    if (await page.has('.vevavi-flow')) return;
    const project = '[data-diagnostic-action="open-project"]';
    const wanted = `${project}[data-project-id="${projectId}"]`;
    await page.click((await page.has(wanted)) ? wanted : project);
    await pause(500);
    throw new Error('Diagnostics could not open a project');
  });
}
