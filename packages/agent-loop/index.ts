/**
 * An agent loop as a library. It knows nothing of the application around it and reads no environment variable: folders,
 * options and credentials come in as arguments. The memory extension is a file of its own and loaded by path.
 */
export * from './agent-session.js';
export * from './agent-tool.js';
export * from './assistant-message-stream.js';
export * from './extension.js';
export * from './file-tools/bash-tool.js';
export * from './file-tools/edit-tool.js';
export * from './file-tools/find-tool.js';
export * from './file-tools/ls-tool.js';
export * from './file-tools/read-tool.js';
export * from './file-tools/truncate-head.js';
export * from './file-tools/write-tool.js';
export * from './load-skills.js';
export * from './loop-settings.js';
export type * from './memory-extension.js';
export * from './messages.js';
export * from './model.js';
export * from './model-runtime.js';
export { newAssistantMessage } from './protocols/assistant-message.js';
export * from './protocols/stream-anthropic-messages.js';
export * from './protocols/stream-openai-completions.js';
export * from './resource-loader.js';
export * from './session-manager.js';
export * from './transcript.js';
export * from './transcript-lines.js';
