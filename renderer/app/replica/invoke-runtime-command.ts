import type { RuntimeCommandAnswer } from '../../../shared/contracts/desktop.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';

/** The bare sender: no log, no telemetry, no window error. Rejects with the `RuntimeFailure` itself. */
export async function invokeRuntimeCommand<Command extends PageCommand>(
  command: Command,
): Promise<RuntimeCommandAnswer<Command>> {
  const desktop = ambrelDesktop();
  if (!desktop) throw new Error('The desktop bridge is not loaded');
  const result = await desktop.invoke(command);
  if (!result.ok) throw result.failure;
  return result.data as RuntimeCommandAnswer<Command>;
}
