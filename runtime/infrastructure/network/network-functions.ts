/** The platform's `fetch` fits, and so does that of the desktop shell and of the local services. */
export type FetchFunction = (url: string | URL, options?: RequestInit) => Promise<Response>;

/** Gives every address of the name. */
export type ResolveHost = (hostname: string) => Promise<string[]>;
