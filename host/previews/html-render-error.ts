/** Written for the agent: its message tells nothing of the host's files. */
export class HtmlRenderError extends Error {}
