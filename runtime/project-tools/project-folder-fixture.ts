import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { onTestFinished } from 'vitest';
import type { AgentTool } from '../../packages/agent-loop/agent-tool.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { type ConversationCopy, persistedConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';

export const englishCopy: ConversationCopy = (...copy) => persistedConversationCopy('en-US', ...copy);

/** For tests: a project beside a folder that is none of the agent's business. They go with the test. */
export function makeProjectFolder(files: Record<string, string | Uint8Array> = {}) {
  const folder = temporaryFolder();
  const projectRoot = join(folder, 'project');
  const outside = join(folder, 'outside');
  const put = (path: string, content: string | Uint8Array = '') => {
    mkdirSync(dirname(join(projectRoot, path)), { recursive: true });
    writeFileSync(join(projectRoot, path), content);
  };
  mkdirSync(projectRoot);
  mkdirSync(outside);
  writeFileSync(join(outside, 'file.txt'), 'secret');
  for (const [path, content] of Object.entries(files)) put(path, content);
  return {
    projectRoot,
    outside,
    put,
    link: (path: string, target: string) => symlinkSync(target, join(projectRoot, path)),
  };
}

/** Calls a tool as the model does and gives the text that it would read. */
export async function callTool(tools: readonly AgentTool[], name: string, args: object, signal?: AbortSignal) {
  const { content } = await tools.find((tool) => tool.name === name)!.execute('call', args, signal);
  return content.map((part) => (part.type === 'text' ? part.text : `[${part.mimeType}]`)).join('\n');
}

/** Puts a link in the place of a folder and takes it away again, a thousand times a second, until the test ends. */
export async function keepSwapping(folder: string, linkTarget: string): Promise<void> {
  symlinkSync(linkTarget, `${folder}.link`);
  const swap = `
    const { renameSync, rmSync } = require('node:fs');
    const { workerData: folder, parentPort } = require('node:worker_threads');
    const move = (from, to) => {
      for (;;) {
        try {
          return renameSync(from, to);
        } catch {
          // Whoever found no folder there has made a new one.
          try { rmSync(to, { recursive: true, force: true }); } catch {}
        }
      }
    };
    const pause = () => {
      for (const end = performance.now() + Math.random() / 2; performance.now() < end; );
    };
    parentPort.postMessage('ready');
    for (;;) {
      move(folder, folder + '.real');
      move(folder + '.link', folder);
      pause();
      move(folder, folder + '.link');
      move(folder + '.real', folder);
      pause();
    }`;
  const worker = new Worker(swap, { eval: true, workerData: folder });
  onTestFinished(async () => void (await worker.terminate()));
  await new Promise((resolve) => worker.once('message', resolve));
}
