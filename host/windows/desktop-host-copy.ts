import type { DesktopUpgradeFailureCode } from '../../shared/contracts/desktop.js';
import { type CopyValues, fillCopy } from '../../shared/copy/fill-copy.js';
import type { AppLocale } from '../../shared/copy/locale.js';

/** What the host says itself: titles of windows and dialogs, the menu, file names, and why it could not start. */
const copy = {
  'zh-CN': {
    'window.settings': '设置',
    'menu.settings': '设置…',
    'menu.file': '文件',
    'dialog.skill.file': '选择 SKILL.md',
    'dialog.skill.folder': '选择 Skill 文件夹',
    'dialog.skill.intake': '进入 Intake',
    'dialog.project.folder': '选择 Project 工作文件夹',
    'dialog.select': '选择',
    'dialog.asset.library': '导入素材库',
    'dialog.asset.vevavi': '将素材加入当前 Vevavi',
    'dialog.asset.mediaFilter': '图像、视频、音频与网页素材',
    'dialog.asset.allFiles': '所有文件',
    'dialog.vevavi.export': '导出 Ambrel Vevavi JSON（不含媒体文件）',
    'dialog.vevavi.exportTooLarge': '导出 Ambrel Vevavi JSON（不含媒体文件；过大，无法再次导入）',
    'dialog.vevavi.import': '导入 Ambrel Vevavi JSON',
    'dialog.artifact.save': '保存 Ambrel Artifact',
    'dialog.artifact.saveMany': '保存 {{count}} 个 Ambrel Artifacts',
    'clipboard.fileFallback': 'Ambrel 文件',
    'clipboard.imageName': '剪贴板图片.png',
    'error.startup.title': 'Ambrel 无法启动',
    'error.browserGone.title': 'Ambrel 意外关闭',
    'error.browserGone.message': '显示窗口的浏览器进程已停止。已保存的内容都在，请重新启动 Ambrel。',
    'upgrade.failure.data_too_old': '这份本地数据早于当前版本支持的升级窗口，请先安装兼容的 Ambrel 中间版本完成升级。',
    'upgrade.failure.data_too_new': '这份本地数据由更新版本的 Ambrel 创建，请先更新应用后再继续。',
    'upgrade.failure.data_unavailable': 'Ambrel 无法读取本地工作区数据。你的原始文件仍然保留，请重启后重试。',
    'upgrade.failure.backup_failed': 'Ambrel 无法创建安全备份，因此没有继续升级。请确认磁盘空间充足后重试。',
    'upgrade.failure.runtime_start_failed':
      '本地数据已准备完成，但 Ambrel 工作区未能启动。请重试；如果问题持续，请附带启动日志反馈。',
    'upgrade.failure.migration_failed': 'Ambrel 无法完成本地数据升级。你的原始数据和升级前备份都已保留，请重启后重试。',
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
    'error.browserGone.title': 'Ambrel closed unexpectedly',
    'error.browserGone.message':
      'The browser process that draws its windows has stopped. What was saved is kept. Start Ambrel again.',
    'upgrade.failure.data_too_old':
      'This data predates the supported upgrade window. Install a compatible intermediate Ambrel version first.',
    'upgrade.failure.data_too_new': 'This data was created by a newer version of Ambrel. Update the app to continue.',
    'upgrade.failure.data_unavailable':
      'Ambrel couldn’t read your local workspace. Your original files are still safe. Restart and try again.',
    'upgrade.failure.backup_failed':
      'Ambrel couldn’t create a safe backup, so the upgrade did not continue. Check your available disk space and try again.',
    'upgrade.failure.runtime_start_failed':
      'Your local data is ready, but the Ambrel workspace could not start. Try again; if the problem continues, send a report with startup logs.',
    'upgrade.failure.migration_failed':
      'Ambrel couldn’t finish upgrading your data. Your original data and backup are still safe. Restart and try again.',
  },
} as const satisfies Record<AppLocale, Record<string, string>>;

export type DesktopHostCopyKey = keyof (typeof copy)['zh-CN'];

export function desktopHostCopy(locale: AppLocale, key: DesktopHostCopyKey, values?: CopyValues): string {
  return fillCopy(copy[locale][key], values);
}

export function desktopUpgradeFailureCopy(locale: AppLocale, code: DesktopUpgradeFailureCode): string {
  return desktopHostCopy(locale, `upgrade.failure.${code}`);
}
