/*
 * Keeps the state of the material library outside React and ties it to the workspace replica. The
 * closure variables and the page held by `LibraryPages` are the source; `publish` folds them into
 * one state object and tells listeners only if that differs from the last. Methods therefore
 * change a variable first and publish afterwards. Replica changes arrive only once `start` has
 * subscribed, and they lead to a delayed reload while the library is open.
 */
import { useEffect, useState } from 'react';
import type { MaterialLibraryPage } from '../../../shared/contracts/assets.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { useWording, type Wording } from '../../app/errors/use-wording.js';
import { Listeners } from '../../app/replica/listeners.js';
import { isEqualSlice } from '../../app/replica/use-slice.js';
import { withFreshExportTokens } from '../../app/replica/with-fresh-export-tokens.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import type { MaterialLibrary, MaterialLibraryState } from '../../vevavi/context/material-library.js';
import type { VevaviViewStore } from '../../vevavi/context/vevavi-view.js';
import { libraryChanges } from './library-changes.js';
import { LibraryConversations } from './library-conversations.js';
import { LibraryPages } from './library-pages.js';
import { materialDetails } from './material-details.js';
import { isWholeLibrary, materialItemToVevaviItem, materialLibraryWorkspaceContext } from './material-library-page.js';

/** An agent at work changes the canvas many times a second. */
const restMs = 300;

export interface MaterialLibraryInput {
  replica: WorkspaceReplica;
  view: VevaviViewStore;
}

/** Called once, in the main window. Answers the same object for good. */
export function useMaterialLibrary(input: MaterialLibraryInput): MaterialLibrary {
  const wording = useWording();
  // The initializer's result is kept as long as the component lives, so a later `input` or
  // `wording` is not picked up here.
  const [{ library, start }] = useState(() => materialLibrary(input, wording));
  useEffect(() => start(), [start]);
  return library;
}

export function materialLibrary(
  { replica, view }: MaterialLibraryInput,
  wording: Wording,
): { library: MaterialLibrary; start(): () => void } {
  const { invoke, setError, activeSessionId } = replica;
  const conversations = new LibraryConversations(replica, wording);
  // Wrapped in a function because `publish` is a constant declared further down; naming it
  // directly here would throw.
  const pages = new LibraryPages({ replica, wording, onChange: () => publish() });
  const { subscribe, tell } = new Listeners();
  let isOpen = false;
  let importingCount = 0;
  // When the page object last changed. `saveItem` passes it on as the age of the export tokens in
  // that page.
  let pageReadAt = 0;
  let state: MaterialLibraryState = {
    libraryOpen: false,
    readFailed: false,
    selectedItems: [],
    importingCount,
    agentSessionIds: new Set(),
  };

  let selectedItems = state.selectedItems;
  let selectInPage: Parameters<MaterialLibrary['noteSelection']>[1];
  // Hands back the published context while page and selection are the same objects as in `state`,
  // so an unrelated publish does not build a new one. It has to be asked before `state` is
  // replaced.
  const contextOf = (page: MaterialLibraryPage) => {
    const isSame = page === state.materialLibrary && selectedItems === state.selectedItems;
    return (isSame && state.workspaceContext) || materialLibraryWorkspaceContext(page, selectedItems);
  };
  const publish = () => {
    const { snapshot } = replica.getState();
    const { page } = pages;
    if (page !== state.materialLibrary) pageReadAt = Date.now();
    const agentSessionIds = snapshot ? conversations.ids(snapshot) : new Set<string>();
    // An equal set keeps its old object, so whoever compares by identity sees no change.
    const isSame = isEqualSlice([...agentSessionIds], [...state.agentSessionIds]);
    // A page read for another conversation is still published, but without a workspace context.
    const isAboutConversation = isOpen && page !== undefined && page.sessionId === snapshot?.activeSessionId;
    const next: MaterialLibraryState = {
      libraryOpen: isOpen,
      materialLibrary: page,
      readFailed: pages.failed,
      selectedItems,
      importingCount,
      workspaceContext: isAboutConversation ? contextOf(page) : undefined,
      agentSessionIds: isSame ? state.agentSessionIds : agentSessionIds,
    };
    if (isEqualSlice(state, next)) return;
    state = next;
    tell();
  };
  const setOpen = (open: boolean) => {
    isOpen = open;
    if (!open) pages.cancel();
    publish();
  };

  let timer: ReturnType<typeof setTimeout> | undefined;
  const reload = () => {
    // A read that starts now makes the delayed one needless.
    clearTimeout(timer);
    return pages.reload();
  };

  const library: MaterialLibrary = {
    getState: () => state,
    subscribe,

    // The published `agentSessionIds` are derived from what is remembered here, hence the publish.
    rememberLibraryAgentSession(vevaviId, sessionId) {
      conversations.remember(vevaviId, sessionId);
      publish();
    },
    loadMaterialLibrary: (sessionId, options) => pages.load(sessionId, options),
    changeView: (change) => pages.changeView(change),
    loadMore: () => pages.loadMore(),
    lookAt: (start, end) => pages.lookAt(start, end),

    async openMaterialLibraryWorkspace() {
      const { snapshot } = replica.getState();
      if (!snapshot?.activeVevaviId || !snapshot.activeSession || snapshot.activeSession.boundNodeId) return;
      const { activeVevaviId: vevaviId } = snapshot;
      view.update({ trashOpen: false });
      // The library opens before the conversation is entered, so the user need not wait for it.
      // This is why everything has to be looked at again after the `await`.
      setOpen(true);
      const sessionId = await conversations.enter(snapshot, vevaviId);
      const { snapshot: now } = replica.getState();
      // Meanwhile another canvas may have been opened, or the library closed again.
      if (!sessionId || now?.activeVevaviId !== vevaviId) return;
      // A close that came meanwhile may have run its own `leave` before the conversation was
      // entered, so it is left here, with the newest snapshot.
      if (!isOpen) return conversations.leave(now);
      await (pages.page ? reload() : pages.load(sessionId));
    },
    async closeMaterialLibraryWorkspace() {
      setOpen(false);
      const { snapshot } = replica.getState();
      if (snapshot) await conversations.leave(snapshot);
    },
    // Unlike closing, this does not leave the agent's conversation.
    hideMaterialLibrary: () => setOpen(false),

    async importAssets(dropped) {
      // Taken once, so the whole import belongs to the conversation that was active at its start,
      // even if the user moves on.
      const { current: sessionId } = activeSessionId;
      if (!sessionId) return;
      setError(null);
      const setCount = (count: number) => {
        // Another view could hide what is to come. What the user looks for from then on stays.
        const isBeginning = importingCount === 0 && count > 0;
        // Must run while `importingCount` still holds the old value: going from 0 to 3 is a
        // beginning, from 3 to 2 is not, and neither is the final 0.
        if (isBeginning && pages.page && !isWholeLibrary(pages.page)) void pages.load(sessionId);
        importingCount = count;
        publish();
      };
      // While the user still chooses, nothing is on its way.
      const stopHearing = ambrelDesktop()?.subscribeAssetImport(setCount);
      try {
        const desktop = ambrelDesktop();
        const added = dropped
          ? await desktop?.importDroppedAssets(sessionId, dropped, 'library')
          : await desktop?.selectAssets(sessionId, [], 'library');
        // Without unread names this is undefined or an empty text, and no message is shown.
        const names = added?.unreadNames?.join(', ');
        if (names) setError(wording.t('vevavi.importedWithout', { names }));
      } catch (error) {
        setError(wording.errorMessage(error, 'app.error.assetImport'));
      } finally {
        // Hearing stops first, so that no late count can follow the final zero.
        stopHearing?.();
        // Some may have come before one has failed.
        if (importingCount > 0 && isOpen) await reload();
        // Zero comes after the reload, because the test above needs the old count and the new
        // materials should be read before their announcement goes.
        setCount(0);
      }
    },

    noteSelection(items, selectAlso) {
      // Stored before the comparison, so a new callback replaces the old one even when the
      // selection is unchanged.
      selectInPage = selectAlso;
      if (isEqualSlice([...items], [...selectedItems])) return;
      selectedItems = items;
      publish();
    },

    takeAlong(versionIds) {
      // Versions that the page does not hold are passed over: with v1 and v2 on the page, asking
      // for v2 and v9 hands on only v2. Before any selection was noted, nothing happens.
      selectInPage?.(pages.page?.items.filter(({ versionId }) => versionIds.includes(versionId)) ?? []);
    },

    openItem(item) {
      const { page } = pages;
      if (!page) return;
      view.update({
        preview: {
          item: materialItemToVevaviItem(item),
          details: materialDetails(item, page, wording),
        },
      });
    },

    saveItem(item) {
      if (!item.exportToken) return;
      // A function, not a value, because a refresh may replace the page before saving begins. It
      // looks up the same version in the page of that moment and falls back to the token of the
      // given item if the version has gone.
      const newestToken = () =>
        pages.page?.items.find(({ versionId }) => versionId === item.versionId)?.exportToken ?? item.exportToken ?? '';
      setError(null);
      withFreshExportTokens({ receivedAt: pageReadAt, refresh: reload }, async () =>
        ambrelDesktop()?.saveArtifact(newestToken(), item.name),
      ).catch((error) => setError(wording.errorMessage(error, 'material.error.save')));
    },

    ...libraryChanges({
      invoke,
      activeSessionId,
      pages,
      reload,
      // Appends to the ids already there, so ['a'] followed by ['b', 'c'] gives all three and an
      // earlier placement is not lost.
      onPlaced: (nodeIds) =>
        view.update(({ placedNodeIds = [] }) => ({ placedNodeIds: [...placedNodeIds, ...nodeIds] })),
    }),
  };

  /** Another canvas has a library page of its own; changes of this one show in what is used where. */
  const start = () => {
    // The parts as last seen. They are replaced before anything else reacts, so each notice is
    // compared with the one before it.
    let before = openParts(replica);
    const unsubscribe = replica.subscribe(() => {
      const now = openParts(replica);
      // Most changes are words of an answer on its way.
      if (isEqualSlice(now, before)) return;
      const isOtherSession = now.sessionId !== before.sessionId;
      const isOtherVevavi = now.vevaviId !== before.vevaviId;
      before = now;
      if (isOtherVevavi) {
        // Set before the drop, so that any publish it sets off already shows the library closed.
        isOpen = false;
        pages.drop();
      }
      publish();
      if (!isOpen || !pages.page) return;
      // Each relevant change starts the wait anew: changes at 0, 100 and 250 ms lead to one read
      // at 550 ms.
      clearTimeout(timer);
      // Its grants end with the conversation for which a page was read.
      const isStale = isOtherSession && pages.page.sessionId !== now.sessionId;
      // Closing does not clear the timer, so `isOpen` is tested again when it fires. A page left
      // over from the previous conversation is replaced without the rest.
      timer = setTimeout(() => isOpen && void reload(), isStale ? 0 : restMs);
    });
    return () => {
      clearTimeout(timer);
      unsubscribe();
    };
  };
  return { library, start };
}

/** A change of any of it may show in the library: what is used where, or what its agent has collected. */
function openParts(replica: WorkspaceReplica) {
  const { snapshot } = replica.getState();
  return {
    vevaviId: snapshot?.activeVevaviId,
    sessionId: snapshot?.activeSessionId,
    sessions: snapshot?.sessions,
    nodes: snapshot?.activeVevavi?.nodes,
    runs: snapshot?.activeSession?.runs,
  };
}
