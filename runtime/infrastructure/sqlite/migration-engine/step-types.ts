/** What a step reports about itself; it ends up as JSON in the journal and in the host's upgrade record. */
export type MigrationFindings = Readonly<Record<string, unknown>>;
