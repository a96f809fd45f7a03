/*
 * Answers a file either as a page of text or as an image, decided by its content. After the access
 * check the image type is looked up; a model that cannot see gets its note at that point, before
 * the whole file is read. Otherwise the bytes go to `imageResult`, or through `decodeText` to
 * `pageOf`, which picks the lines and adds notes on whatever is left out. `noteShown` then hears
 * which lines the answer holds whole.
 */
import { access, open, readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { type Static, Type } from '@sinclair/typebox';
import { type AgentTool, type AgentToolResult, textResult } from '../agent-tool.js';
import { imageObstacle } from '../protocols/sendable-content.js';
import { withoutEmbeddedFiles } from './embedded-files.js';
import { sniffImageType } from './image-type.js';
import { truncateHead } from './truncate-head.js';

/** How the tool reaches files. Every path is absolute. */
export interface ReadOperations {
  access(path: string): Promise<void>;
  readFile(path: string): Promise<Uint8Array>;
  detectImageMimeType(path: string): Promise<string | undefined>;
  /** What a model gets to see of an image: the file itself unless this is given. Fails for a damaged one. */
  copyImage?(image: Uint8Array): Promise<{ bytes: Uint8Array; contentType: string } | undefined>;
  /** Nothing when the bytes are no text. */
  decodeText(bytes: Uint8Array): string | undefined;
  /** Hears which lines of a text the answer holds whole, counted from 1. */
  noteShown?(path: string, bytes: Uint8Array, lines: { first: number; last: number; count: number }): void;
}

const linesPerPage = 2_000;

const parameters = Type.Object({
  path: Type.String({ minLength: 1, description: 'File to read, absolute or relative to the working folder' }),
  offset: Type.Optional(Type.Integer({ minimum: 1, description: 'First line to read, counted from 1' })),
  limit: Type.Optional(Type.Integer({ minimum: 1, description: `Lines to read, ${linesPerPage} if not given` })),
});

const localFiles: ReadOperations = {
  access,
  readFile,
  async detectImageMimeType(path) {
    const file = await open(path);
    try {
      // A file shorter than 16 bytes fills just part of the buffer; `bytesRead` keeps the zeros
      // behind it out of the check.
      const { buffer, bytesRead } = await file.read(Buffer.alloc(16), 0, 16, 0);
      return sniffImageType(buffer.subarray(0, bytesRead));
    } finally {
      await file.close();
    }
  },
  // A zero byte counts as the sign of a binary file. Other bytes that are not UTF-8 do not fail
  // here: they turn into replacement characters.
  decodeText: (bytes) => (bytes.includes(0) ? undefined : new TextDecoder().decode(bytes)),
};

/** `nonVisionImageNote`: for a model that cannot see, what it reads in place of an image. */
export function createReadToolDefinition(
  cwd: string,
  options: { operations?: ReadOperations; nonVisionImageNote?: string } = {},
): AgentTool {
  const { operations = localFiles, nonVisionImageNote } = options;
  return {
    name: 'read',
    label: 'read',
    description: 'Read a text file, page by page, or look at an image.',
    promptSnippet: 'Read file contents',
    parameters,
    async execute(_toolCallId, args) {
      const { path, offset = 1, limit = linesPerPage } = args as Static<typeof parameters>;
      const absolutePath = resolve(cwd, path);
      await operations.access(absolutePath);
      const mimeType = await operations.detectImageMimeType(absolutePath);
      if (mimeType && nonVisionImageNote) return textResult(`Image file [${mimeType}]\n${nonVisionImageNote}`);
      const bytes = await operations.readFile(absolutePath);
      if (mimeType) return imageResult(bytes, mimeType, operations);
      const content = operations.decodeText(bytes);
      if (content === undefined) throw new Error(`${path} is no text file`);
      const { text, ...lines } = pageOf(content, { path, offset, limit });
      // Gets the bytes as read, not the text shown, which may lack embedded files and has other
      // line ends.
      operations.noteShown?.(absolutePath, bytes, lines);
      return textResult(text);
    },
  };
}

async function imageResult(
  image: Uint8Array,
  fileType: string,
  { copyImage }: ReadOperations,
): Promise<AgentToolResult> {
  const text = `Image file [${fileType}]`;
  const whole = { bytes: image, contentType: fileType };
  // A copy that fails and one that answers nothing are treated alike: `shown` stays empty, and the
  // original then serves only to find the reason for the refusal.
  const shown = copyImage ? await copyImage(image).catch(() => undefined) : whole;
  const { bytes, contentType: mimeType } = shown ?? whole;
  // The bytes may be a view into a larger buffer, so offset and length must go along, or foreign
  // bytes would be encoded.
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
  // The size that counts is that of the base64 text, four characters for three bytes. An obstacle
  // of type or size goes before the damage.
  const obstacle = imageObstacle(mimeType, data.length) ?? (shown ? undefined : 'it is damaged');
  // An image that no model takes would only make the transcript heavy.
  if (obstacle) return textResult(`${text}. It cannot be shown: ${obstacle}.`);
  return {
    content: [
      { type: 'text', text },
      { type: 'image', data, mimeType },
    ],
  };
}

function pageOf(
  content: string,
  page: { path: string; offset: number; limit: number },
): { text: string; first: number; last: number; count: number } {
  const { path, offset, limit } = page;
  // Comes before the split into pages, so a picture uses up none of the page's bytes. Line numbers
  // stay true, since the text taken out contains no line break.
  const readable = withoutEmbeddedFiles(content);
  // One line break at the end closes the last line and opens no new one: `a\nb\n` has two lines.
  // An empty file has one empty line, so offset 1 is valid for it.
  const lines = readable.replaceAll('\r\n', '\n').replace(/\n$/, '').split('\n');
  if (offset > lines.length) throw new Error(`${path} has only ${lines.length} lines`);

  const wanted = lines.slice(offset - 1, offset - 1 + limit);
  const { text, truncation } = truncateHead(wanted.join('\n'));
  // The size limit may end the page early: from offset 2001, with 1,500 lines kept, the last is
  // 3500 and the next call starts at 3501.
  const last = offset - 1 + (truncation?.outputLines ?? wanted.length);
  // Whole lines are kept if at least the first fits, so a text shorter than that line means that
  // the line itself was cut.
  const isCut = text.length < (wanted[0]?.length ?? 0);
  const notes = [
    ...(readable === content ? [] : ['Embedded files are left out. They stay when you change the file with edit']),
    ...(isCut ? [`Line ${offset} is too long; this is its beginning`] : []),
    ...(last < lines.length ? [`Lines ${offset} to ${last} of ${lines.length}; go on with offset ${last + 1}`] : []),
  ];
  // A cut line is not shown whole, so `last` falls one below `first`: offset 7 gives 7 and 6, an
  // empty range.
  return {
    text: notes.length > 0 ? `${text}\n\n[${notes.join('. ')}]` : text || '(empty file)',
    first: offset,
    last: isCut ? offset - 1 : last,
    count: lines.length,
  };
}
