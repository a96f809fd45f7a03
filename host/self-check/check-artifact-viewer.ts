/*
 * Opens the artifact viewer from a card on the page, picks a version in it, restores that version
 * and logs the address of an HTML preview. The version steps depend on their order:
 * `previewVersions` has to bring up the dialog before `selectVersion` can read the list, and the
 * index that returns is the one `restoreVersion` clicks. Steps that depend on rendering go through
 * `patiently`, where a thrown error means "look again" until the time is up. No state is kept
 * here, as it all lives in the page.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { mediaKinds } from '../../shared/files/media-formats.js';
import { type DrivenPage, menuEntry, patiently } from './driven-page.js';

/**
 * Only a kind listed in `mediaKinds` narrows the selector. Without one, or with an unlisted one,
 * cards of every kind match, and no foreign text gets into the attribute selector.
 */
const surface = (kind = '') =>
  `.asset-preview-surface${(mediaKinds as readonly string[]).includes(kind) ? `[data-kind="${kind}"]` : ''}`;

/** Opens the first card of this kind, or of any kind. */
export async function previewArtifact(page: DrivenPage, kind?: string): Promise<void> {
  await patiently(async () => {
    const found = await page.run((selector) => {
      const element = document.querySelector(selector);
      element?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true, cancelable: true }));
      return element !== null;
    }, surface(kind));
    if (!found) throw new Error('Diagnostics could not find a previewable Artifact');
  });
  await pause(350);
  await awaitViewer(page);
}

/** Opens the first such card of which there are several versions, with these beside it. */
export async function previewVersions(page: DrivenPage, kind?: string): Promise<void> {
  await patiently(async () => {
    const count = await page.count(surface(kind));
    if (!count) throw new Error('Diagnostics could not find a previewable Artifact');
    // Which card has a history shows only in its menu, so the menus are opened in turn. An entry
    // that is missing or disabled moves on to the next card, and a new attempt starts again from
    // the first.
    for (let index = 0; index < count; index += 1) {
      await page.openMenu(surface(kind), index);
      await pause(100);
      if ((await page.click(menuEntry('version-history'))) === 'clicked') return;
    }
    throw new Error('Artifact version diagnostics found no card with several versions: no-versions');
  });
  await pause(350);
  await awaitViewer(page);
}

async function awaitViewer(page: DrivenPage): Promise<void> {
  await patiently(async () => {
    if (await page.has('.artifact-dialog')) return;
    // An error notice explains more than a missing dialog does, so it becomes the reason where
    // there is one.
    const reason = (await page.readErrorNotice()) ?? 'the viewer was not rendered';
    throw new Error(`Artifact preview diagnostics failed to open: ${reason}`);
  });
}

/** Unfolds what is known of the version. Answers its place in the list, which begins with the newest. */
export async function selectVersion(page: DrivenPage, wanted = 'oldest'): Promise<number> {
  // ' V3 ' becomes 'v3', and '3' gets its prefix in `versionIndex`, so both look for the label
  // 'v3'.
  const target = wanted.trim().toLowerCase();
  const index = await patiently(async () => {
    const labels = await page.run(() =>
      [...document.querySelectorAll('.artifact-version-list .artifact-restore-version b')].map(
        ({ textContent }) => textContent,
      ),
    );
    const found = versionIndex(labels, target);
    // Zero is a valid place, the newest version. Only -1 means not found and leads to another
    // attempt.
    if (found >= 0) return found;
    const reason = labels.length ? 'missing' : 'no-versions';
    throw new Error(`Artifact version diagnostics could not select ${target}: ${reason}`);
  });
  // The index was counted over the labels but is applied to the list items, which relies on one
  // label per item.
  await page.run(
    (at) => document.querySelectorAll('.artifact-version-list > li')[at]?.querySelector('summary')?.click(),
    index,
  );
  await pause(350);
  return index;
}

function versionIndex(labels: readonly (string | null)[], target: string): number {
  // With three labels 'oldest' gives 2 and 'latest' gives 0. With an empty list both give -1, like
  // a label that is not there.
  if (target === 'oldest') return labels.length - 1;
  if (target === 'latest') return labels.length ? 0 : -1;
  return labels.indexOf(target.startsWith('v') ? target : `v${target}`);
}

export async function restoreVersion(page: DrivenPage, index: number): Promise<void> {
  await patiently(async () => {
    const click = await page.click('.artifact-version-list .artifact-restore-version', index);
    if (click !== 'clicked') throw new Error(`Artifact version diagnostics could not restore the version: ${click}`);
  });
  await pause(750);
}

/** Where the page that the viewer shows comes from. */
export async function reportHtmlPreview(page: DrivenPage): Promise<void> {
  const frame = await page.run(() => {
    const element = document.querySelector<HTMLIFrameElement>('.artifact-preview-stage iframe');
    return element ? { src: element.src } : undefined;
  });
  console.log(`[Diagnostics] HTML preview${frame ? ` ${JSON.stringify(frame)}` : ''}`);
}
