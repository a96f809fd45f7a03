/*
 * Sets what may go into an HTML publication and what may come out of it. A call passes
 * `normalizeHtmlPublishInput`, which trims and measures the page and checks its placeholders and
 * title; a result passes `normalizeHtmlPublication`, which takes an exact set of members. The tool
 * definition joins both with the schema for the model. The schema counts characters and the
 * normalizer bytes, so input that fits the schema may still be refused.
 */
import { foldWhiteSpace } from '../../platform/file-names.js';
import { exactRecord, id, oneOf, type ValueTest, wholeNumber } from '../../shared/contracts/value-tests.js';
import { MAX_GENERATED_IMAGE_BYTES } from '../../shared/files/asset-size-policy.js';
import { extractHtmlAssetIds } from '../../shared/files/html-asset-placeholders.js';
import { redactRuntimeLocators } from '../kernel/tool-json.js';
import { htmlEmbeddingLimits } from '../providers/create-local-html-artifact.js';
import type { ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { isFileAssetRef, isOpaqueId, objectInput } from './adapter-shape.js';

export const HTML_PUBLISH_CAPABILITY = 'document.html.publish';
export const HTML_PUBLISH_AGENT_TOOL_NAME = 'html_publish';
export const HTML_PUBLISH_ITEM_ID = 'publish';
export const HTML_PUBLISH_SPEC_VERSION = 1;
export const HTML_PUBLISH_ADAPTER_ID = 'builtin.document.html.publish';
export const HTML_PUBLISH_ADAPTER_VERSION = '1';

/**
 * Used by the schema and by `safeTitle`, so that the model is told the limits that hold.
 */
const title = { shortest: 2, longest: 100 };
/**
 * In bytes of UTF-8, after trimming.
 */
const shortestPage = 80;

export type HtmlPublishInput = {
  title: string;
  /** Names its pictures as `{{asset:VERSION_ID}}`. */
  html: string;
};

/** Where the new page is. */
export type HtmlPublication = {
  schema: 'ambrel.document.html.publish.v1';
  assetRef: { assetId: string; versionId: string; shape: 'file' };
  name: string;
  kind: 'html';
  size: number;
  embeddedAssetCount: number;
  status: 'published';
};

/**
 * Refuses unknown members instead of dropping them, so that the caller learns that they have no
 * effect. Normalizing the result again changes nothing in the page, as it is trimmed already.
 */
export function normalizeHtmlPublishInput(value: unknown): HtmlPublishInput {
  const { title: name, html, ...others } = objectInput(value, `${HTML_PUBLISH_CAPABILITY} input`);
  if (Object.keys(others).length > 0) throw new Error(`${HTML_PUBLISH_CAPABILITY} input only allows title and html`);
  if (typeof html !== 'string') throw new Error('HTML publish html is invalid');
  const page = html.trim();
  // Measured after the trim: 70 bytes of markup with 20 spaces around them count as 70 and are too
  // short.
  const size = Buffer.byteLength(page);
  if (size < shortestPage || size > htmlEmbeddingLimits.sourceBytes) {
    throw new Error('HTML publish html size must be between 80 B and 80 KB');
  }
  // A page without placeholders passes, since `every` holds for an empty list.
  if (!extractHtmlAssetIds(page).every(isOpaqueId)) {
    throw new Error('HTML publish Asset placeholders must contain at most 12 opaque versionIds');
  }
  return { title: safeTitle(name), html: page };
}

/** Refused instead of rewritten: the agent would look for the page under the title that it gave. */
function safeTitle(value: unknown): string {
  if (typeof value !== 'string') throw new Error('HTML publish title is invalid');
  // The length is that of the folded NFC form: an "e" followed by a combining acute accent has two
  // code units, becomes one, and is refused as too short.
  const name = foldWhiteSpace(value.normalize('NFC'));
  if (name.length < title.shortest || name.length > title.longest) {
    throw new Error('HTML publish title length must be between 2 and 100');
  }
  // The redaction serves as a test here: if it would change the title, the title holds something
  // that must not be published.
  if (redactRuntimeLocators(name) !== name) {
    throw new Error('HTML publish title contains a Runtime locator or secret');
  }
  return name;
}

/**
 * `satisfies` makes the compiler ask for a test for each member of `HtmlPublication`, so a member
 * added to the type cannot be forgotten here.
 */
const isPublication = exactRecord({
  schema: oneOf('ambrel.document.html.publish.v1'),
  assetRef: isFileAssetRef,
  name: id(160),
  kind: oneOf('html'),
  size: wholeNumber(1, MAX_GENERATED_IMAGE_BYTES),
  embeddedAssetCount: wholeNumber(0),
  status: oneOf('published'),
} satisfies Record<keyof HtmlPublication, ValueTest>);

/** Normalizes a publication: with these members and no others, there is no place in it for a path or a secret. */
export function normalizeHtmlPublication(value: unknown): HtmlPublication {
  // Nothing is converted or copied: the caller gets back the object that it gave.
  if (!isPublication(value)) throw new Error(`${HTML_PUBLISH_CAPABILITY} output is invalid`);
  return value as HtmlPublication;
}

export const htmlPublishToolDefinition: ToolDefinition = {
  spec: {
    capability: HTML_PUBLISH_CAPABILITY,
    specVersion: HTML_PUBLISH_SPEC_VERSION,
    category: 'document',
    model: {
      name: HTML_PUBLISH_AGENT_TOOL_NAME,
      description:
        'Publish a verified, self-contained HTML Asset Version that any Vevavi can use, without creating a Node. The HTML may contain only safe static HTML and CSS. Write images as {{asset:VERSION_ID}}, with an ID from an asset catalog or version query. To place the page on the Vevavi, pass the returned versionId to vevavi_asset_project in a later turn.',
      inputSchema: {
        type: 'object',
        additionalProperties: false,
        required: ['title', 'html'],
        properties: {
          title: { type: 'string', minLength: title.shortest, maxLength: title.longest },
          // The limits hold for bytes: 80 of them may be 27 characters.
          html: { type: 'string', minLength: 27, maxLength: htmlEmbeddingLimits.sourceBytes },
        },
      },
    },
    outputSchema: { type: 'object', additionalProperties: false },
  },
  normalizeInput: normalizeHtmlPublishInput,
  normalizeOutput: normalizeHtmlPublication,
};
