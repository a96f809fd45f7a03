import type { TimelineMessage } from '../../../shared/contracts/workspace.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';

/** Stored texts keep the language in which they were written. */
const deliveries: readonly [AppLocale, RegExp][] = [
  ['en-US', /^Ambrel CLI saved (\d+) media /],
  ['zh-CN', /^Ambrel CLI 已保存 (\d+) 个媒体文件/],
];

/** A film brings twelve equal lines: those that follow one another become one, with their sum, at the place of the last. */
export function withJoinedDeliveries(messages: readonly TimelineMessage[]): TimelineMessage[] {
  const joined: TimelineMessage[] = [];
  let before: Delivery | undefined;
  for (const message of messages) {
    const delivery = deliveryOf(message);
    if (delivery && delivery.locale === before?.locale) {
      delivery.count += before.count;
      const content = persistedConversationCopy(delivery.locale, 'ambrel.savedToVevavi', { count: delivery.count });
      joined[joined.length - 1] = { ...message, content };
    } else {
      joined.push(message);
    }
    before = delivery;
  }
  return joined;
}

interface Delivery {
  locale: AppLocale;
  count: number;
}

function deliveryOf({ role, content }: TimelineMessage): Delivery | undefined {
  if (role === 'user') return undefined;
  for (const [locale, text] of deliveries) {
    const count = text.exec(content)?.[1];
    if (count !== undefined) return { locale, count: Number(count) };
  }
  return undefined;
}
