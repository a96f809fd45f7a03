/*
 * Holds the host's own words in Chinese and English and looks them up by locale and key, filling
 * in values where a text has places for them. The reasons for a failed upgrade come from a shared
 * table instead, which is keyed by failure code and holds both languages side by side.
 */
import type { DesktopUpgradeFailureCode } from '../../shared/contracts/desktop.js';
import { type CopyValues, interpolateMessage } from '../../shared/copy/interpolate-message.js';
import type { AppLocale } from '../../shared/copy/locale.js';
import { upgradeFailureTexts } from '../../shared/copy/upgrade-failure-texts.js';

/** What the host says itself: titles of windows and dialogs, the menu, file names, and why it could not start. */
const copy = {
  'zh-CN': {
    'window.settings': '设置',
    'menu.settings': '设置…',
    'menu.file': '文件',
    'dialog.skill.file': '选择 SKILL.md',
    'dialog.skill.folder': '选择 Skill 文件夹',
    'dialog.skill.intake': '继续导入',
    'dialog.project.folder': '选择项目工作文件夹',
    'dialog.select': '选择',
    'dialog.asset.library': '导入素材库',
    'dialog.asset.vevavi': '将素材加入当前画布',
    'dialog.asset.mediaFilter': '图像、视频、音频与网页素材',
    'dialog.asset.allFiles': '所有文件',
    'dialog.vevavi.export': '导出画布 JSON（不含媒体文件）',
    'dialog.vevavi.exportTooLarge': '导出画布 JSON（不含媒体文件；过大，无法再次导入）',
    'dialog.vevavi.import': '导入画布 JSON',
    'dialog.artifact.save': '保存文件',
    'dialog.artifact.saveMany': '保存 {{count}} 个文件',
    'clipboard.fileFallback': 'Ambrel 文件',
    'clipboard.imageName': '剪贴板图片.png',
    'error.startup.title': 'Ambrel 无法启动',
    'error.damagedFile.title': 'Ambrel 的一个文件已损坏',
    'error.damagedFile.message':
      'Ambrel 在该文件中保存了设置，例如项目封面。没有它 Ambrel 也能继续工作；该文件已保留在此处：\n\n{{path}}',
    'error.browserGone.title': 'Ambrel 意外关闭',
    'error.browserGone.message': '显示窗口的浏览器进程已停止。已保存的内容都在，请重新启动 Ambrel。',
  },
  'en-US': {
    'window.settings': 'Settings',
    'menu.settings': 'Settings…',
    'menu.file': 'File',
    'dialog.skill.file': 'Select SKILL.md',
    'dialog.skill.folder': 'Select Skill folder',
    'dialog.skill.intake': 'Continue to Intake',
    'dialog.project.folder': 'Select Project working folder',
    'dialog.select': 'Select',
    'dialog.asset.library': 'Import to material library',
    'dialog.asset.vevavi': 'Add assets to the current Vevavi',
    'dialog.asset.mediaFilter': 'Images, videos, audio, and web assets',
    'dialog.asset.allFiles': 'All files',
    'dialog.vevavi.export': 'Export Ambrel Vevavi JSON (without media files)',
    'dialog.vevavi.exportTooLarge': 'Export Ambrel Vevavi JSON (without media files; too large to be imported again)',
    'dialog.vevavi.import': 'Import Ambrel Vevavi JSON',
    'dialog.artifact.save': 'Save Ambrel Artifact',
    'dialog.artifact.saveMany': 'Save {{count}} Ambrel Artifacts',
    'clipboard.fileFallback': 'Ambrel file',
    'clipboard.imageName': 'Clipboard image.png',
    'error.startup.title': 'Ambrel couldn’t start',
    'error.damagedFile.title': 'A file of Ambrel was damaged',
    'error.damagedFile.message':
      'Ambrel kept settings in it, such as the covers of projects, and goes on without them. The file is kept here:\n\n{{path}}',
    'error.browserGone.title': 'Ambrel closed unexpectedly',
    'error.browserGone.message':
      'The browser process that draws its windows has stopped. What was saved is kept. Start Ambrel again.',
  },
} as const satisfies Record<AppLocale, Record<string, string>>;

/**
 * The Chinese table sets the keys. A key that is missing from the English one makes the lookup in
 * `desktopHostCopy` fail to compile, while a key that stands in English alone cannot be asked for.
 * A new text therefore goes into both.
 */
export type DesktopHostCopyKey = keyof (typeof copy)['zh-CN'];

/**
 * The type of the key does not tell which values its text needs, so the caller has to know:
 * `dialog.artifact.saveMany` has a place for `count`, and `error.damagedFile.message` one for
 * `path`. Most texts have none, and for them `values` is left out.
 */
export function desktopHostCopy(locale: AppLocale, key: DesktopHostCopyKey, values?: CopyValues): string {
  return interpolateMessage(copy[locale][key], values);
}

export function desktopUpgradeFailureCopy(locale: AppLocale, code: DesktopUpgradeFailureCode): string {
  // The pair is told apart by position alone, Chinese first and English second.
  const [zhCN, enUS] = upgradeFailureTexts[code];
  // Any locale but `zh-CN` gets the English text, so a third locale would compile here without
  // having its own.
  return locale === 'zh-CN' ? zhCN : enUS;
}
