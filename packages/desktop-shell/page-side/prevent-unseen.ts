export type PreventUnseen = (event: Event) => () => boolean;

/**
 * Stops the browser's own reaction, while the page gets the event as if nobody had touched it. The result tells afterwards whether
 * the page has prevented it too. Travels to the page as text and may use nothing from outside.
 */
export function preventUnseen(event: Event): () => boolean {
  event.preventDefault();
  let usedByPage = false;
  Object.defineProperties(event, {
    preventDefault: {
      value: () => {
        usedByPage = true;
      },
    },
    defaultPrevented: { get: () => usedByPage },
  });
  return () => usedByPage;
}
