/*
 * Registers the channels through which a page commands the runtime and reads from it. Commands go
 * through invokeRendererCommand and return a result value even on failure, while the other methods
 * go through TrustedChannels and reject. A list handler takes the started runtime, checks the
 * query, settles the session, asks the runtime and hands the answer to the library preparation for
 * that same session. The active session is read from `grants` at the time of the call; the listing
 * for project covers sets it instead of requiring it.
 */
import type { ArtifactLibraryQuery, MaterialLibraryQuery } from '../../shared/contracts/desktop.js';
import type { RuntimeQuery } from '../../shared/contracts/runtime-queries.js';
import { id } from '../../shared/contracts/value-tests.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { AssetGrantSession } from '../asset-access/asset-grant-session.js';
import type { LibraryPreparation } from '../asset-access/library-preparation.js';
import { type RuntimeLink, startedRuntime } from '../asset-access/runtime-link.js';
import { parseRendererVevaviViewportPersistence } from '../command-policy/renderer-command-policy.js';
import { assertActiveSession } from './active-session.js';
import { desktopChannels } from './desktop-channels.js';
import { asInvokeResult, invokeRendererCommand, type RendererCommandDependencies } from './invoke-renderer-command.js';
import { type PageAccess, TrustedChannels } from './trusted-channels.js';

/**
 * `runtime` is left out because it is looked up anew for each command and added then.
 */
export interface DesktopRuntimeDependencies extends PageAccess, Omit<RendererCommandDependencies, 'runtime'> {
  getRuntime(): RuntimeLink | undefined;
  grants: Pick<AssetGrantSession, 'activeAssetGrantSessionId' | 'shownSessionIds' | 'rotateAssetGrantGeneration'>;
  library: Pick<LibraryPreparation, 'prepareArtifactLibrary' | 'prepareArtifactFamily' | 'prepareMaterialLibrary'>;
}

/** Commands for the runtime, and the lists that pages read from it. */
export function registerDesktopRuntimeIpc(dependencies: DesktopRuntimeDependencies): void {
  const { channels, assertTrustedRenderer, getRuntime, grants, library } = dependencies;
  const pages = new TrustedChannels(dependencies);
  // Looked up when a handler runs, so a runtime that starts or is replaced after registration is
  // the one that gets used.
  const runtime = () => startedRuntime(getRuntime());

  // Registered on the bare channels, because TrustedChannels would let a failure reject. The
  // sender check therefore has to be made by hand, and inside asInvokeResult, so that its refusal
  // becomes a value too.
  channels.handle(desktopChannels.invoke, (sender, command) =>
    asInvokeResult(async () => {
      assertTrustedRenderer(sender);
      return invokeRendererCommand(command, { ...dependencies, runtime: runtime() });
    }),
  );
  pages.handle('persistVevaviViewport', async (_window, session, view) => {
    const link = runtime();
    // The runtime gets what the parser returns, not the page's raw arguments. The parser is given
    // `grants` to judge the session by.
    const { sessionId, viewport } = parseRendererVevaviViewportPersistence(session, view, grants);
    await link.persistVevaviViewport(sessionId, viewport);
  });
  pages.handle('listArtifactFamilies', async (_window, value) => {
    const link = runtime();
    // This has to come before the session check: it establishes that the value is an object from
    // which `sessionId` can be read.
    const query = readQuery<ArtifactLibraryQuery>('artifact.library.list', value);
    assertActiveSession(query.sessionId, grants.activeAssetGrantSessionId);
    return library.prepareArtifactLibrary(query.sessionId, await link.query(query));
  });
  pages.handle('getArtifactFamily', async (_window, sessionId, familyId) => {
    const link = runtime();
    assertActiveSession(sessionId, grants.activeAssetGrantSessionId);
    // The query is put together here from two arguments, so the page has no say in its type and
    // readQuery is not needed.
    const query = { type: 'artifact.family.get', sessionId, familyId: familyId as string } as const;
    return library.prepareArtifactFamily(sessionId, await link.query(query));
  });
  pages.handle('getWorkspaceCapabilities', async (_window, sessionId) => {
    const link = runtime();
    // The user may have moved on while the question was on its way; that is no failure.
    if (typeof sessionId !== 'string' || sessionId !== grants.activeAssetGrantSessionId) return null;
    return link.query({ type: 'workspace.capabilities.get', sessionId });
  });
  pages.handle('listMaterialLibrary', async (_window, value) => {
    const link = runtime();
    const query = readQuery<MaterialLibraryQuery>('material.library.list', value);
    assertActiveSession(query.sessionId, grants.activeAssetGrantSessionId);
    return library.prepareMaterialLibrary(query.sessionId, await link.query(query));
  });
  pages.handle('listProjectCoverCandidates', async (_window, value) => {
    const link = runtime();
    const query = readQuery<MaterialLibraryQuery>('material.library.list', value);
    // The id need not be that of the active session, but it must have the form of an id before the
    // grants are moved to it. `id()` makes the test, which is then applied to the value.
    if (!id()(query.sessionId)) throw new Error('Project cover asset Session is invalid');
    // A cover may come from any canvas; the page can see its pictures only while that one's session is in front.
    grants.rotateAssetGrantGeneration(query.sessionId);
    return library.prepareMaterialLibrary(query.sessionId, await link.query(query));
  });
}

/** A page passes its query whole, so it must be of this channel's kind: others answer with paths of the user's files. */
function readQuery<Query extends RuntimeQuery>(type: Query['type'], value: unknown): Query {
  // A value such as undefined names no session, so it is refused in the same words as a wrong
  // session.
  if (!isRecord(value)) throw new Error('Requested Session is not the active Session');
  // For example, a query of type 'material.library.access.resolve' sent to `listMaterialLibrary`
  // throws 'This channel answers material.library.list alone'.
  if (value.type !== type) throw new Error(`This channel answers ${type} alone`);
  // Only the type was tested. The other fields are merely asserted, which is why the callers check
  // `sessionId` before they use it.
  return value as Query;
}
