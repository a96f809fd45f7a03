/*
 * Holds the wording of the music package: the offer, the download with its failures, the track
 * list and the state of an installed version. Each key has a pair, Chinese first and English
 * second, and only that order tells the languages apart. Names in double braces are filled from
 * values that the caller passes under the same name, so both wordings of a pair have to use the
 * same names.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

/**
 * `as const` keeps keys and wordings as literal types, and `satisfies` checks the shape without
 * widening them. In `{{count:track|tracks}}` the number chooses the word: a count of 2 gives "2
 * tracks", while the Chinese wording needs no such choice.
 */
export const musicMessages = {
  'musicPackage.title': ['音乐包', 'Music package'],
  'musicPackage.description': [
    '下载后，即可在音频节点中浏览、试听，并把背景音乐加入画布。',
    'Download to browse, preview, and add background music to the canvas from audio nodes.',
  ],
  'musicPackage.play': ['播放《{{title}}》', 'Play {{title}}'],
  'musicPackage.pause': ['暂停《{{title}}》', 'Pause {{title}}'],
  'musicPackage.position': ['《{{title}}》的播放位置', 'Position in {{title}}'],
  'musicPackage.use': ['使用', 'Use'],
  'musicPackage.using': ['正在添加…', 'Adding…'],
  'musicPackage.used': ['已添加', 'Added'],
  'musicPackage.error.use': ['无法添加音乐', 'Could not add music'],
  'musicPackage.error.download': ['音乐包下载失败，请重试。', 'The music package download failed. Please try again.'],
  'musicPackage.error.timeout': [
    '音乐包下载超时。文件较大，请检查网络后重试。',
    'The music package download timed out. It is a large file; check your connection and try again.',
  ],
  'musicPackage.error.network': [
    '无法连接音乐包下载服务，请检查网络后重试。',
    'The music package download service could not be reached. Check your connection and try again.',
  ],
  'musicPackage.error.interrupted': [
    '音乐包下载已中断，请重新开始下载。',
    'The music package download was interrupted. Start the download again.',
  ],
  'musicPackage.download': ['下载音乐包', 'Download music package'],
  'musicPackage.downloading': ['下载中…', 'Downloading…'],
  'musicPackage.progress.preparing': ['正在准备下载…', 'Preparing the download…'],
  'musicPackage.progress.downloading': [
    '已下载 {{downloaded}} / {{total}}（{{percent}}%）',
    'Downloaded {{downloaded}} / {{total}} ({{percent}}%)',
  ],
  'musicPackage.progress.installing': ['下载完成，正在校验并安装…', 'Download complete; verifying and installing…'],
  'musicPackage.library': ['音乐分类', 'Music categories'],
  'musicPackage.checkUpdate': ['检查更新', 'Check for updates'],
  'musicPackage.checking': ['检查中…', 'Checking…'],
  'musicPackage.trackCount': ['{{count}} 首', '{{count}} {{count:track|tracks}}'],
  'musicPackage.aiGenerated': ['AI 生成', 'AI-generated'],
  'musicPackage.state.optional': ['可选下载，不随应用安装', 'Optional download; not installed with the app'],
  'musicPackage.state.installed': [
    '已安装 v{{version}}，可检查最新版本',
    'Installed v{{version}}; check for the latest version',
  ],
  'musicPackage.state.current': ['v{{version}} 已是最新版', 'v{{version}} is up to date'],
  'musicPackage.state.updated': ['已更新至 v{{version}}', 'Updated to v{{version}}'],
  'musicPackage.state.failed': ['上次下载失败，可以重试', 'The last download failed; you can retry'],
} as const satisfies MessageFamily;
