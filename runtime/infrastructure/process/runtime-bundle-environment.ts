import { fetchThroughProxyOption } from './programs-in-the-sandbox.js';
import type { SandboxRunnerRequest } from './sandbox-runner.js';

/** The variables of the runtimes that a command uses. Its own may repeat them, but not say otherwise. */
export function runtimeBundleEnvironment(
  { runtimeBundles, environment }: Pick<SandboxRunnerRequest, 'runtimeBundles' | 'environment'>,
  { ignoreCase = false } = {},
): Record<string, string> {
  const comparable = (name: string) => (ignoreCase ? name.toLowerCase() : name);
  const own = new Map(Object.entries(environment).map(([name, value]) => [comparable(name), value]));
  const variables: Record<string, string> = {};
  for (const { id, environment: wanted } of runtimeBundles) {
    for (const [name, value] of Object.entries(wanted)) {
      if ((own.get(comparable(name)) ?? value) !== value) {
        throw new Error(`Sandbox request cannot override Runtime bundle ${id} environment variable ${name}`);
      }
      variables[name] = value;
    }
  }
  return variables;
}

/** All variables of a command on systems where its network is a proxy. */
export function commandEnvironment(request: SandboxRunnerRequest): Record<string, string> {
  const environment = { ...runtimeBundleEnvironment(request), ...request.environment };
  if (!request.networkAccess || request.networkProxyPort === undefined) return environment;
  const options = [environment.NODE_OPTIONS, fetchThroughProxyOption].filter(Boolean);
  return { ...environment, NODE_OPTIONS: options.join(' ') };
}
