type Listeners = { [Type in keyof WindowEventMap]?: (event: WindowEventMap[Type]) => void };

/** Listens to the window or to an element, if it is there. Answers how to stop. */
export function hear(
  target: EventTarget | null | undefined,
  listeners: Listeners,
  options?: Omit<AddEventListenerOptions, 'signal'>,
): () => void {
  const listening = new AbortController();
  for (const [type, listener] of Object.entries(listeners)) {
    target?.addEventListener(type, listener as EventListener, { ...options, signal: listening.signal });
  }
  return () => listening.abort();
}
