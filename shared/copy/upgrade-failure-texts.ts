/** Why the user's data did not open, by the code of the failure: for the upgrade window, or an error box where there is none. */
export const upgradeFailureTexts = {
  data_too_old: [
    '这份本地数据早于当前版本支持的升级窗口，请先安装兼容的 Ambrel 中间版本完成升级。',
    'This data predates the supported upgrade window. Install a compatible intermediate Ambrel version first.',
  ],
  data_too_new: [
    '这份本地数据由更新版本的 Ambrel 创建，请先更新应用后再继续。',
    'This data was created by a newer version of Ambrel. Update the app to continue.',
  ],
  data_unavailable: [
    'Ambrel 无法读取本地工作区数据。你的原始文件仍然保留，请重启后重试。',
    'Ambrel couldn’t read your local workspace. Your original files are still safe. Restart and try again.',
  ],
  backup_failed: [
    'Ambrel 无法创建安全备份，因此没有继续升级。请确认磁盘空间充足后重试。',
    'Ambrel couldn’t create a safe backup, so the upgrade did not continue. Check your available disk space and try again.',
  ],
  runtime_start_failed: [
    '本地数据已准备完成，但 Ambrel 工作区未能启动。请重试；如果问题持续，请附带启动日志反馈。',
    'Your local data is ready, but the Ambrel workspace could not start. Try again; if the problem continues, send a report with startup logs.',
  ],
  migration_failed: [
    'Ambrel 无法完成本地数据升级。你的原始数据和升级前备份都已保留，请重启后重试。',
    'Ambrel couldn’t finish upgrading your data. Your original data and backup are still safe. Restart and try again.',
  ],
} as const satisfies Record<string, readonly [zhCN: string, enUS: string]>;
