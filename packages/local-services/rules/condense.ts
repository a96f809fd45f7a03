/** The earlier part of a conversation, which the agent wants to keep only in short. */
const conversation = /<conversation>\s*(.*)\s*<\/conversation>/s;
const summaryBefore = /<summary>\s*(.*?)\s*<\/summary>/s;
const userMessages = /^\[user\]\n(.*)/gm;
const longestLine = 300;

/** The first line of each message of the user; `undefined` when the text asks for something else. */
export function condense(text: string): string | undefined {
  const said = conversation.exec(text)?.[1];
  if (said === undefined) return undefined;
  const wishes = [...said.matchAll(userMessages)].map(([, line = '']) => `- ${line.slice(0, longestLine)}`);
  return [summaryBefore.exec(text)?.[1] ?? '## Goal and instructions', ...wishes].join('\n');
}
