export const projectShellLimits = {
  maxCommandLength: 12_000,
  maxOutputBytes: 128 * 1024,
  defaultTimeoutMs: 30_000,
  maxTimeoutMs: 120_000,
} as const;

/** The command as it will run. Refuses what can only do harm, in time that grows with its length alone. */
export function validateProjectShellCommand(command: string): string {
  const trimmed = command.trim();
  if (!trimmed || trimmed.length > projectShellLimits.maxCommandLength || trimmed.includes('\0')) {
    throw new Error('Shell command is empty or too long');
  }
  if (isDangerous(trimmed.replace(/\s+/g, ' ').toLowerCase())) {
    throw new Error(
      'Shell command triggered Host safety protection; narrow the scope or use an explicit project-relative path',
    );
  }
  return trimmed;
}

const forbiddenProgram = /(?:^|[;&|] ?)(?:sudo|shutdown|reboot|halt|launchctl|diskutil)\b/;
const forkBomb = /:\(\) ?\{ ?:\|: ?& ?\} ?;/;

/** Takes the command in lower case and with single blanks. */
function isDangerous(command: string): boolean {
  return (
    forbiddenProgram.test(command) ||
    forkBomb.test(command) ||
    command.split(/[;&|]/).some((simple) => removesEverything(simple) || writesToDevice(simple))
  );
}

function removesEverything(command: string): boolean {
  const operands = after(command, /\brm /);
  if (operands === undefined) return false;
  const unguarded = after(operands, /--no-preserve-root/);
  // The letters behind one dash. Each is looked at once.
  const cluster = [...operands.matchAll(/-[a-z]*/g)].find(([word]) => word.includes('r') && word.includes('f'));
  const rest = [unguarded, cluster && operands.slice(endOfForcedRemoval(cluster))].filter((text) => text !== undefined);
  return rest.some((text) => / \/(?: |$)/.test(text));
}

/** Where the operands may begin: behind the second of the letters `r` and `f`. */
function endOfForcedRemoval({ 0: text, index }: RegExpExecArray): number {
  return index + Math.max(text.indexOf('r'), text.indexOf('f')) + 1;
}

function writesToDevice(command: string): boolean {
  const operands = after(command, /\bdd /);
  return operands !== undefined && /\bof=\/dev\//.test(operands);
}

/** What follows the first match. */
function after(text: string, pattern: RegExp): string | undefined {
  const match = pattern.exec(text);
  return match ? text.slice(match.index + match[0].length) : undefined;
}
