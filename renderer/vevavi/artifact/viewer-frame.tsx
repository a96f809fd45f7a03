import { textLanguage } from '../../app/locale/text-language.js';
import './artifact.css';
import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import type { Size } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { hear } from '../../app/ui/hear.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { focusableSelector } from '../../app/ui/reachable-elements.js';
import { dismissOnBackdrop, isPreviewCloseKey } from '../../app/ui/use-outside-dismiss.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import type { PlaceAtCard } from './place-at-card.js';
import { usePlaceAtCard } from './use-place-at-card.js';
import { isTakenKey } from './viewer-keys.js';

export interface ViewerFrameProps {
  title: string;
  label: string;
  phase: PresencePhase;
  /** What has just been done with the content, or has become of it. */
  outcome?: ReactNode;
  /**
   * Where it stands, with the canvas in sight around it, and where it goes from there with the view. Without an answer it lies
   * over the middle of everything.
   */
  placeFor?(size: Size, before?: PlaceAtCard): PlaceAtCard | undefined;
  /** What was written is saved. At its card that ends the writing: the next click is for the cards around it. */
  isSaved?: boolean;
  onClose(): void;
  onContextMenu?(event: MouseEvent): void;
  children: ReactNode;
}

const doubleClickMs = 500;

/** The window over the window in which one thing is looked at or written. */
export function ViewerFrame(props: ViewerFrameProps): ReactNode {
  const { title, label, phase, outcome, placeFor, isSaved, onClose, onContextMenu, children } = props;
  const { t } = useLocale();
  const [maximized, setMaximized] = useState(false);
  const [openedAt] = useState(() => performance.now());
  const dialog = useRef<HTMLDivElement>(null);
  const place = usePlaceAtCard(dialog, maximized ? undefined : placeFor);
  const isPlaced = place !== undefined;
  useCloseKeys(phase !== 'closing', onClose);
  // The second half of a double click falls on what the first has opened.
  const isLater = ({ timeStamp }: { timeStamp: number }) => timeStamp - openedAt > doubleClickMs;
  const leave = useEffectEvent((event: Event) => {
    if (isLater(event) && !movesView(event) && !dialog.current?.contains(event.target as Node)) onClose();
  });
  // The canvas around it goes on as ever: a press there closes it, and takes hold of a card as well.
  const isBesideCanvas = isPlaced && phase !== 'closing';
  useEffect(
    () =>
      isBesideCanvas
        ? hear(window, { pointerdown: leave, drop: leave, mousedown: keepFocus }, { capture: true })
        : undefined,
    [isBesideCanvas],
  );
  const endAtCard = useEffectEvent(() => {
    if (isBesideCanvas) onClose();
  });
  useEffect(() => {
    if (isSaved) endAtCard();
  }, [isSaved]);
  useEffect(() => {
    // Not on the first button: its frame would stand out beside the picture.
    if (!dialog.current?.contains(document.activeElement)) dialog.current?.focus({ preventScroll: true });
  }, []);
  return (
    <div
      className={`veil viewer-veil ${isPlaced ? 'is-clear' : ''}`}
      onPointerDown={(event) => dismissOnBackdrop(event, onClose, isLater(event))}
    >
      <div
        ref={dialog}
        role="dialog"
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
        className={`viewer artifact-dialog ${maximized ? 'is-maximized' : ''}`}
        style={place}
        onKeyDown={goBackInside}
        onContextMenu={onContextMenu}
      >
        <header className="viewer__head">
          <h2 className="cut" lang={textLanguage(title)}>
            {title}
          </h2>
          <span className="note" role="status">
            {outcome}
          </span>
          <IconButton
            icon={maximized ? 'collapse' : 'expand'}
            label={t(maximized ? 'artifact.restoreViewer' : 'artifact.maximizeViewer')}
            // Whoever writes goes on writing.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => setMaximized(!maximized)}
          />
          <IconButton icon="close" label={t('artifact.closePreview')} onClick={onClose} />
        </header>
        {children}
      </div>
    </div>
  );
}

/** Whoever only looks elsewhere goes on writing. */
const movesView = (event: Event) =>
  event instanceof MouseEvent &&
  (event.button === 1 ||
    (event.target instanceof Element && event.target.closest('.stage-views button:not([aria-pressed])') !== null));

function keepFocus(event: Event): void {
  if (movesView(event)) event.preventDefault();
}

function useCloseKeys(enabled: boolean, onClose: () => void): void {
  const keydown = useEffectEvent((event: globalThis.KeyboardEvent) => {
    // The Escape that gives up a word of an input method belongs to that word.
    if (event.isComposing || !isPreviewCloseKey(event) || isTakenKey(event)) return;
    // Otherwise the space bar would also press the focused button.
    event.preventDefault();
    onClose();
  });
  useEffect(() => (enabled ? hear(window, { keydown }) : undefined), [enabled]);
}

/** Keeps the focus in the dialog: from the frame itself, where it begins, Shift+Tab would leave for the page behind. */
function goBackInside(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab' || !event.shiftKey || event.target !== event.currentTarget) return;
  event.preventDefault();
  [...event.currentTarget.querySelectorAll<HTMLElement>(focusableSelector)].at(-1)?.focus();
}
