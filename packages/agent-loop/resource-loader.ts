/*
 * Imports the extension modules at the configured paths and collects the tools and handlers that
 * each one registers. `reload` takes the paths one after the other through `#load`, turns a
 * failure into an entry of `errors` and publishes both lists at the end. Until the first `reload`
 * has finished, both lists are empty.
 */
import { isAbsolute, relative, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { AgentTool } from './agent-tool.js';
import { errorText } from './error-text.js';
import type { BeforeAgentStartHandler, Extension, LoadedExtension } from './extension.js';
import type { LoopSettings } from './loop-settings.js';

export interface ResourceLoaderOptions {
  cwd: string;
  agentDir: string;
  settings: LoopSettings;
  extensionPaths: string[];
  /** Handed to every extension. */
  extensionOptions?: Record<string, unknown>;
  /** Called with what was loaded; its answer takes the place. */
  overrideExtensions?: (extensions: LoadedExtension[]) => LoadedExtension[];
  systemPrompt: string;
}

/** What a session gets besides its own tools: the system prompt and the extensions. */
export class ResourceLoader {
  readonly #options: ResourceLoaderOptions;
  #extensions: readonly LoadedExtension[] = [];
  #errors: readonly { path: string; error: string }[] = [];

  constructor(options: ResourceLoaderOptions) {
    this.#options = options;
  }

  get systemPrompt(): string {
    return this.#options.systemPrompt;
  }

  get extensions(): readonly LoadedExtension[] {
    return this.#extensions;
  }

  get errors(): readonly { path: string; error: string }[] {
    return this.#errors;
  }

  /** An extension that cannot be loaded is left out and named in `errors`. */
  async reload(): Promise<void> {
    const extensions: LoadedExtension[] = [];
    const errors: { path: string; error: string }[] = [];
    for (const path of this.#options.extensionPaths) {
      try {
        extensions.push(await this.#load(path));
      } catch (error) {
        errors.push({ path, error: errorText(error) });
      }
    }
    // The fields are replaced only after all paths were tried, so readers see the former result
    // while a reload runs. If the override throws, both keep their old lists.
    this.#extensions = this.#options.overrideExtensions?.(extensions) ?? extensions;
    this.#errors = errors;
  }

  async #load(path: string): Promise<LoadedExtension> {
    const { cwd, agentDir, settings, extensionOptions = {} } = this.#options;
    const resolvedPath = resolve(cwd, path);
    const fromProject = relative(cwd, resolvedPath);
    // With the cwd `/work/app`, `../x.mjs` lies outside, but `..x/y.mjs` lies inside: the dots
    // must be a whole path segment. On Windows `relative` answers an absolute path for another
    // drive.
    const inProject = !/^\.\.(?:[\\/]|$)/.test(fromProject) && !isAbsolute(fromProject);
    // Must come before the import, which already runs the module's top-level code.
    if (inProject && !settings.projectTrusted) throw new Error('The project is not trusted, so its code is not run');

    const module: { default?: unknown } = await import(/* @vite-ignore */ pathToFileURL(resolvedPath).href);
    if (typeof module.default !== 'function') throw new Error('An extension exports a function as its default');
    const tools = new Map<string, AgentTool>();
    const handlers = new Map<string, BeforeAgentStartHandler[]>();
    await (module.default as Extension)({
      cwd,
      agentDir,
      options: extensionOptions,
      // A second tool of the same name replaces the first, while handlers of one event add up in
      // the order of their registration.
      registerTool: (tool) => tools.set(tool.name, tool),
      on: (event, handler) => handlers.set(event, [...(handlers.get(event) ?? []), handler]),
    });
    return { path, resolvedPath, tools, handlers };
  }
}
