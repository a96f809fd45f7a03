/*
 * Makes each control operation a POST to its own path below the control address, with the
 * arguments as a JSON list. Arguments and results both pass through the control messages, so bytes
 * survive the trip and arrive as a `Buffer`.
 */
import { readControlMessage, writeControlMessage } from './control-messages.js';
import type { LocalServicesControl } from './local-services.js';

/** The control of services that run in another process, which has printed this address. */
export function controlLocalServices(controlUrl: string): LocalServicesControl {
  const call =
    <Name extends keyof LocalServicesControl>(name: Name) =>
    async (
      ...args: Parameters<LocalServicesControl[Name]>
    ): Promise<Awaited<ReturnType<LocalServicesControl[Name]>>> => {
      const response = await fetch(`${controlUrl}/${name}`, {
        method: 'POST',
        body: writeControlMessage(args),
      });
      // Read before the status is checked, because a refusal carries its reason as plain text.
      const text = await response.text();
      if (!response.ok) throw new Error(`The local services refused "${name}": ${text}`);
      return readControlMessage(text) as Awaited<ReturnType<LocalServicesControl[Name]>>;
    };
  return {
    script: call('script'),
    requests: call('requests'),
    setAccount: call('setAccount'),
    signIn: call('signIn'),
    publishPackage: call('publishPackage'),
    reset: call('reset'),
  };
}
