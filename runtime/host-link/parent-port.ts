/** The one channel to the desktop host. Messages are plain records and may hold bytes. */
export interface ParentPort {
  postMessage(message: object): void;
  on(event: 'message', listener: (message: unknown) => void): void;
}

/** Whoever asks the host is offered each of its messages until one recognises its answer. */
export interface HostAnswerClient {
  /** True: the message was an answer for this client and goes no further. */
  accept(message: unknown): boolean;
}

export function requireParentPort(): ParentPort {
  const send = process.send?.bind(process);
  if (!send) throw new Error("The Agent Runtime must be started by the desktop shell's utility process");
  return {
    // When the host has gone nobody is left to read the message, and this process is about to end as well.
    postMessage: (message) => void send(message, undefined, undefined, () => {}),
    on: (event, listener) => void process.on(event, listener),
  };
}
