import type { TimelineMessage } from '../../../shared/contracts/workspace.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';

type DeliveryText = readonly ['ambrel.savedToVevavi' | 'asset.localCopied', AppLocale, RegExp];

/** A message of the application that tells of one or more deliveries. */
export interface DeliveryMessage extends TimelineMessage {
  /** When each of them came, where that is not told by the time of the message. */
  deliveredAt?: readonly string[];
}

/** Stored texts keep the language in which they were written, and the words of the version that wrote them. */
const deliveryTexts: readonly DeliveryText[] = [
  ['ambrel.savedToVevavi', 'en-US', /^(?:Put|Ambrel CLI saved) (\d+) (?:new cards?|media) /],
  ['ambrel.savedToVevavi', 'zh-CN', /^(?:已将|Ambrel CLI 已保存) (\d+) 个(?:新节点|媒体文件)/],
  [
    'asset.localCopied',
    'en-US',
    /^Copied (\d+) (?:local assets?|files?) into the (?:current Vevavi directory|folder of this canvas)\.$/,
  ],
  ['asset.localCopied', 'zh-CN', /^已将 (\d+) (?:项本地素材|个文件)复制到当前画布/],
];

const publishedText = /^(?:Published the local artifact|已发布本地文件)/;

/** Whether the agent has just put on the canvas what the message tells of. */
export function tellsOfNewCards(message: TimelineMessage): boolean {
  return (
    deliveryOf(message)?.text[0] === 'ambrel.savedToVevavi' ||
    (message.role === 'system' && publishedText.test(message.content))
  );
}

/** A film brings twelve equal lines: those that follow one another become one at the place of the last, with the sum of cards. */
export function withJoinedDeliveries(messages: readonly DeliveryMessage[]): DeliveryMessage[] {
  const joined: DeliveryMessage[] = [];
  let before: Delivery | undefined;
  for (const message of messages) {
    const delivery = deliveryOf(message);
    if (delivery && delivery.text === before?.text) {
      const [key, locale] = delivery.text;
      // Files may have been taken back since: only the newest number is still true.
      if (key !== 'asset.localCopied') delivery.count += before.count;
      const content = persistedConversationCopy(locale, key, { count: delivery.count });
      const deliveredAt = [joined.at(-1)!, message].flatMap(deliveryTimes);
      joined[joined.length - 1] = { ...message, content, deliveredAt };
    } else {
      joined.push(message);
    }
    before = delivery;
  }
  return joined;
}

export const deliveryTimes = ({ deliveredAt, createdAt }: DeliveryMessage) => deliveredAt ?? [createdAt];

/** Each delivery that comes right after a message of the user, with that. */
export function deliveriesAfterWords(messages: readonly TimelineMessage[]): LateDelivery[] {
  return messages.flatMap((delivery, index) => {
    const words = messages[index - 1];
    return words?.role === 'user' && deliveryOf(delivery) ? { words, delivery } : [];
  });
}

export interface LateDelivery {
  words: TimelineMessage;
  delivery: TimelineMessage;
}

/** What was ordered before the user's next message stands before that, and does not count as its result. */
export function withDeliveriesInPlace(
  messages: readonly TimelineMessage[],
  late: readonly LateDelivery[],
): DeliveryMessage[] {
  const moved = new Map(late.map(({ words, delivery }) => [words, delivery]));
  const deliveries = new Set(moved.values());
  return messages.flatMap((message) => {
    const delivery = moved.get(message);
    if (delivery) {
      return [{ ...delivery, createdAt: message.createdAt, deliveredAt: deliveryTimes(delivery) }, message];
    }
    return deliveries.has(message) ? [] : message;
  });
}

interface Delivery {
  text: DeliveryText;
  count: number;
}

function deliveryOf({ role, content }: TimelineMessage): Delivery | undefined {
  if (role === 'user') return undefined;
  for (const text of deliveryTexts) {
    const count = text[2].exec(content)?.[1];
    if (count !== undefined) return { text, count: Number(count) };
  }
  return undefined;
}
