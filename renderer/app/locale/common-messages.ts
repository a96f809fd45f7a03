/*
 * Texts for general controls and for the sample project, as pairs with Chinese first and English
 * second. `translate` picks a text by its position in the pair, so the order must match
 * `supportedLocales`.
 */
import type { MessageFamily } from './message-family.js';

/**
 * `as const` keeps each key literal, which `MessageKey` is built from; `satisfies` checks the
 * pairs without widening the keys to `string`.
 */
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

  // The sample project and its canvases.
  'sample.project': ['示例流程', 'Sample Workflows'],
  'sample.adVideo': ['产品广告片', 'Product Ad Video'],
  'sample.scenes': ['产品场景', 'Product Scenes'],
  'sample.casting': ['角色选定', 'Casting'],
  'sample.storyboard': ['分镜', 'Storyboard'],
  'sample.tidy': ['整理画布', 'Tidy the canvas'],
} as const satisfies MessageFamily;
