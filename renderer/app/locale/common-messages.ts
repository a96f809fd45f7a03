import type { MessageFamily } from './message-family.js';

export const commonMessages = {
  'common.language': ['语言', 'Language'],
  'common.languages.zh-CN': ['中文', '中文'],
  'common.languages.en-US': ['English', 'English'],
  'common.favorited': ['已收藏', 'Favorited'],
  'common.delete': ['删除', 'Delete'],
  'common.rename': ['重命名', 'Rename'],
  'common.restore': ['恢复', 'Restore'],
  'common.cancel': ['取消', 'Cancel'],
  'common.open': ['打开', 'Open'],
  'common.close': ['关闭', 'Close'],
  'common.auto': ['自动', 'Auto'],
  'common.all': ['全部', 'All'],
  'common.create': ['创建', 'Create'],
  'common.search': ['搜索', 'Search'],
  'common.reset': ['重置', 'Reset'],
  'common.undo': ['撤销', 'Undo'],
  'common.saveAs': ['另存为…', 'Save as…'],
  'common.personal': ['个人', 'Personal'],
  'common.restoring': ['正在恢复…', 'Restoring…'],
} as const satisfies MessageFamily;
