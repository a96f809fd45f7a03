/*
 * Keeps one table of the tools that a model can see, with what the rest of the program needs to
 * know of each: a name for its calls, its entry in the settings and the cards it works on. The
 * tools of the loop and of memory are spread in first, then come the others, and the order of the
 * keys is the order shown to the model. The cards functions read arguments that a model wrote, so
 * they go through texts and members, which drop whatever has the wrong type. Names from outside
 * are looked up with agentToolFacts, which can answer undefined.
 */
import { isRecord } from '../values/is-record.js';

/**
 * Chinese comes first and English second in every pair; both are plain strings, so the compiler
 * does not notice when they are swapped.
 */
type Texts = readonly [zhCN: string, enUS: string];

/** What others than the tool itself need to know of it. Nothing may be left out: null says that there is none. */
interface AgentToolFacts {
  /** Names its calls in the conversation. */
  readonly step: Texts;
  /**
   * Null for a tool without an entry in the settings, such as those for memory. The field is
   * required, so whoever adds a tool has to decide.
   */
  readonly settings: ToolInSettings | null;
  /** The cards that a call works on, which the canvas marks meanwhile. */
  readonly cards: ((call: ToolCallArguments) => string[]) | null;
}

/** How the settings list a tool. */
interface ToolInSettings {
  /**
   * Always English. It also serves as the English page text when texts holds the Chinese one
   * alone, as for vevavi_inspect.
   */
  readonly description: string;
  /** What pages say; in English the description, unless given. */
  readonly texts: readonly [zhCN: string, enUS?: string];
  /** `ambrel.NAME` unless given. */
  readonly capability?: string;
  readonly category?: 'Agent Tools' | 'Web interaction';
  readonly approval?: 'user' | 'conditional';
}

/** Arguments that come from a model, and are not checked yet. */
interface ToolCallArguments {
  /**
   * The values are unknown on purpose: a list may arrive as a string, a number or not at all, and
   * each reader has to check before use.
   */
  readonly args: Readonly<Record<string, unknown>>;
  /** The card that the call writes to, if any. */
  readonly target: readonly string[];
}

/**
 * Builds the entry of a plain file tool from its name: read gives the capability agent.read and
 * the description Built-in read Tool. The inner const assertion is needed because the one around
 * loopTools does not reach into the result of a call. Without it the category would widen to
 * string and the texts to an array, and the check against AgentToolFacts would fail.
 */
const fileTool = <Name extends string>(name: Name, step: Texts) => ({
  step,
  settings: {
    description: `Built-in ${name} Tool`,
    texts: [`内置 ${name} 工具`, `Built-in ${name} tool`],
    capability: `agent.${name}`,
    category: 'Agent Tools',
  } as const,
  cards: null,
});

/** Names that every agent loop knows. The host brings its own tool for each. */
export const loopTools = {
  read: fileTool('read', ['读取', 'Read']),
  bash: {
    step: ['运行命令', 'Run a command'],
    settings: {
      description: 'Ambrel restricted Project Shell (only the public internet, and no files outside the Project)',
      texts: ['Ambrel 受限项目 Shell（只能访问公共互联网，无法访问项目之外的文件）'],
      capability: 'system.shell.exec',
      category: 'Agent Tools',
    },
    cards: null,
  },
  edit: fileTool('edit', ['修改', 'Edit']),
  write: fileTool('write', ['写入', 'Write']),
  grep: fileTool('grep', ['搜索内容', 'Search']),
  find: fileTool('find', ['查找文件', 'Find files']),
  ls: fileTool('ls', ['查看文件夹', 'List']),
} as const satisfies Record<string, AgentToolFacts>;

/** Tools that come with the agent loop's extension for memory. */
export const memoryTools = {
  memory_add: { step: ['记住', 'Remember'], settings: null, cards: null },
  memory_replace: { step: ['更新记忆', 'Correct a memory'], settings: null, cards: null },
  memory_remove: { step: ['忘记', 'Forget'], settings: null, cards: null },
  memory_search: { step: ['查找记忆', 'Recall'], settings: null, cards: null },
  session_search: { step: ['查找以前的对话', 'Search conversations'], settings: null, cards: null },
  skill_manage: { step: ['记住做法', 'Remember how to do it'], settings: null, cards: null },
} as const satisfies Record<string, AgentToolFacts>;

/** Every tool that a model may ever see, in the order in which it sees them. No other one reaches it. */
export const agentTools = {
  ...loopTools,
  ...memoryTools,
  shell_exec: {
    step: ['运行命令', 'Run a command'],
    settings: {
      description: 'Run a local command that requires confirmation',
      texts: ['运行需要确认的本地命令'],
      capability: 'system.shell.exec.elevated',
      approval: 'conditional',
    },
    cards: null,
  },
  vevavi_inspect: {
    step: ['查看画布', 'Look at the canvas'],
    settings: { description: 'Inspect the current Vevavi', texts: ['查看当前画布'] },
    cards: namedCards,
  },
  vevavi_rename: {
    step: ['重命名画布', 'Rename the canvas'],
    settings: { description: 'Rename the Vevavi', texts: ['重命名画布'] },
    cards: null,
  },
  vevavi_create_node: {
    step: ['创建节点', 'Create a node'],
    settings: { description: 'Create a Node', texts: ['创建节点', 'Create nodes'] },
    // The node to be created has no card yet, so the cards it is made from are marked instead.
    cards: ({ args }) => texts(args.sourceNodeIds),
  },
  vevavi_update_nodes: {
    step: ['修改节点', 'Change nodes'],
    settings: { description: 'Update Nodes', texts: ['更新节点', 'Update nodes'] },
    // Each update names its own card. Updates for n1 and for the number 7 mark n1 alone.
    cards: ({ args }) => members(args.updates, 'nodeId'),
  },
  vevavi_fill_node_text: { step: ['填写节点', 'Write on a node'], settings: null, cards: targetOrSources },
  vevavi_delete_nodes: {
    step: ['将节点移到回收站', 'Move nodes to the trash'],
    settings: { description: 'Move Nodes to the trash', texts: ['将节点移到回收站', 'Move nodes to trash'] },
    cards: namedCards,
  },
  vevavi_restore_nodes: {
    step: ['恢复节点', 'Restore nodes'],
    settings: { description: 'Restore Nodes', texts: ['恢复节点', 'Restore nodes'] },
    cards: namedCards,
  },
  vevavi_set_current_revision: {
    step: ['切换版本', 'Switch a version'],
    settings: { description: 'Switch an asset revision', texts: ['切换素材版本'] },
    // Wrapping the single ID in a list lets texts do the checking, so a missing ID gives an empty
    // list and not a list with undefined in it.
    cards: ({ args }) => texts([args.nodeId]),
  },
  vevavi_connect: {
    step: ['连接节点', 'Connect nodes'],
    settings: { description: 'Connect Nodes', texts: ['连接节点', 'Connect nodes'] },
    // Both ends of each relation are marked. Relations from a to b and from b to c give a, b, b,
    // c; the repeated card is not removed here.
    cards: ({ args }) => members(args.relations, 'source', 'target'),
  },
  vevavi_disconnect: {
    step: ['断开连线', 'Disconnect nodes'],
    settings: { description: 'Disconnect Nodes', texts: ['断开节点连线', 'Disconnect nodes'] },
    cards: ({ args }) => members(args.relations, 'source', 'target'),
  },
  vevavi_move_nodes: {
    step: ['移动节点', 'Place nodes'],
    settings: { description: 'Move Nodes', texts: ['移动节点', 'Move nodes'] },
    cards: ({ args }) => members(args.positions, 'nodeId'),
  },
  vevavi_resize_node: {
    step: ['调整节点大小', 'Resize a node'],
    settings: { description: 'Resize a Node', texts: ['调整节点大小', 'Resize a node'] },
    cards: ({ args }) => texts([args.nodeId]),
  },
  vevavi_layout: {
    step: ['对齐节点', 'Align nodes'],
    settings: { description: 'Arrange the Vevavi layout', texts: ['整理画布布局'] },
    cards: namedCards,
  },
  material_search: {
    step: ['搜索素材', 'Search materials'],
    settings: { description: 'Search assets', texts: ['搜索素材'] },
    cards: null,
  },
  music_search: {
    step: ['查找音乐', 'Search music'],
    settings: { description: 'Search downloaded music packages', texts: ['搜索已下载的音乐'] },
    cards: null,
  },
  music_use: {
    step: ['使用音乐', 'Use music'],
    settings: { description: 'Add a music-package track to the Vevavi', texts: ['将音乐加入画布'] },
    cards: null,
  },
  asset_catalog_collect: {
    step: ['存入素材库', 'Save to the library'],
    settings: {
      description: 'Collect an asset',
      texts: ['将素材存入素材库', 'Save an asset to the library'],
      approval: 'user',
    },
    cards: null,
  },
  vevavi_asset_project: {
    step: ['放置素材', 'Place a material'],
    settings: { description: 'Add an asset to the Vevavi', texts: ['将素材加入画布'] },
    cards: null,
  },
  project_file_publish: {
    step: ['放置文件', 'Place a file'],
    settings: { description: 'Publish a Project file to the Vevavi', texts: ['将项目文件发布到画布'] },
    cards: targetOrSources,
  },
  custom_skill_intake: { step: ['检查 Skill', 'Check a Skill'], settings: null, cards: null },
  skill_script: {
    step: ['运行 Skill 脚本', 'Run a Skill script'],
    settings: {
      description: 'Use bundled Node or Python to prepare or run a Skill script',
      texts: [
        '用内置的 Node/Python 运行时准备或运行 Skill 脚本',
        'Prepare or run Skill scripts with the bundled Node/Python runtimes',
      ],
      capability: 'skill.script.execute',
      category: 'Agent Tools',
      approval: 'conditional',
    },
    cards: null,
  },
  image_inspect: {
    step: ['查看图片', 'Look at a picture'],
    settings: { description: 'Inspect image content (image Assets only)', texts: ['查看图片内容（仅图片素材）'] },
    cards: null,
  },
  request_user_interaction: { step: ['提问', 'Ask a question'], settings: null, cards: null },
  ambrel_cli: {
    step: ['生成', 'Generate'],
    settings: { description: 'Use Ambrel media capabilities', texts: ['使用 Ambrel 媒体能力'], approval: 'user' },
    cards: targetOrSources,
  },
  browser: {
    step: ['浏览网页', 'Browse the web'],
    settings: {
      description: 'Use the browser automation driver to interact with public web pages',
      texts: ['通过浏览器操作公开网页', 'Operate public web pages through the browser'],
      category: 'Web interaction',
      approval: 'conditional',
    },
    cards: null,
  },
} as const satisfies Record<string, AgentToolFacts>;

/**
 * The table is checked with satisfies and not annotated with a type, so its keys stay literal.
 * This is therefore a union of the exact tool names, and a new entry joins it without further
 * work.
 */
export type AgentToolName = keyof typeof agentTools;

/** What is known of a tool. Stored calls may name one of a later version. */
export function agentToolFacts(name: string): AgentToolFacts | undefined {
  // Looks at own keys only. A plain index would find inherited members for a name like constructor
  // and return a function as if it were the facts of a tool. The check also justifies the cast.
  return Object.hasOwn(agentTools, name) ? agentTools[name as AgentToolName] : undefined;
}

/**
 * A function declaration and not a constant, because the table above refers to it while the module
 * is still loading; declarations are hoisted, constants are not. The same holds for
 * targetOrSources.
 */
function namedCards({ args }: ToolCallArguments): string[] {
  return texts(args.nodeIds);
}

/** Sources are finished, and nothing happens to them. They only stand for a result that has no card yet. */
function targetOrSources({ args, target }: ToolCallArguments): string[] {
  // With target t and source s the result is t alone; with an empty target it is s. The target is
  // copied because it is readonly while callers get a plain array.
  return target.length > 0 ? [...target] : texts(args.sourceNodeIds);
}

/**
 * Accepts any value and never throws: what is not an array gives an empty list. Strings that are
 * empty or blank are dropped, the others are kept untrimmed, in order and with duplicates.
 */
export function texts(values: unknown): string[] {
  return Array.isArray(values) ? values.filter((value) => typeof value === 'string' && value.trim() !== '') : [];
}

/**
 * Collects the named fields of a list of objects, entry by entry, in the order of the names.
 */
function members(entries: unknown, ...names: string[]): string[] {
  return Array.isArray(entries)
    ? entries.filter(isRecord).flatMap((entry) => texts(names.map((name) => entry[name])))
    : [];
}
