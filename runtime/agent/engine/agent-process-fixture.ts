import { onTestFinished } from 'vitest';
import { type LocalServices, startLocalServices } from '../../../packages/local-services/index.js';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import { openDataRoot } from '../../start-up/runtime-process-fixture.js';

/** For tests: the built runtime with a project in front, and somebody signed in to the local services. */
export async function openAgentProcess() {
  const services = await startLocalServices({ anyPort: true });
  onTestFinished(() => services.close());
  const dataRoot = openDataRoot();
  const start = async () => {
    const runtime = dataRoot.start(() => credentialOf(services));
    await runtime.ready;
    return runtime;
  };
  let runtime = await start();
  const { sessionId = '' } = await runtime.send({ type: 'project.create', name: 'Film' });

  type Command = Exclude<RuntimeCommand, { type: 'bootstrap' }>;
  const send = (command: Command) => runtime.send(command);
  const snapshot = () => runtime.snapshot();
  return {
    ...{ services, sessionId, send, snapshot },
    say: (prompt: string) => send({ type: 'agent.run', sessionId, prompt }),
    /** As soon as the state is as the test wants it. */
    async once<T>(look: (state: AppSnapshot) => T | undefined | false): Promise<T> {
      for (;;) {
        const found = look(await snapshot());
        if (found !== undefined && found !== false) return found;
      }
    },
    /** As the power cut does it. */
    async restart() {
      runtime.child.kill();
      await runtime.exit;
      runtime = await start();
    },
  };
}

/** The newest run of the conversation in front. */
export const lastRun = ({ activeSession }: AppSnapshot): AgentRun | undefined => activeSession?.runs.at(-1);

async function credentialOf({ addresses, signIn }: LocalServices) {
  const { access_token: accessToken, expires_in } = await signIn();
  return { ok: true, ...addresses, accessToken, expiresAt: Date.now() + expires_in * 1_000 };
}
