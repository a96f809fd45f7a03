/*
 * Holds the wording of the sidebar, the account menu, signing out and deleting a canvas, each text
 * under a key with the Chinese version first and the English one second. Names in double braces
 * are filled in when a text is shown, so both versions must use the same ones. The delete texts
 * make two different promises: by default files move to the recovery area, while deleting the
 * folder as well is final, which is why that choice has its own warning and confirm label. A
 * change to what deletion does has to be carried into these texts.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

/**
 * `as const` keeps the exact keys and pairs in the type, and `satisfies` checks their shape
 * without widening them. The order within a pair carries the language, so swapping the two would
 * still be two strings but show the wrong one. `signOut.pauses` quotes the label of a button in
 * the conversation and has to change with it.
 */
export const sidebarMessages = {
  'sidebar.materialLibrary': ['素材库', 'Materials'],
  'sidebar.newProject': ['新建项目', 'New Project'],
  'sidebar.newVevavi': ['新建画布', 'New canvas'],
  'sidebar.projectMenuFor': ['{{project}}菜单', '{{project}} menu'],
  'sidebar.vevaviName': ['画布名称', 'Vevavi name'],

  'workspace.backToProjectsFrom': [
    '返回项目列表，当前项目：{{project}}',
    'Back to the project list, current project: {{project}}',
  ],
  'workspace.waitingElsewhere': ['其他项目中有任务在等你', 'A task in another project is waiting for you'],
  'workspace.canvases': ['画布', 'Vevavies'],
  'workspace.canvasesOf': ['{{project}}的画布', 'Vevavies in {{project}}'],
  'workspace.sessionWorking': ['这个对话正在处理任务', 'This conversation is working on a task'],
  'workspace.sessionPaused': ['已暂停', 'Paused'],
  'workspace.sessionUnread': [
    '这个对话有新进展，打开画布查看。',
    'This conversation has new progress. Open the canvas to review it.',
  ],
  'workspace.manageVevavi': ['管理画布：{{title}}', 'Manage canvas: {{title}}'],
  'workspace.vevaviWithState': ['{{title}}，{{state}}', '{{title}}, {{state}}'],

  'account.signedIn': ['已登录', 'Signed in'],
  'account.signedOut': ['未登录', 'Signed out'],
  'account.account': ['账户', 'Account'],
  'account.named': ['账户：{{name}}', 'Account: {{name}}'],
  'account.menu': ['账户菜单', 'Account menu'],
  'account.toolsTitle': ['打开 Ambrel 工具页面', 'Open the Ambrel tools page'],
  'account.remainingUsage': ['剩余用量', 'Remaining usage'],
  'account.settings': ['设置', 'Settings'],
  'account.joinDiscordCommunity': ['加入社区群聊', 'Join the community'],
  'account.signOut': ['登出', 'Sign out'],
  'signOut.agentAtWork': ['Agent 还在工作', 'The Agent is still working'],
  'signOut.pauses': [
    '登出后，它的任务会暂停。再次登录后，在对话中点击“继续”即可接着做。',
    'Its task pauses when you sign out. Sign in again and press Resume in the conversation to go on.',
  ],
  'signOut.confirm': ['暂停并登出', 'Pause and sign out'],
  'account.signOutDisabled': ['当前未登录', 'You are not signed in'],

  'vevaviDelete.eyebrow': ['永久删除画布', 'Delete the Vevavi for good'],
  'vevaviDelete.heading': ['删除“{{title}}”？', 'Delete “{{title}}”?'],
  'vevaviDelete.description': [
    '画布、其中的对话和处理记录将从 Ambrel 中永久删除；文件默认移到项目恢复区。',
    'The canvas, its conversations and its records will be deleted from Ambrel for good. Files move to the project’s recovery area.',
  ],
  'vevaviDelete.alsoDeleteFolder': ['同时删除硬盘上的目录和全部文件', 'Also delete the folder and all its files'],
  'vevaviDelete.folder': ['目录：{{path}}', 'Folder: {{path}}'],
  'vevaviDelete.noFolder': ['对应的画布目录', 'The folder of this Vevavi'],
  'vevaviDelete.warning': [
    '目录中的文件不会进入回收站，且无法恢复。素材库中列出的图片仍会保留。',
    'These files do not go to the trash and cannot be restored. Pictures that the library lists stay there.',
  ],
  'vevaviDelete.confirmWithFolder': ['删除画布和文件', 'Delete Vevavi and files'],
  'vevaviDelete.confirm': ['删除画布', 'Delete Vevavi'],
} as const satisfies MessageFamily;
