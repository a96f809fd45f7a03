import type { Task, TaskEvent } from './task.js';

/** The model's names of the tools that the rules know how to use. What they take, each request says anew. */
export const tools = {
  ask: 'request_user_interaction',
  createCard: 'vevavi_create_node',
  fillCard: 'vevavi_fill_node_text',
  connect: 'vevavi_connect',
  inspect: 'vevavi_inspect',
  move: 'vevavi_move_nodes',
  resize: 'vevavi_resize_node',
  generate: 'ambrel_cli',
  findMusic: 'music_search',
  useMusic: 'music_use',
  publish: 'project_file_publish',
  keep: 'asset_catalog_collect',
  place: 'vevavi_asset_project',
  takeInSkill: 'custom_skill_intake',
} as const;

export const isKnownTool = (name: string): boolean => Object.values<string>(tools).includes(name);

export interface ToolResult {
  arguments: Record<string, unknown>;
  result: Record<string, unknown>;
  text: string;
}

/** The calls of the tool that worked, in order. */
export const resultsOf = ({ events }: { events: readonly TaskEvent[] }, tool: string): ToolResult[] =>
  events.flatMap((event) =>
    'call' in event && event.call.name === tool && event.result
      ? [{ arguments: event.call.arguments, result: event.result, text: event.text }]
      : [],
  );

/** The task from the last working call of the tool on. */
export const sinceLast = (task: Task, tool: string): Task => ({
  ...task,
  events: task.events.slice(
    task.events.findLastIndex((event) => 'call' in event && event.call.name === tool && event.result) + 1,
  ),
});
