import type { ImageContent, TextContent, UserMessage } from '../messages.js';
import type { Model } from '../model.js';

/** What model services commonly take. */
const imageTypes = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);
const longestImageData = 5 * 1024 * 1024;

/** Why no model can be shown the image; `undefined` when it can. `dataLength` counts Base64 characters. */
export function imageObstacle(mimeType: string, dataLength: number): string | undefined {
  if (!imageTypes.has(mimeType)) return `models take no ${mimeType}`;
  if (dataLength > longestImageData) return 'it is too large for a model';
  return undefined;
}

/**
 * The parts of a message that the model's service accepts. One refused part would make it refuse every later request of the
 * conversation too.
 */
export function sendableContent(content: UserMessage['content'], model: Model): (TextContent | ImageContent)[] {
  const parts: (TextContent | ImageContent)[] =
    typeof content === 'string' ? [{ type: 'text', text: content }] : content;
  return parts.flatMap((part) => {
    if (part.type === 'text') return part.text.trim() ? [part] : [];
    const obstacle = model.input.includes('image')
      ? imageObstacle(part.mimeType, part.data.length)
      : 'this model cannot see images';
    return [obstacle ? { type: 'text', text: `[Image omitted: ${obstacle}]` } : part];
  });
}
