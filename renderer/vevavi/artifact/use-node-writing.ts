import { useEffect, useRef, useState } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { isUnsaved, unsavedTexts, type Writing } from '../context/unsaved-texts.js';
import { textOfCard } from '../rules/node-content.js';

/** Answers whether the card now holds the text. */
export type WriteText = (nodeId: string, text: string) => Promise<boolean>;

export type NodeWriting = ReturnType<typeof useNodeWriting>;

type Request = 'none' | 'saving' | 'saved' | 'refused';
type State = 'as-stored' | 'unsaved' | 'changed-elsewhere' | Exclude<Request, 'none'>;

/**
 * The text of a card while somebody writes it. It stays as typed whatever becomes of the card meanwhile, and is kept
 * outside the window until the card holds it.
 */
export function useNodeWriting(node: VevaviNode, onWriteText: WriteText) {
  // Files of other programs end with an empty line, in which nobody wants to go on.
  const stored = textOfCard(node).trimEnd();
  const [written, setWritten] = useState(() => keptFor(node.id, stored));
  const { writing, earlier } = written;
  const [request, setRequest] = useState<Request>('none');
  // Saving takes a while, and the user may go on writing, or go away.
  const newest = useRef(written);
  useEffect(() => unsavedTexts.open(node.id), [node.id]);

  const shown = writing && (isUnsaved(writing) || writing.over === stored.trim()) ? writing : undefined;
  const text = shown?.text ?? stored;
  const state = writingState(shown, stored, request);
  const change = (next: Writing, left = newest.current.earlier) => {
    newest.current = { writing: next, earlier: left };
    setWritten(newest.current);
    unsavedTexts.keep(node.id, { ...next, earlier: left });
  };
  const write = (typed: string, left = earlier) => {
    change({ text: typed, over: writing && isUnsaved(writing) ? writing.over : stored.trim() }, left);
    setRequest((current) => (current === 'saving' ? current : 'none'));
  };
  const save = async () => {
    const sent = text.trim();
    if (!sent || request === 'saving') return false;
    setRequest('saving');
    const done = await onWriteText(node.id, sent);
    setRequest(done ? 'saved' : 'refused');
    if (done) change({ text: newest.current.writing?.text ?? text, over: sent });
    return done;
  };
  const isWritten = shown !== undefined && isUnsaved(shown);
  const isReplaced = isWritten && shown.over !== stored.trim();
  const offered = earlier.at(-1);
  const others = earlier.slice(0, -1);
  return {
    text,
    /** What the card says meanwhile. */
    stored,
    state,
    /** Somebody has deleted all that the card says, which it goes on saying until there is something else. */
    isEmptied: !text.trim() && stored.trim() !== '',
    /** The card does not hold yet what was written. */
    isWritten,
    write,
    save,
    /** Before another version takes its place, what was written becomes one, too. */
    saveWritten: async () => !isWritten || save(),
    /**
     * Saves what is unsaved before the editor closes. False: that failed, and the text is better looked at first. Whoever asks
     * again then wants to go. What has changed elsewhere is only replaced on purpose.
     */
    leave: async () => state !== 'unsaved' || save(),
    /** Shows what the card has got elsewhere meanwhile. What was being written here can be brought back. */
    takeOther: isReplaced ? () => change({ text: stored, over: stored.trim() }, [...earlier, shown.text]) : undefined,
    /** What was written earlier and never reached the card, which has changed since. */
    earlier:
      offered === undefined
        ? undefined
        : {
            take: () => write(offered, writing && isUnsaved(writing) ? [...others, writing.text] : others),
            drop: () => change({ text, over: writing?.over ?? stored.trim() }, others),
          },
  };
}

interface Written {
  writing?: Writing;
  /** What was never saved before that, the newest last. */
  earlier: readonly string[];
}

/** The editor goes on with what was written last time, unless the card says something else by now. */
function keptFor(nodeId: string, stored: string): Written {
  const { earlier = [], ...kept } = unsavedTexts.read(nodeId) ?? { text: '', over: stored.trim() };
  if (kept.over === stored.trim()) return { writing: kept.text.trim() ? kept : undefined, earlier };
  const unsaved = isUnsaved(kept) ? [...earlier, kept.text] : earlier;
  return { earlier: unsaved.filter((text) => text.trim() !== stored.trim()) };
}

function writingState(shown: Writing | undefined, stored: string, request: Request): State {
  if (request === 'saving') return 'saving';
  if (!shown || !isUnsaved(shown)) return shown && request === 'saved' ? 'saved' : 'as-stored';
  // The card has got another text since the user began to write. That may be why this one was refused.
  if (shown.over !== stored.trim()) return 'changed-elsewhere';
  return request === 'refused' ? 'refused' : 'unsaved';
}
