/*
 * Holds the agent panel's wording as one constant table, in which each key has a pair of texts:
 * Chinese first, English second. The position in the pair is all that tells the languages apart,
 * so a swapped pair would still compile and show the wrong one. Code looks the texts up by key
 * through `t`, as `sendPrompt` does for its errors and the session selector for its titles. Names
 * in double braces are places for values and have to be spelled the same in both languages.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

/**
 * `as const` keeps keys and texts as literal types, while `satisfies` checks the shape without
 * widening them. The 40 in the reference limit is plain text, whereas the check compares with
 * `commandLimits.selectedNodes`, so a change there has to be made here in both languages. The
 * `agent.prompt` entries are instructions to the agent, and what they add counts towards the
 * message length: with `settings` as 2, the English `agent.prompt.generate` adds 23 characters to
 * the prompt. The mask text relies on `runMaskEdit` sending the source before the mask.
 */
export const agentMessages = {
  'agent.error.powerExhausted': [
    '算力点已用完，充值后可继续向 Agent 发送消息。',
    'Out of points. Top up before sending more messages to the Agent.',
  ],
  'agent.error.referenceLimit': [
    '单次引用生成最多支持 40 个节点',
    'A single reference generation supports at most 40 Nodes',
  ],
  'agent.error.maskImport': ['导入蒙版素材失败', 'Importing the mask asset failed'],
  'agent.unnamedAsset': ['未命名素材', 'Untitled asset'],
  'agent.unnamedNode': ['未命名节点', 'Untitled node'],
  'agent.activityStream': ['Agent 活动', 'Agent activity'],
  'agent.session.new': ['新对话', 'New conversation'],
  'agent.session.switch': ['切换对话', 'Switch conversation'],
  'agent.session.unreadOther': ['另一个对话有新结果', 'Another conversation has new results'],
  'agent.session.inProgress': ['进行中', 'In progress'],
  'agent.power.exhausted': ['算力点已用完', 'Out of points'],
  'agent.power.exhaustedHint': ['充值后继续', 'Top up to continue'],
  'agent.vevavi.ariaLabel': ['画布 Agent', 'Vevavi Agent'],
  'agent.vevavi.placeholder': ['描述你想创作、修改或处理的内容…', 'Describe what you want to create, edit or process…'],
  'agent.vevavi.emptyTitle': ['从画布开始', 'Start from the canvas'],
  'agent.vevavi.emptyDescription': [
    '描述你想完成的事。先选中画布节点，它们就会成为这次任务的引用。',
    'Describe what you want to accomplish. Selecting canvas nodes first makes them references for the task.',
  ],
  'agent.vevavi.starter.analyze': ['分析这个画布', 'Analyze this canvas'],
  'agent.vevavi.starter.create': ['开始创作', 'Start creating'],
  'agent.vevavi.starter.analyze.prompt': [
    '分析当前画布，建议下一步做什么。',
    'Analyze the current Vevavi and suggest the next step.',
  ],
  'agent.vevavi.starter.create.prompt': ['我想开始创作。我的目标是：', 'I want to start creating. My goal is:'],
  'agent.node.ariaLabel': ['节点 Agent', 'Node Agent'],
  'agent.node.placeholder': ['描述如何处理当前节点…', 'Describe how to process this card…'],
  'agent.node.emptyTitle': ['编辑当前节点', 'Edit this card'],
  'agent.node.emptyDescription': [
    '描述这个节点应该生成或改变什么。',
    'Describe what this card should generate or change.',
  ],
  'agent.materialLibrary.ariaLabel': ['素材库 Agent', 'Material library Agent'],
  'agent.materialLibrary.placeholder': [
    '查找或盘点素材，或把素材放到画布…',
    'Find or review materials, or put them on the canvas…',
  ],
  'agent.materialLibrary.emptyTitle': ['查找素材', 'Find materials'],
  'agent.materialLibrary.emptyDescription': [
    'Agent 会跟随当前素材库、收藏集和筛选条件，帮你查找和盘点素材。',
    'The Agent follows the current library, collection and filters to help you find and review materials.',
  ],
  'agent.materialLibrary.starter.inventory': ['盘点这些素材', 'Review these materials'],
  'agent.materialLibrary.starter.duplicates': ['查找重复', 'Find duplicates'],
  'agent.materialLibrary.starter.inventory.prompt': [
    '盘点当前的素材，找出命名、重复和分类上的问题，并提出整理方案。',
    'Inventory the current materials, identify naming, duplication, and classification issues, and propose an organization plan.',
  ],
  'agent.materialLibrary.starter.duplicates.prompt': [
    '找出当前素材库中重复或相似的素材，按优先级列出来。',
    'Find duplicate or similar materials in the current library and list them by priority.',
  ],

  // Sent in the name of the user.
  'agent.prompt.generate': ['{{prompt}}\n设置：{{settings}} 个结果。', '{{prompt}}\nSettings: {{settings}} result(s).'],
  'agent.prompt.maskEdit': [
    '{{prompt}}\n只在黑色蒙版区域内修改：第一张图片是原图，第二张是它的蒙版。',
    '{{prompt}}\nApply this edit only within the black mask area: the first image is the original, the second its mask.',
  ],
  'agent.composer.placeholderNode': [
    '输入 / 使用 Skill · 选中画布节点作为引用 · 点击引用可插入',
    'Type / for a Skill · select canvas nodes to reference · click a reference to insert it',
  ],
  'agent.composer.placeholderNodeOnly': [
    '选中画布节点作为引用 · 点击引用可插入',
    'Select canvas cards to reference · click a reference to insert it',
  ],
  'agent.composer.blocked': ['充值后可继续发送消息', 'Top up to keep sending messages'],
  'agent.composer.contextLoading': ['正在准备素材上下文…', 'Preparing the material context…'],
} as const satisfies MessageFamily;
