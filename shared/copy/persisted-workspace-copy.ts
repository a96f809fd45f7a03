import { type CopyValues, interpolateMessage } from './interpolate-message.js';
import { type AppLocale, DEFAULT_LOCALE } from './locale.js';
import { workspaceCopyEnUs } from './workspace-copy-en-us.js';
import { workspaceCopyZhCn } from './workspace-copy-zh-cn.js';

export type PersistedWorkspaceCopyKey = keyof typeof workspaceCopyEnUs;

/** A lookup that is bound to the current locale, which it reads at each call. */
export type WorkspaceCopy = (key: PersistedWorkspaceCopyKey, values?: CopyValues) => string;

const templates = { 'en-US': workspaceCopyEnUs, 'zh-CN': workspaceCopyZhCn };

/** The titles, badges, descriptions and undo reasons that the runtime writes into projects, canvases and assets. */
export function persistedWorkspaceCopy(locale: AppLocale, key: PersistedWorkspaceCopyKey, values?: CopyValues): string {
  return interpolateMessage(templates[locale][key], values);
}

export const defaultPersistedWorkspaceCopy: WorkspaceCopy = (key, values) =>
  persistedWorkspaceCopy(DEFAULT_LOCALE, key, values);
