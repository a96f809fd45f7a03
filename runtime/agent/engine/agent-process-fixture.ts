import { existsSync, mkdirSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished } from 'vitest';
import { type LocalServices, startLocalServices } from '../../../packages/local-services/index.js';
import type { AgentRun, InteractionRequest } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import type { RuntimeEvent } from '../../../shared/contracts/runtime-messages.js';
import { notSignedIn, openDataRoot, startRuntime } from '../../start-up/runtime-process-fixture.js';
import { memoryExtensionPath } from '../tools/memory-extension-tools.js';

/** The built one. */
const memoryExtension = fileURLToPath(new URL('../../../packages/agent-loop/memory-extension.ts', import.meta.url));

/** For tests: the built runtime with a project in front, and somebody signed in to the local services. */
export async function openAgentProcess() {
  const services = await startLocalServices({ anyPort: true });
  onTestFinished(() => services.close());
  const { folder, launchArguments } = openDataRoot();
  let signedIn = Promise.resolve();
  let letSignIn = () => {};
  let isSignedOut = false;
  const start = async () => {
    const runtime = startRuntime(launchArguments.with(1, applicationIn(folder)), () =>
      signedIn.then<object>(() => (isSignedOut ? notSignedIn() : credentialOf(services))),
    );
    await runtime.ready;
    return runtime;
  };
  let runtime = await start();
  const { sessionId = '' } = await runtime.send({ type: 'project.create', name: 'Film' });

  const send = (command: Exclude<RuntimeCommand, { type: 'bootstrap' }>) => runtime.send(command);
  const snapshot = () => runtime.snapshot();
  return {
    services,
    sessionId,
    send,
    snapshot,
    /** Lets whoever asks for the user's sign-in wait until `letSignIn`. */
    holdSignIn() {
      signedIn = new Promise((resolve) => {
        letSignIn = resolve;
      });
    },
    letSignIn: () => letSignIn(),
    signOut() {
      isSignedOut = true;
    },
    signIn() {
      isSignedOut = false;
    },
    say: (prompt: string) => send({ type: 'agent.run', sessionId, prompt }),
    tell: (run: AgentRun, content: string) => send({ type: 'agent.input', sessionId, runId: run.id, content }),
    resume: (run: AgentRun) => send({ type: 'agent.resume', sessionId, runId: run.id }),
    stop: (run: AgentRun) => send({ type: 'agent.cancel', sessionId, runId: run.id }),
    /** Accepts a form as the agent has filled it in. */
    submit({ id: runId, approval }: AgentRun, executionMode?: 'manual' | 'automatic') {
      const { id: approvalId, revision: expectedRevision } = approval!;
      const { steps } = approval!.input as InteractionRequest;
      const fields = steps.flatMap((step) => (step.fields ?? []).map(({ id, value }) => [`${step.id}.${id}`, value]));
      const interactionResponse = { source: 'form', values: Object.fromEntries(fields), executionMode } as const;
      const answer = { decision: 'allow_once', interactionResponse } as const;
      return send({ type: 'approval.respond', sessionId, runId, approvalId, expectedRevision, ...answer });
    },
    /** Resolves when pages show this text of the agent. */
    shown: (text: string) =>
      new Promise<void>((resolve) => {
        runtime.child.on('message', (message) => {
          const event = message as RuntimeEvent;
          if (event.type !== 'agent.activity') return;
          const { content, output } = event.activity;
          if ([content, output?.trim()].includes(text)) resolve();
        });
      }),
    /** Resolves when pages hear that the tool has ended which the run asked about. */
    shownEnd: ({ approval }: AgentRun) =>
      new Promise<void>((resolve) => {
        runtime.child.on('message', (message) => {
          const event = message as RuntimeEvent;
          const activities = event.type === 'snapshot.changed' ? event.snapshot.activeSession?.agentActivity : [];
          const tool = activities?.find(({ id }) => id === `tool:${approval?.toolCallId}`);
          if (tool && tool.status !== 'running') resolve();
        });
      }),
    /** Resolves as soon as the state is as the test wants it. */
    async once<T>(look: (state: AppSnapshot) => T | undefined | false | Promise<T | false>): Promise<T> {
      for (;;) {
        const found = await look(await snapshot());
        if (found !== undefined && found !== false) return found;
      }
    },
    /** Starts again after a power cut, or after the user has closed the application. */
    async restart(how: 'killed' | 'closed' = 'killed') {
      if (how === 'killed') runtime.child.kill();
      else runtime.post({ kind: 'runtime.control.shutdown' });
      await runtime.exit;
      runtime = await start();
    },
  };
}

/** Somebody may build `out/` anew while tests run, so the runtime gets a folder of its own for the application's files. */
function applicationIn(folder: string): string {
  const path = memoryExtensionPath(join(folder, 'application'));
  if (!existsSync(path)) {
    mkdirSync(dirname(path), { recursive: true });
    symlinkSync(memoryExtension, path);
  }
  return join(folder, 'application');
}

/** The newest run of the conversation in front. */
export const lastRun = ({ activeSession }: AppSnapshot): AgentRun | undefined => activeSession?.runs[0];

/** A credential so short that the runtime asks for another one each time. */
async function credentialOf({ addresses, signIn }: LocalServices) {
  const { access_token: accessToken } = await signIn();
  return { ok: true, ...addresses, accessToken, expiresAt: Date.now() + 60_000 };
}
