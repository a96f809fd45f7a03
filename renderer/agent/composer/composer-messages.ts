/*
 * Holds the composer's texts by key, each as a pair with the Chinese wording first and the English
 * second.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

/**
 * The names in double braces must match those the callers hand to `t`: with a `count` of 3,
 * `agent.reference.leftOut` reads "and 3 more selected, not sent". `as const` keeps the keys and
 * pairs literal, while `satisfies` checks them against the family without widening them.
 */
export const composerMessages = {
  'composer.skillPlaceholder': ['描述你想让“{{skill}}”做什么', 'Describe what you want {{skill}} to do'],
  'agent.mention.empty': ['没有匹配的画布素材', 'No matching canvas asset'],
  'agent.mention.label': ['为这条消息引用画布素材', 'Reference a canvas asset for this message'],
  'agent.mention.heading': ['一次性引用', 'One-off reference'],
  'agent.reference.insert': ['{{title}}，点击插入 {{token}}', '{{title}}, click to insert {{token}}'],
  'agent.reference.insertTitle': ['{{title}} · 点击插入 {{token}}', '{{title}} · click to insert {{token}}'],
  'agent.reference.leftOut': ['另有 {{count}} 个已选节点不随消息发送', 'and {{count}} more selected, not sent'],
  'agent.reference.leftOutTitle': ['一条消息最多引用 {{most}} 个节点', 'A message takes along {{most}} cards at most'],
  'agent.composer.references': ['引用的资源', 'Referenced resources'],
  'agent.composer.missingCards': [
    '{{names}} 已不在画布上，消息已发送，但没有附上它。',
    '{{names}} is no longer on the canvas. The message was sent without it.',
  ],
  'agent.composer.inputLabel': ['描述任务', 'Describe the task'],
} as const satisfies MessageFamily;
