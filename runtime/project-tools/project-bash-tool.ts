/*
 * Adapts the general bash tool to an executor supplied by the caller. A call's command, time limit
 * and abort signal go into one `ProjectBashRequest`; the exit code and output come back through
 * the operations that the bash tool expects. Progress takes a separate way, from `onOutput` to the
 * call's `onUpdate`.
 */
import type { AgentTool } from '../../packages/agent-loop/agent-tool.js';
import { createBashToolDefinition } from '../../packages/agent-loop/file-tools/bash-tool.js';
import { showOutput } from './show-output.js';
import { toolForEachCall } from './tool-for-each-call.js';

export interface ProjectBashRequest {
  toolCallId: string;
  command: string;
  timeoutMs?: number;
  signal?: AbortSignal;
  onOutput(output: string): void;
}

export interface ProjectBashResult {
  exitCode: number;
  output: string;
}

export type ExecuteProjectBash = (request: ProjectBashRequest) => Promise<ProjectBashResult>;

/** `bash` for the agent. It starts nothing itself: each command goes to `executeProjectBash`, which fails with it. */
export function createProjectBashToolDefinition(
  projectRoot: string,
  executeProjectBash: ExecuteProjectBash,
): AgentTool {
  // The id and `onUpdate` belong to a single call, so the definition is built around them each
  // time.
  const tool = toolForEachCall(({ toolCallId, onUpdate }) =>
    createBashToolDefinition(projectRoot, {
      operations: {
        // The working folder is ignored, as a request has no field for it.
        async exec(command, _cwd, { timeout, signal, onData }) {
          // A call that is already cancelled never reaches the executor.
          signal?.throwIfAborted();
          // Seconds become milliseconds, 30 to 30,000; without a timeout the field is absent, not
          // undefined.
          const { exitCode, output } = await executeProjectBash({
            toolCallId,
            command,
            ...(timeout !== undefined && { timeoutMs: timeout * 1_000 }),
            ...(signal && { signal }),
            onOutput: showOutput(onUpdate),
          });
          // The result's output is passed on in one piece, after the executor has finished.
          if (output) onData(Buffer.from(output));
          return { exitCode };
        },
      },
    }),
  );
  // The description must follow the spread, or the general tool's own would replace it.
  return {
    ...tool,
    description:
      'Run commands in the current Project through the restricted Ambrel Shell. For deterministic local image, video, audio, format, metadata, resize, crop, compression, transcode, or frame-extraction work, consult local-media-toolchain before choosing commands and flags. The Shell can read and write Project files and access the public internet. Local/private networking, Host paths outside the Project, credentials, automation, and system installers are unavailable. Commands default to 30 seconds and may run for at most 120 seconds.',
  };
}
