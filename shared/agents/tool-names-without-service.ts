/**
 * These tools of the agents need services that the runtime does not have yet, and neither a model nor a user must be
 * promised what can only fail. Whoever builds such a service takes its tools out here.
 */
export const toolNamesWithoutService: ReadonlySet<string> = new Set(['image_inspect']);
