/**
 * Older builds stored these as the description of assets that the system manages. Pages recognise them, so that
 * nobody is offered a status line as text to edit.
 */
export const legacyManagedAssetStatusDescriptions: ReadonlySet<string> = new Set([
  '已验证的 immutable 素材版本',
  '已通过完整性检查，尚未完成语义校验',
  'Project 文件',
]);
