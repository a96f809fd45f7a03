import type { MessageFamily } from '../../app/locale/message-family.js';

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
    '请保持 Ambrel 打开，你的 Project 和素材不会被删除。',
    'Keep Ambrel open. Your Projects and assets will not be deleted.',
  ],
  'upgrade.retry': ['重新尝试', 'Try again'],
  'upgrade.restore': ['恢复升级前备份', 'Restore the backup'],
  'upgrade.backups': ['打开备份目录', 'Open backups'],
  'upgrade.logs': ['查看日志', 'View logs'],
  'upgrade.dataFolder': [
    '数据位于 {{folder}}，没有删除任何内容。',
    'The data are in {{folder}}. Nothing there was deleted.',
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
  'upgrade.failure.data_too_old': [
    '这份本地数据早于当前版本支持的升级窗口，请先安装兼容的 Ambrel 中间版本完成升级。',
    'This local data is older than this version can upgrade. Install a compatible version of Ambrel in between first.',
  ],
  'upgrade.failure.data_too_new': [
    '这份本地数据由更新版本的 Ambrel 创建，请先更新应用后再继续。',
    'This local data was made by a newer Ambrel. Update the app first.',
  ],
  'upgrade.failure.data_unavailable': [
    'Ambrel 无法读取本地工作区数据。你的原始文件仍然保留，请重启后重试。',
    'Ambrel cannot read the local workspace data. Your original files are kept. Restart and try again.',
  ],
  'upgrade.failure.backup_failed': [
    'Ambrel 无法创建安全备份，因此没有继续升级。请确认磁盘空间充足后重试。',
    'Ambrel could not make a safe backup, so it did not go on with the upgrade. Make sure that there is enough disk space and try again.',
  ],
  'upgrade.failure.runtime_start_failed': [
    '本地数据已准备完成，但 Ambrel 工作区未能启动。请重试；如果问题持续，请附带启动日志反馈。',
    'The local data is ready, but the Ambrel workspace did not start. Try again; if it keeps happening, send us the startup log.',
  ],
  'upgrade.failure.migration_failed': [
    'Ambrel 无法完成本地数据升级。你的原始数据和升级前备份都已保留，请重启后重试。',
    'Ambrel could not finish upgrading the local data. Your original data and the backup are both kept. Restart and try again.',
  ],
} as const satisfies MessageFamily;
