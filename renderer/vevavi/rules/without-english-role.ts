/** The graph view calls cards and relations "node" and "edge" in every language. Their names and descriptions say more. */
export const withoutEnglishRole = { 'aria-roledescription': undefined } as const;
