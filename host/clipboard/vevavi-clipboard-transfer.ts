/*
 * Carries cards, files and pictures between a canvas and the clipboard of the system. Writes to
 * the clipboard form one chain of promises, so they land in the order in which they were asked
 * for. Beside it, the marker of a running copy is kept, so that a paste need not wait for the
 * write. A paste then takes one of two ways: with a marker the runtime pastes its own fragment by
 * id, otherwise files or a PNG are added as assets.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { RuntimeCommand, RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import type { VevaviClipboardFileSet, VevaviPastePlacement } from '../../shared/contracts/vevavi.js';
import { MAX_GENERATED_IMAGE_BYTES } from '../../shared/files/asset-size-policy.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { NativeActionDependencies } from '../asset-access/native-action.js';
import { type RuntimeLink, startedRuntime } from '../asset-access/runtime-link.js';
import { type ActionAudience, takeSessionAudience } from '../import-export/action-audience.js';
import { type ExportAccess, withClaimedExports } from '../import-export/claimed-export.js';
import type { CopiesUnderWay } from '../import-export/copies-under-way.js';
import { addLocalAssets, collectImportedAssetFiles } from '../import-export/local-asset-inspection.js';
import { withStagedFile } from '../import-export/staged-file.js';
import { desktopHostCopy } from '../windows/desktop-host-copy.js';
import type { DesktopClipboardTransfer, SystemClipboard } from './system-clipboard.js';
import type { VevaviPasteboardMarker } from './vevavi-pasteboard.js';

/**
 * Picks the one command of the union by its `type`, so that each method sees exactly the fields of
 * that command.
 */
type CommandOf<Type extends RuntimeCommand['type']> = Extract<RuntimeCommand, { type: Type }>;

/**
 * The whole object is also handed to `withClaimedExports`, which is why it extends `ExportAccess`.
 */
export interface VevaviClipboardTransferDependencies extends Omit<NativeActionDependencies, 'dialogs'>, ExportAccess {
  clipboard: SystemClipboard;
  copies: CopiesUnderWay;
  scratchRoot: string;
}

/** Copying and pasting on a canvas, together with the clipboard of the system. */
export class VevaviClipboardTransfer {
  readonly #dependencies: VevaviClipboardTransferDependencies;
  /**
   * The tail of the chain. It never rejects, because `#afterOthers` stores the caught promise, and
   * it starts out resolved so that the first copy runs at once.
   */
  #copies: Promise<unknown> = Promise.resolve();
  /** The cards that were copied last, as long as the clipboard of the system does not hold them. */
  #underWay?: Promise<VevaviPasteboardMarker | undefined>;

  constructor(dependencies: VevaviClipboardTransferDependencies) {
    this.#dependencies = dependencies;
  }

  copyVevaviSelection(command: CommandOf<'vevavi.clipboard.copy'>): Promise<RuntimeCommandCompleted> {
    const copied = this.#copies.then(() => this.#copy(command));
    // A failed copy becomes undefined here, so a waiting paste falls back to the system clipboard
    // instead of failing with the error of the copy.
    const underWay = copied.then(
      ({ publication }) => publication.marker,
      () => undefined,
    );
    // Set before anything is awaited, so a paste that is called right afterwards already finds
    // this copy.
    this.#underWay = underWay;
    return this.#afterOthers(async () => {
      try {
        const { publication, answer } = await copied;
        await this.#dependencies.clipboard.publish(publication);
        return answer;
      } finally {
        // If copy B starts while A is running, the field already holds the promise of B, and A
        // must not clear it when it ends.
        if (this.#underWay === underWay) this.#underWay = undefined;
      }
    });
  }

  /** Cards that were copied here, or files and pictures from other programs. */
  async pasteVevaviSelection(command: CommandOf<'vevavi.clipboard.paste'>): Promise<RuntimeCommandCompleted> {
    const { grants, clipboard, copies } = this.#dependencies;
    const runtime = startedRuntime(this.#dependencies.getRuntime());
    const { type, sessionId, placement } = command;
    const audience = takeSessionAudience(grants, sessionId);
    // A copy that is still on its way is what the user wants to paste. With a large picture that takes seconds.
    const marker = await this.#underWay;
    // Reached when no copy is running, when it failed, or when a file was copied since. The writes
    // still queued must land first, or the paste would read older contents.
    if (!marker) await this.#copies;
    const transfer = marker ? ({ kind: 'vevavi', marker } as const) : await clipboard.readDesktopClipboardTransfer();
    // The waits above can take long, so this comes before anything is added to the canvas.
    audience.assertUnchanged('Session or window grant changed while reading the system Clipboard');
    if (transfer.kind !== 'vevavi') {
      const { nodeIds, unreadNames } = await copies.finish(() => this.#import(runtime, audience, transfer, placement));
      return runtimeCommandCompleted(type, { sessionId, nodeIds, unreadNames });
    }
    const { clipboardId } = transfer.marker;
    const { nodeIds, groupIds, lostTitles } = await copies.finish(() =>
      runtime.invoke({ type: 'vevavi.fragment.paste', sessionId, clipboardId, placement }),
    );
    return runtimeCommandCompleted(type, { sessionId, nodeIds, groupIds, lostTitles });
  }

  /** One file, for other programs. */
  async copyArtifactFile(exportToken: unknown): Promise<boolean> {
    const { windows, clipboard } = this.#dependencies;
    if (!windows.mainWindow || typeof exportToken !== 'string') return false;
    // The file is now the later copy, even if cards are still being copied. Pastes from here on
    // must wait for the chain and read the clipboard.
    this.#underWay = undefined;
    return this.#afterOthers(() =>
      withClaimedExports(this.#dependencies, [exportToken], async ([claim]) => {
        // One token goes in, so one claim is expected. `complete` is called only after the
        // clipboard took the file; if publishing throws, it is skipped.
        const { descriptor, complete } = await claim!.admit();
        await clipboard.publish({ files: [descriptor] });
        complete();
        return true;
      }),
    );
  }

  /**
   * Lets the runtime store the selection under a fresh id, then asks for the files and text under
   * the same id. Nothing is published here; the caller does that in its turn.
   */
  async #copy({ type, sessionId, nodeIds }: CommandOf<'vevavi.clipboard.copy'>) {
    const { grants } = this.#dependencies;
    const runtime = startedRuntime(this.#dependencies.getRuntime());
    const clipboardId = randomUUID();
    const copied = await runtime.invoke({ type: 'vevavi.fragment.copy', sessionId, nodeIds, clipboardId });
    const resolved = await runtime.query({ type: 'vevavi.clipboard.files.resolve', sessionId, clipboardId });
    assertValidVevaviClipboardResolution(resolved, sessionId, clipboardId);
    // The session may have changed during the two calls. Throwing here leaves the clipboard as it
    // was.
    if (grants.activeAssetGrantSessionId !== sessionId) throw new Error('Vevavi Session changed during copy');
    const { vevaviId, files, text } = resolved;
    const marker: VevaviPasteboardMarker = { schema: 'ambrel.vevavi-pasteboard.v1', vevaviId, clipboardId };
    const answer = runtimeCommandCompleted(type, { sessionId, nodeIds: copied.nodeIds });
    return { publication: { files, text, marker }, answer };
  }

  #import(
    runtime: RuntimeLink,
    { sessionId }: ActionAudience,
    transfer: Exclude<DesktopClipboardTransfer, { kind: 'vevavi' }>,
    placement: VevaviPastePlacement,
  ): Promise<RuntimeCommandCompleted> {
    // A point becomes `{ position }`, anything else passes on `isForMessage`; the result is spread
    // into the command.
    const target =
      placement.type === 'point' ? { position: placement.point } : { isForMessage: placement.isForMessage };
    // Only the pasted picture gets a name here. Assets from files keep the one they came with.
    const add = (paths: readonly string[], name?: string) =>
      addLocalAssets(paths, (files) => {
        const assets = files.map((asset) => (name ? { ...asset, name } : asset));
        return runtime.invoke({ type: 'asset.addMany', sessionId, assets, ...target });
      });
    if (transfer.kind === 'files') return collectImportedAssetFiles(transfer.filePaths).then((paths) => add(paths));
    const { png: bytes } = transfer;
    // Checked before the bytes are written to disk; a picture of exactly the limit passes.
    if (bytes.length > MAX_GENERATED_IMAGE_BYTES) throw new Error('Clipboard image exceeds the import size limit');
    const { windows, scratchRoot } = this.#dependencies;
    const folder = join(scratchRoot, 'clipboard-imports');
    const name = desktopHostCopy(windows.locale, 'clipboard.imageName');
    return withStagedFile({ folder, extension: '.png', bytes }, (path) => add([path], name));
  }

  /** Copies one after the other: the later of two copies must be the one that stays in the clipboard. */
  #afterOthers<Answer>(copy: () => Promise<Answer>): Promise<Answer> {
    // The caller gets the failure of its own copy, while the chain keeps a version without it. If
    // A fails, B still runs.
    const copying = this.#copies.then(copy);
    this.#copies = copying.catch(() => {});
    return copying;
  }
}

/**
 * Makes sure that the answer belongs to this copy and session. An empty list of files and an empty
 * text pass; an empty `vevaviId` does not.
 */
function assertValidVevaviClipboardResolution(
  resolved: VevaviClipboardFileSet,
  sessionId: string,
  clipboardId: string,
): void {
  const isAnswer =
    isRecord(resolved) &&
    typeof resolved.vevaviId === 'string' &&
    resolved.vevaviId !== '' &&
    resolved.clipboardId === clipboardId &&
    typeof resolved.text === 'string' &&
    Array.isArray(resolved.files) &&
    resolved.files.every((file) => file.sessionId === sessionId);
  if (!isAnswer) throw new Error('Vevavi Clipboard resource resolution result is invalid');
}
