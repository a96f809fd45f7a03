/** How many entries undo keeps of the user, and as many of the agent. */
export const entriesOfEach = 30;

/** What the ids of the entries begin with that undo has for the work of the agent. */
export const agentsEntryPrefix = 'agent:';

export const isAgentsEntry = (entryId: string): boolean => entryId.startsWith(agentsEntryPrefix);

/** What the ids of the entries begin with that have brought cards back from the trash. */
export const returnPrefix = 'return:';

/** What the ids of the entries begin with that have brought a painted mask, and the first card that is made with it. */
export const maskPrefix = 'mask:';

/** What the ids of entries end with that undo and redo have moved to the other stack: their own time is that of the move. */
export const endOfMoved = (madeAt: string): string => `~${Date.parse(madeAt)}`;

/** When the change was made for the first time, however often it has been undone and redone since. */
export function madeAt({ id, createdAt }: { id: string; createdAt: string }): string {
  const [, time] = /~(\d+)$/.exec(id) ?? [];
  return time === undefined ? createdAt : new Date(Number(time)).toISOString();
}
