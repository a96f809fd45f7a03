import { isRecord } from '../../../shared/values/is-record.js';

interface CallArguments {
  args: Record<string, unknown>;
  /** The card that the call writes to, if any. */
  target: string[];
}

/** For each tool, the cards that a call works on. Calls come from a model, and what they hold is not checked yet. */
const workNodes: Readonly<Record<string, (call: CallArguments) => string[]>> = {
  vevavi_inspect: namedNodes,
  vevavi_delete_nodes: namedNodes,
  vevavi_restore_nodes: namedNodes,
  vevavi_layout: namedNodes,
  vevavi_create_node: ({ args }) => texts(args.sourceNodeIds),
  vevavi_update_nodes: ({ args }) => members(args.updates, 'nodeId'),
  vevavi_fill_node_text: sourcesAndTarget,
  project_file_publish: sourcesAndTarget,
  ambrel_cli: sourcesAndTarget,
  vevavi_connect: ({ args }) => members(args.relations, 'source', 'target'),
  vevavi_disconnect: ({ args }) => members(args.relations, 'source', 'target'),
  vevavi_set_current_revision: ({ args }) => texts([args.nodeId]),
  vevavi_resize_node: ({ args }) => texts([args.nodeId]),
  vevavi_move_nodes: ({ args }) => members(args.positions, 'nodeId'),
};

/** The cards that the canvas marks while the call runs. */
export function vevaviToolWorkNodeIds(
  { nodeWork }: { nodeWork?: { targetNodeId: string } },
  toolName: string,
  args: unknown,
): string[] {
  const given = isRecord(args) ? args : {};
  const [target] = texts([given.targetNodeId, nodeWork?.targetNodeId]);
  const nodesOf = Object.hasOwn(workNodes, toolName) ? workNodes[toolName] : undefined;
  return unique(nodesOf?.({ args: given, target: target === undefined ? [] : [target] }) ?? []);
}

/** The cards that a result names. */
export function vevaviToolResultNodeIds(result: unknown): string[] {
  const whole = isRecord(result) ? result : {};
  const details = isRecord(whole.details) ? whole.details : {};
  return unique(
    [whole, details].flatMap(({ nodeId, nodeIds, movedNodeIds }) => [
      ...texts([nodeId]),
      ...texts(nodeIds),
      ...texts(movedNodeIds),
    ]),
  );
}

function namedNodes({ args }: CallArguments): string[] {
  return texts(args.nodeIds);
}

function sourcesAndTarget({ args, target }: CallArguments): string[] {
  return [...texts(args.sourceNodeIds), ...target];
}

function texts(values: unknown): string[] {
  return Array.isArray(values) ? values.filter((value) => typeof value === 'string' && value.trim() !== '') : [];
}

function members(entries: unknown, ...names: string[]): string[] {
  return Array.isArray(entries)
    ? entries.filter(isRecord).flatMap((entry) => texts(names.map((name) => entry[name])))
    : [];
}

const unique = (ids: readonly string[]) => [...new Set(ids)];
