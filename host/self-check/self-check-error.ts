/** What did not work when the application checked itself. */
export class SelfCheckError extends Error {}
