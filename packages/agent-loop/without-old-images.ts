import type { AgentMessage, ImageContent, TextContent } from './messages.js';
import { imageObstacle } from './protocols/sendable-content.js';

const megabyte = 1024 * 1024;
/** Model services refuse requests above 32 MB. The rest is for texts. */
const mostImageData = 24 * megabyte;
/** Left out at once: each change of what came before makes the service read the whole conversation anew. */
const step = 8 * megabyte;

const omitted: TextContent = {
  type: 'text',
  text: '[Image left out to make room for later ones. Look at it again if you need it]',
};

/** The messages without the oldest images, as soon as all of them are too much for one request. */
export function withoutOldImages(messages: readonly AgentMessage[]): readonly AgentMessage[] {
  const images = messages.flatMap(sentImages);
  const total = images.reduce((sum, { data }) => sum + data.length, 0);
  let surplus = Math.ceil((total - mostImageData) / step) * step;
  const leftOut = new Set<object>();
  for (const image of images) {
    if (surplus <= 0) break;
    leftOut.add(image);
    surplus -= image.data.length;
  }
  return leftOut.size === 0 ? messages : messages.map((message) => withoutImages(message, leftOut));
}

function sentImages({ content }: AgentMessage): ImageContent[] {
  if (typeof content === 'string') return [];
  return content.filter(
    (part) => part.type === 'image' && !imageObstacle(part.mimeType, part.data.length),
  ) as ImageContent[];
}

function withoutImages(message: AgentMessage, leftOut: ReadonlySet<object>): AgentMessage {
  if (typeof message.content === 'string') return message;
  const content = message.content.map((part) => (leftOut.has(part) ? omitted : part));
  return { ...message, content } as AgentMessage;
}
