import type { PageMessage } from './page-messages.js';

/** Tells what the debugging protocol has no events for. Travels to the page as text and may use nothing from outside. */
export function reportWindowState(post: (message: PageMessage) => void): void {
  const QUIET_MS = 150; // while the user still drags the frame, a correction would fight with the hand
  let timer: ReturnType<typeof setTimeout>;
  addEventListener('resize', () => {
    clearTimeout(timer);
    timer = setTimeout(() => post({ kind: 'resized' }), QUIET_MS);
  });
  // Nothing tells of a mere move. The pointer comes back from the frame afterwards, or another window gets the focus.
  let place = `${screenX},${screenY}`;
  const reportMove = () => {
    if (place === `${screenX},${screenY}`) return;
    place = `${screenX},${screenY}`;
    post({ kind: 'moved' });
  };
  addEventListener('pointerover', ({ relatedTarget }) => relatedTarget === null && reportMove());
  addEventListener('blur', reportMove);
  addEventListener('focus', reportMove);
  const reportFocus = () => document.hasFocus() && post({ kind: 'focused' });
  addEventListener('focus', reportFocus);
  reportFocus();
  document.addEventListener('visibilitychange', () => post({ kind: 'hidden', hidden: document.hidden }));
}
