/*
 * Holds the Chinese and English texts, in that order, for reporting a problem from the settings
 * and from the upgrade screen. Many keys are never written out where they are used: FeedbackFields
 * joins its prefix to endings such as '.logs.note', and FeedbackForm adds its status to
 * 'settings.feedback.'. A search for the whole key therefore misses these uses, and the success
 * and error endings must stay equal to the values of FeedbackStatus.
 */
import type { MessageFamily } from '../locale/message-family.js';

/**
 * as const keeps each key and text as a literal type, while satisfies checks the shape without
 * widening it.
 */
export const feedbackMessages = {
  'settings.feedback.description.label': ['问题描述', 'What happened'],
  'settings.feedback.description.placeholder': [
    '请描述发生了什么、你原本希望发生什么，以及如何复现…',
    'Describe what happened, what you expected, and how to make it happen again…',
  ],
  'settings.feedback.logs.label': ['客户端日志', 'Client log'],
  'settings.feedback.logs.note': [
    '日志会在脱敏后上传，用于定位问题；你可以取消勾选。',
    'The log is cleaned before it is sent and helps to find the cause. You can leave it out.',
  ],
  'settings.feedback.submit': ['提交反馈', 'Send feedback'],
  'settings.feedback.submitting': ['正在提交…', 'Sending…'],
  'settings.feedback.success': ['反馈已提交，感谢你的帮助。', 'Sent. Thank you for your help.'],
  'settings.feedback.error': [
    '暂时无法提交反馈，请检查网络后稍后重试。',
    'Your feedback cannot be sent right now. Check your connection and try again later.',
  ],
  'upgrade.feedback.toggle': ['反馈这个问题', 'Report this problem'],
  'upgrade.feedback.title': ['反馈启动问题', 'Report a startup problem'],
  'upgrade.feedback.description.label': ['问题描述（可选）', 'What happened (optional)'],
  'upgrade.feedback.description.placeholder': [
    '请描述出现这个界面之前你做了什么…',
    'Describe what you did before this screen appeared…',
  ],
  'upgrade.feedback.logs.label': ['附带启动日志', 'Include the startup log'],
  'upgrade.feedback.logs.note': [
    '日志会在脱敏后上传，是定位启动问题的关键信息。',
    'The log is cleaned before it is sent. It is what helps most to find a startup problem.',
  ],
  'upgrade.feedback.submit': ['发送反馈', 'Send report'],
  'upgrade.feedback.submitting': ['正在发送…', 'Sending…'],
  'upgrade.feedback.success': [
    '反馈已发送，感谢你帮助我们修复升级问题。',
    'Sent. Thank you for helping us to mend the upgrade.',
  ],
  'upgrade.feedback.error': [
    '暂时无法发送反馈，请检查网络后重试。',
    'Your report cannot be sent right now. Check your connection and try again.',
  ],
  'upgrade.feedback.selectionRequired': [
    '请填写问题描述或附带启动日志。',
    'Describe the problem or include the startup log.',
  ],
} as const satisfies MessageFamily;
