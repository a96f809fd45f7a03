/*
 * Runs the self-check of the desktop application from start to end, as its switches ask.
 * `runDesktopDiagnostics` bundles window, runtime and switches into one object and hands it to
 * four stages: the workspace, the cards, the library and the viewer. They run strictly one after
 * another, because each works on the page as the one before left it. Work on the page goes through
 * `step`, which logs the name of a failed step, tries to keep a picture and rethrows, so nothing
 * after a failure runs.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { ShellWindow } from '../../packages/desktop-shell/index.js';
import { messageOf } from '../../shared/values/message-of.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import type { HtmlRenderBroker } from '../previews/html-render-broker.js';
import {
  previewArtifact,
  previewVersions,
  reportHtmlPreview,
  restoreVersion,
  selectVersion,
} from './check-artifact-viewer.js';
import { checkHistoryControls, goThroughHistory } from './check-history.js';
import { checkHtmlRender } from './check-html-render.js';
import { openLibrary, previewFirstFamily, searchLibrary } from './check-material-library.js';
import { actOnSelection, selectFirstTwo, toggleFirstGroup } from './check-selection.js';
import { DrivenPage } from './driven-page.js';
import { awaitWindow, openVevavi, signIn } from './open-vevavi.js';
import { SelfCheckError } from './self-check-error.js';
import { needVevavi, readSelfCheckSwitches, type SelfCheckSwitches } from './self-check-switches.js';
import { writePicture } from './write-picture.js';

/**
 * The runtime and the window are optional because either may not exist. The check then returns
 * without doing anything, and without calling `quit`.
 */
export interface DesktopDiagnosticsInput {
  runtime?: Pick<RuntimeLink, 'invoke'>;
  mainWindow?: ShellWindow;
  htmlRenderBroker: HtmlRenderBroker;
  environment: NodeJS.ProcessEnv;
  /**
   * Called only after every requested step has passed. When the check rejects, ending the
   * application is left to the caller.
   */
  quit(): void;
}

/** What all steps share. */
interface SelfCheck extends Pick<DesktopDiagnosticsInput, 'htmlRenderBroker' | 'environment'> {
  runtime: Pick<RuntimeLink, 'invoke'>;
  page: DrivenPage;
  switches: SelfCheckSwitches;
  /** The name is for the log: the failure itself may be somebody else's and say nothing of the step. */
  step(name: string, take: () => Promise<void>): Promise<void>;
}

/**
 * Uses the application as the switches in its environment say, leaves pictures of it, and ends it. Rejects with a
 * `SelfCheckError` when a step fails. Without a switch it does nothing.
 */
export async function runDesktopDiagnostics(input: DesktopDiagnosticsInput): Promise<void> {
  const { runtime, mainWindow, htmlRenderBroker, environment, quit } = input;
  const switches = readSelfCheckSwitches(environment);
  if (!switches || !runtime || !mainWindow) return;
  const page = new DrivenPage(mainWindow);
  const { capturePath } = switches;
  // Made here so that it can close over the page and the capture path, and the stages need only a
  // name and an action.
  const step: SelfCheck['step'] = async (name, take) => {
    try {
      await take();
    } catch (error) {
      console.error(`[Diagnostics] Could not ${name}`);
      // Awaited before the error goes on, so that the picture shows the window as the failed step
      // left it.
      if (capturePath) await captureFailure(page, `${capturePath}.failed.png`);
      // Keeps the message of the failure and carries the original as its cause. Callers can thus
      // tell a failed check by its type.
      throw new SelfCheckError(messageOf(error), { cause: error });
    }
  };
  const check: SelfCheck = { runtime, page, switches, htmlRenderBroker, environment, step };

  await showWorkspace(check);
  await tryCards(check);
  await tryLibrary(check);
  await tryViewer(check);
  // Comes after all stages, so the picture shows their combined result.
  if (capturePath) {
    if (switches.previewKind === 'html') await reportHtmlPreview(page);
    // Taking the picture is a step too: if it fails, the check fails and does not reach `quit`.
    await step('take a picture', () => capture(page, capturePath));
  }
  quit();
}

/** Opens a canvas where the other steps need one. */
async function showWorkspace({ runtime, page, switches, htmlRenderBroker, step }: SelfCheck): Promise<void> {
  const { verifyHtmlRender, capturePath, prompt } = switches;
  // Reassigned after the agent has been asked, so that the push and the project below use the
  // later state.
  let snapshot = await runtime.invoke({ type: 'bootstrap' });
  const { activeSessionId: sessionId } = snapshot;
  // Without a conversation nothing is asked.
  const usesVevavi = needVevavi(switches) || Boolean(prompt && sessionId);
  // Needs only the broker and not the page, so it can run before the window is ready.
  if (verifyHtmlRender) await step('draw an HTML page', () => checkHtmlRender(htmlRenderBroker, capturePath));
  await step('open the window', () => awaitWindow(page));
  // Left out when no step needs a canvas, so a mere picture of the window requires no account.
  if (usesVevavi) await step('sign in', () => signIn(page));
  if (prompt && sessionId) {
    await step('ask the agent', async () => {
      await runtime.invoke({ type: 'agent.run', sessionId, prompt });
      snapshot = await runtime.invoke({ type: 'bootstrap' });
    });
  }
  // Sent whether or not a prompt was run, so the page shows the same state that the project is
  // chosen from.
  page.push('desktop:event', { type: 'snapshot.changed', snapshot });
  await pause(600);
  // The project is taken from the snapshot. If the page does not list it, `openVevavi` opens the
  // first one instead.
  if (usesVevavi) await step('open a project', () => openVevavi(page, snapshot.activeProjectId));
}

async function tryCards({ runtime, page, switches, environment, step }: SelfCheck): Promise<void> {
  // Renamed because the switch would otherwise hide the imported function of the same name, which
  // the next line calls.
  const { selectFirstTwo: selectsTwo, selectionAction, historyAction } = switches;
  // Goes before the action, since duplicating and grouping work on the selection made here.
  // Splitting clears it and looks for a card of its own.
  if (selectsTwo) await step('select two cards', () => selectFirstTwo(page));
  if (selectionAction) await step(`${selectionAction} cards`, () => actOnSelection(page, selectionAction));
  if (switches.toggleFirstGroup) await step('fold a group', () => toggleFirstGroup(page));
  if (switches.openHistory) await step('find undo and redo', () => checkHistoryControls(page));
  if (historyAction) {
    // Passed as a function so that the snapshot is read when the history step runs, after the card
    // actions above have changed things.
    const readSnapshot = () => runtime.invoke({ type: 'bootstrap' });
    await step(`${historyAction} changes`, () => goThroughHistory(page, historyAction, { environment, readSnapshot }));
  }
}

async function tryLibrary({ page, switches, step }: SelfCheck): Promise<void> {
  const { libraryQuery, previewLibraryFirst } = switches;
  // A query or a preview implies an open library, so either is enough without the switch for
  // opening.
  if (!switches.openLibrary && !libraryQuery && !previewLibraryFirst) return;
  await step('open the material library', () => openLibrary(page));
  if (libraryQuery) await step('search the material library', () => searchLibrary(page, libraryQuery));
  if (previewLibraryFirst) await step('open a material', () => previewFirstFamily(page, libraryQuery));
}

async function tryViewer({ page, switches, step }: SelfCheck): Promise<void> {
  const { previewFirstArtifact, previewKind, previewVersion, restoreVersion: restores } = switches;
  // Versions take precedence: restoring or naming one leads to the longer path below, even if a
  // plain preview is asked for as well.
  if (!restores && !previewVersion) {
    // A material opened by the library stage already fills the viewer, so no card is opened on top
    // of it. Otherwise a kind alone is enough to ask for a preview.
    if (switches.previewLibraryFirst || !(previewFirstArtifact || previewKind)) return;
    return step('open a card', () => previewArtifact(page, previewKind));
  }
  // A step returns nothing, so the index leaves the callback through this variable.
  let version = 0;
  await step('open a card with its versions', () => previewVersions(page, previewKind));
  await step('choose a version', async () => {
    // Without a named version the default 'oldest' applies: restoring alone, with three versions
    // in the list, picks index 2.
    version = await selectVersion(page, previewVersion);
  });
  if (restores) await step('restore the version', () => restoreVersion(page, version));
}

async function capture(page: DrivenPage, path: string): Promise<void> {
  // The page is captured before the writing starts, so a failed capture leaves no file from here.
  await writePicture(path, await page.capture());
  console.log(`[Diagnostics] Captured ${path}`);
}

/** The path is one of its own: a picture at the usual place says that all went well. */
async function captureFailure(page: DrivenPage, path: string): Promise<void> {
  // Nothing may escape from here, or it would replace the failure that `step` is about to report.
  try {
    await writePicture(path, await page.capture());
    console.log(`[Diagnostics] The window then: ${path}`);
  } catch (error) {
    console.error('[Diagnostics] The window could not be captured', error); // what went wrong before counts
  }
}
