/*
 * Checks which cards a tool call counts as working on, including calls with malformed arguments or
 * unknown tool names, which must give fewer ids or none instead of an error.
 */
import { expect, it } from 'vitest';
import { vevaviToolWorkNodeIds } from './vevavi-tool-node-association.js';

// The name 'constructor' is there because plain objects inherit such a property: a careless lookup
// by name would find it.
it.each<[string, unknown, string[]]>([
  ['vevavi_inspect', { nodeIds: ['a', ' ', 3, ['b'], 'b', 'a'] }, ['a', 'b']],
  ['vevavi_create_node', { sourceNodeIds: ['a'], nodeIds: ['b'] }, ['a']],
  ['vevavi_update_nodes', { updates: [{ nodeId: 'a' }, null, { nodeId: '' }, 'b'] }, ['a']],
  ['vevavi_fill_node_text', { sourceNodeIds: ['a'] }, ['scoped']],
  ['ambrel_cli', { sourceNodeIds: ['a'], targetNodeId: 'b' }, ['b']],
  [
    'vevavi_connect',
    {
      relations: [
        { source: 'a', target: 'b' },
        { source: 'b', target: 'c' },
      ],
    },
    ['a', 'b', 'c'],
  ],
  ['vevavi_resize_node', { nodeId: 'a' }, ['a']],
  ['vevavi_move_nodes', { positions: { nodeId: 'a' } }, []],
  ['vevavi_delete_nodes', 'nothing', []],
  ['music_use', { targetNodeId: 'a' }, []],
  ['constructor', {}, []],
])('%s with %j works on %j', (name, args, nodeIds) => {
  // Every row runs with the target 'scoped', which appears only where the tool uses a target and
  // the arguments name none.
  expect(vevaviToolWorkNodeIds({ nodeWork: { targetNodeId: 'scoped' } }, name, args)).toEqual(nodeIds);
});
