/*
 * Joins the parts of the window and the wording into one object that the stage works with. It is
 * built on the first render and then kept, so effects that depend on it do not start again with
 * later renders. A second effect watches for deleted canvases as long as the stage is mounted.
 */
import { createRef, useEffect, useState } from 'react';
import { useWording, type Wording } from '../../app/errors/use-wording.js';
import { GeometryEditing } from '../context/geometry-editing.js';
import { OwnMoves } from '../context/own-moves.js';
import { shownConversation } from '../context/shown-conversation.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useWindowParts, type WindowParts } from '../context/window-parts.js';
import { watchDeletedCanvases } from './deleted-canvas.js';

/** Once for the stage, which hands it to everything on it. */
export function useVevaviContext(): VevaviContext {
  const parts = useWindowParts();
  const wording = useWording();
  const [context] = useState(() => vevaviContext(parts, wording));
  useEffect(() => watchDeletedCanvases(parts.replica), [parts]);
  return context;
}

function vevaviContext({ replica, view, library, agent }: WindowParts, wording: Wording): VevaviContext {
  const { invoke, activeSessionId, setError } = replica;
  return {
    replica,
    // Read anew at every access, like the conversation below. Code that goes on after an await can
    // thus compare the canvas that is open now with the one it began with; a value taken out
    // earlier stays as it was.
    get snapshot() {
      return replica.getState().snapshot;
    },
    get conversation() {
      return shownConversation(replica.getState().snapshot);
    },
    activeSessionId,
    view,
    stage: createRef(),
    geometry: new GeometryEditing({ invoke }),
    ownMoves: new OwnMoves(() => replica.getState().snapshot?.activeVevavi?.vevaviHistory.entries ?? []),
    invoke,
    agent,
    library,
    get locale() {
      return wording.locale;
    },
    t: wording.t,
    errorMessage: wording.errorMessage,
    setError,
    refreshSnapshot: () => invoke({ type: 'bootstrap' }),
  };
}
