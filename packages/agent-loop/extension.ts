import type { AgentTool } from './agent-tool.js';

export interface BeforeAgentStartEvent {
  type: 'before_agent_start';
  prompt: string;
  systemPrompt: string;
}

/** May answer, also later, `{ systemPrompt: string }`, which then holds for this prompt. */
export type BeforeAgentStartHandler = (event: BeforeAgentStartEvent) => unknown;

/** What an extension is given to work with. */
export interface ExtensionHost {
  cwd: string;
  agentDir: string;
  options: Readonly<Record<string, unknown>>;
  registerTool(tool: AgentTool): void;
  on(event: 'before_agent_start', handler: BeforeAgentStartHandler): void;
}

/** An extension file's default export. */
export type Extension = (host: ExtensionHost) => void | Promise<void>;

export interface LoadedExtension {
  path: string;
  resolvedPath: string;
  tools: ReadonlyMap<string, AgentTool>;
  handlers: ReadonlyMap<string, readonly BeforeAgentStartHandler[]>;
}

/** Lets every handler see the system prompt as the one before it left it. */
export async function systemPromptAtStart(
  extensions: readonly LoadedExtension[],
  prompt: string,
  systemPrompt: string,
): Promise<string> {
  let current = systemPrompt;
  for (const handler of extensions.flatMap(({ handlers }) => handlers.get('before_agent_start') ?? [])) {
    const answer = await handler({ type: 'before_agent_start', prompt, systemPrompt: current });
    if (typeof answer === 'object' && answer !== null && 'systemPrompt' in answer) {
      if (typeof answer.systemPrompt === 'string') current = answer.systemPrompt;
    }
  }
  return current;
}
