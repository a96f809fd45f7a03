/*
 * Holds the texts of the sign-in card and of the states around it, each as a pair with Chinese
 * first and English second. The order within a pair carries the meaning, since nothing else marks
 * the language. The gate builds the keys under `auth.error.` from the snapshot's error code, so a
 * new code needs an entry here.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

/**
 * `as const` keeps the keys and texts as literal types, while `satisfies` checks the shape without
 * widening them.
 */
export const authMessages = {
  'auth.title': ['使用 Ambrel 账户继续', 'Continue with your Ambrel account'],
  'auth.description': [
    '登录后即可在桌面端安全使用 Ambrel 服务。',
    'Sign in to use Ambrel services securely on the desktop.',
  ],
  'auth.signIn': ['登录 Ambrel', 'Sign in to Ambrel'],
  'auth.signedOut.title': ['你已安全登出', 'You’re safely signed out'],
  'auth.signedOut.description': [
    '本地作品仍保留在这台设备上。想继续时，随时重新登录。',
    'Your local creative work stays on this device. Sign in again whenever you’re ready to continue.',
  ],
  'auth.signedOut.signIn': ['重新登录', 'Sign in again'],
  'auth.authorizing': ['请在浏览器中完成授权…', 'Complete authorization in your browser…'],
  'auth.restoring': ['正在恢复登录状态…', 'Restoring your session…'],
  'auth.lastsUntilClosed': [
    '此系统没有可用的密钥库，因此每次启动都需要重新登录。',
    'This system has no key store, so you will sign in again at each start.',
  ],
  'auth.sharedData': [
    '在这里登录的所有账户共用项目、对话和 Agent 的记忆。',
    'All accounts that sign in here share the projects, the conversations and what the agent remembers.',
  ],
  'auth.retry': ['重新登录', 'Sign in again'],
  'auth.report': ['反馈问题', 'Report a problem'],
  'auth.error.network_unavailable': [
    '暂时无法连接 Ambrel，登录状态已保留。',
    'Ambrel is temporarily unreachable. Your sign-in was kept.',
  ],
  'auth.error.session_expired': [
    '你的 Ambrel 登录已过期，请重新登录。',
    'Your Ambrel sign-in expired. Please sign in again.',
  ],
  'auth.error.unknown': ['暂时无法登录，请稍后再试。', 'Unable to sign in right now. Try again later.'],
} as const satisfies MessageFamily;
