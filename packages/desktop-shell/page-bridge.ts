/** The free variable `pageBridge` of a bridge script. That script runs in each page before its content. */
export interface PageBridge {
  /** Gives the page's scripts an object under this global name. */
  expose(name: string, value: object): void;
  /** Settles with the handler's result, or fails with its message. Arguments and results travel as JSON. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  subscribe(channel: string, listener: (payload: unknown) => void): () => void;
  /** Where a dropped or chosen file lies; '' for a file that the page made. */
  filePath(file: unknown): Promise<string>;
}
