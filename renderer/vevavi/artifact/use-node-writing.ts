import { useRef, useState } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { nodeDraft } from '../rules/node-content.js';
import { unsavedTexts, type Writing } from './unsaved-texts.js';

/** Answers whether the card now holds the text. */
export type WriteText = (nodeId: string, text: string) => Promise<boolean>;

export interface NodeWriting {
  text: string;
  /** `changed-elsewhere`: the card has got another text since the user began to write. */
  state: 'as-stored' | 'unsaved' | 'changed-elsewhere' | 'saving' | 'saved' | 'refused';
  write(text: string): void;
  save(): Promise<boolean>;
  /** Saves what is unsaved before the editor closes. False: that failed, and the text is better looked at first. */
  leave(): Promise<boolean>;
  /** Takes up what was written earlier and never reached the card, which has changed since. */
  takeEarlier?(): void;
}

type Request = 'none' | 'saving' | 'saved' | 'refused';

const isUnsaved = ({ text, over }: Writing) => text.trim() !== '' && text.trim() !== over;

/**
 * The text of a card while somebody writes it. It stays as typed whatever becomes of the card meanwhile, and is kept
 * outside the window until the card holds it.
 */
export function useNodeWriting(node: VevaviNode, onWriteText: WriteText): NodeWriting {
  const stored = node.data.description ?? nodeDraft(node)?.prompt ?? '';
  const [start] = useState(() => keptFor(node.id, stored));
  const [writing, setWriting] = useState(start.writing);
  const [earlier, setEarlier] = useState(start.earlier);
  const [request, setRequest] = useState<Request>('none');
  // Saving takes a while, and the user may go on writing, or go away.
  const newest = useRef(writing);

  const shown = writing && (isUnsaved(writing) || writing.over === stored.trim()) ? writing : undefined;
  const text = shown?.text ?? stored;
  const state = writingState(shown, stored, request);
  const change = (next: Writing) => {
    newest.current = next;
    setWriting(next);
    if (isUnsaved(next)) unsavedTexts.keep(node.id, next);
    else unsavedTexts.forget(node.id);
  };
  const write = (typed: string) => {
    change({ text: typed, over: writing && isUnsaved(writing) ? writing.over : stored.trim() });
    setRequest((current) => (current === 'saving' ? current : 'none'));
  };
  const save = async () => {
    const sent = text.trim();
    if (!sent || request === 'saving') return false;
    setRequest('saving');
    const done = await onWriteText(node.id, sent);
    setRequest(done ? 'saved' : 'refused');
    if (done) change({ text: newest.current?.text ?? text, over: sent });
    return done;
  };
  return {
    text,
    state,
    write,
    save,
    // Whoever asks again after a refusal wants to go. What has changed elsewhere is only replaced on purpose.
    leave: async () => state !== 'unsaved' || save(),
    ...(earlier !== undefined && {
      takeEarlier() {
        setEarlier(writing && isUnsaved(writing) ? writing.text : undefined);
        write(earlier);
      },
    }),
  };
}

/** The editor goes on with what was written last time, unless the card says something else by now. */
function keptFor(nodeId: string, stored: string): { writing?: Writing; earlier?: string } {
  const kept = unsavedTexts.read(nodeId);
  if (kept?.over === stored.trim()) return { writing: kept };
  return kept?.text.trim() === stored.trim() ? {} : { earlier: kept?.text };
}

function writingState(shown: Writing | undefined, stored: string, request: Request): NodeWriting['state'] {
  if (request === 'saving') return 'saving';
  if (!shown || !isUnsaved(shown)) return shown && request === 'saved' ? 'saved' : 'as-stored';
  if (request === 'refused') return 'refused';
  return shown.over === stored.trim() ? 'unsaved' : 'changed-elsewhere';
}
