/*
 * Holds the texts of the upgrade window, each as a pair with Chinese first and English second.
 * Other files of this screen pick from them by key, and several keys are put together at run time
 * from a phase, a failure code or an update action. The failure texts themselves come from the
 * shared copy, so that they are worded in one place.
 */
import { upgradeFailureTexts } from '../../../shared/copy/upgrade-failure-texts.js';
import type { MessageFamily } from '../../app/locale/message-family.js';

/**
 * A new phase, failure code or update action needs an entry here under its exact name, as in
 * upgrade.phase.backing_up for the phase backing_up. A search for the whole key may find no use,
 * because the callers build it from a template. Names in double braces must be the same in both
 * languages and match the values passed in. When no version is known, upgrade.update.newVersion
 * fills that place: “Ambrel {{version}} is ready” becomes “Ambrel update is ready”, which is why
 * the English word is in lower case.
 */
export const upgradeMessages = {
  'upgrade.title': ['正在准备 Ambrel', 'Getting Ambrel ready'],
  'upgrade.phase.preparing': ['正在检查本地数据…', 'Checking the local data…'],
  'upgrade.phase.backing_up': ['正在创建安全备份…', 'Making a safe backup…'],
  'upgrade.phase.migrating': ['正在升级本地数据…', 'Upgrading the local data…'],
  'upgrade.phase.starting': ['正在打开工作区…', 'Opening the workspace…'],
  'upgrade.phase.completed': ['准备完成', 'Ready'],
  'upgrade.phase.failed': ['暂时无法完成升级', 'The upgrade cannot be finished right now'],
  'upgrade.phase.startFailed': ['Ambrel 暂时无法启动', 'Ambrel cannot start right now'],
  'upgrade.patience': [
    '请保持 Ambrel 打开，你的项目和素材不会被删除。',
    'Keep Ambrel open. Your Projects and assets will not be deleted.',
  ],
  'upgrade.retry': ['重新尝试', 'Try again'],
  'upgrade.restore': ['恢复升级前备份', 'Restore the backup'],
  'upgrade.startAnew': ['从项目目录重新开始', 'Start anew'],
  'upgrade.startsAnew': [
    '数据库已损坏，也没有备份。重新开始时，Ambrel 会保留损坏的数据库，并从各自的目录重新打开你的项目，其中的画布、对话和素材都会回来，个人素材库也会重新列出。如果之后缺少某个项目，请点击“新建项目”并选择它的目录。Agent 记住的关于你的内容不会恢复。',
    'The database is damaged, and there is no backup. “Start anew” keeps the damaged one and opens your Projects again from their folders, with their canvases, conversations and materials, and lists your personal library again. If a Project is missing afterwards, choose its folder under “New Project”. What the agent has remembered about you does not come back.',
  ],
  'upgrade.backups': ['打开备份目录', 'Open backups'],
  'upgrade.logs': ['查看日志', 'View logs'],
  'upgrade.actionFailed': [
    '操作未能完成，你的数据没有改变。请确认磁盘空间充足后重试，或查看日志。',
    'That did not work, and your data are as they were. Check the free disk space and try again, or view the logs.',
  ],
  'upgrade.dataFolder': [
    '数据位于 {{folder}}，没有删除任何内容。',
    'The data are in {{folder}}. Nothing there was deleted.',
  ],
  'upgrade.backupMadeAt': [
    '最近的备份创建于 {{date}}，之后的更改不在其中。损坏的数据也会保留。',
    'The last backup was made on {{date}} and lacks what you did since. The damaged data are kept, too.',
  ],
  'upgrade.quit': ['退出 Ambrel', 'Quit Ambrel'],
  'upgrade.update.currentVersion': [
    '当前版本 {{version}} 无法读取这份数据，请更新 Ambrel。',
    'Version {{version}} cannot read this data. Please update Ambrel.',
  ],
  'upgrade.update.checking': ['正在查找可读取这份数据的新版本…', 'Looking for a version that can read this data…'],
  'upgrade.update.preparing': [
    '正在准备 Ambrel {{version}}，完成后即可重启更新。',
    'Preparing Ambrel {{version}}. You can restart when it is done.',
  ],
  'upgrade.update.ready': [
    'Ambrel {{version}} 已准备好，重启后即可继续。',
    'Ambrel {{version}} is ready. Restart to continue.',
  ],
  'upgrade.update.checkFailed': [
    '暂时无法检查更新，请检查网络后重试。',
    'Updates cannot be checked right now. Check your connection and try again.',
  ],
  'upgrade.update.manualDownload': [
    '自动更新未完成，请手动下载新版本。',
    'The automatic update did not finish. Please download the new version yourself.',
  ],
  'upgrade.update.newVersion': ['新版本', 'update'],
  'upgrade.update.action.check': ['检查更新', 'Check for updates'],
  'upgrade.update.action.checking': ['检查中…', 'Checking…'],
  'upgrade.update.action.preparing': ['准备中…', 'Preparing…'],
  'upgrade.update.action.restart': ['重启更新', 'Restart to update'],
  'upgrade.update.action.download': ['手动下载', 'Download manually'],
  'upgrade.failure.data_too_old': upgradeFailureTexts.data_too_old,
  'upgrade.failure.data_too_new': upgradeFailureTexts.data_too_new,
  'upgrade.failure.data_unavailable': upgradeFailureTexts.data_unavailable,
  'upgrade.failure.backup_failed': upgradeFailureTexts.backup_failed,
  'upgrade.failure.runtime_start_failed': upgradeFailureTexts.runtime_start_failed,
  'upgrade.failure.migration_failed': upgradeFailureTexts.migration_failed,
} as const satisfies MessageFamily;
