/** How many entries undo keeps of the user, and as many of the agent. */
export const entriesOfEach = 30;

/** What the ids of the entries begin with that undo has for the work of the agent. */
export const agentsEntryPrefix = 'agent:';

export const isAgentsEntry = (entryId: string): boolean => entryId.startsWith(agentsEntryPrefix);
