import './timeline.css';
import { type AnchorHTMLAttributes, memo, type ReactNode } from 'react';
import Markdown, { type Components, defaultUrlTransform, type Options } from 'react-markdown';
import remarkCjkFriendly from 'remark-cjk-friendly';
import remarkGfm from 'remark-gfm';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { plainText } from '../approvals/plain-text.js';
import { withChineseText } from './chinese-markdown.js';
import { growingMarkdown, isTooMuchToDraw, markdownBlocks, withoutHeapsOfAccents } from './markdown-blocks.js';
import { useRevealedText } from './use-revealed-text.js';

const musicPackageAnchor = '#ambrel-settings-music-package';

/** What the agent writes. It is shown and never run: HTML stays text, and addresses that do something are dropped. */
export const MessageResponse = memo(function MessageResponse({
  text,
  animating = false,
}: {
  text: string;
  /** The answer is still being written. */
  animating?: boolean;
}): ReactNode {
  const blocks = markdownBlocks(useRevealedText(text, animating));
  return (
    <div className="answer" lang={textLanguage(text)}>
      {blocks.map((block, index) => (
        <MarkdownBlock key={index} text={animating && index === blocks.length - 1 ? growingMarkdown(block) : block} />
      ))}
    </div>
  );
});

/** The parts of an answer that are written in lines. Each of them may be in another script. */
const written = /^(?:p|h\d|ul|ol|blockquote|table)$/;

/** Lets every part of an answer run in the direction of its own script. */
function withDirections() {
  return ({ children }: { children: { tagName?: string; properties?: Record<string, unknown> }[] }) => {
    for (const { tagName = '', properties } of children)
      if (properties && written.test(tagName)) properties.dir = 'auto';
  };
}

const markdownOptions: Options = {
  remarkPlugins: [remarkGfm, remarkCjkFriendly],
  rehypePlugins: [withDirections],
  urlTransform: (address) => (address === musicPackageAnchor ? address : defaultUrlTransform(address)),
  components: {
    a: ({ node: _, ...attributes }) => <MessageLink {...attributes} />,
    // People copy it into their terminals.
    code: ({ node: _, children, ...attributes }) => (
      <code {...attributes}>{typeof children === 'string' ? plainText(children) : children}</code>
    ),
    // To load a picture would tell its server who reads this, and whatever else the address holds.
    img: ({ src, alt }) => <MessageLink href={typeof src === 'string' ? src : undefined}>{alt || src}</MessageLink>,
    // Numbers hang to the left of their text, where those of more than two digits would be cut off.
    ol: ({ node, start = 1, ...attributes }) => {
      const items = node?.children.filter(({ type }) => type === 'element') ?? [];
      const digits = String(start + items.length - 1).length;
      const style = digits > 2 ? { paddingInlineStart: `${digits + 1}ch` } : undefined;
      return <ol {...attributes} start={start} style={style} />;
    },
    table: ({ node: _, ...attributes }) => (
      <div className="answer__table">
        <table {...attributes} />
      </div>
    ),
  } satisfies Components,
};

const chineseOptions: Options = {
  ...markdownOptions,
  remarkPlugins: [remarkGfm, remarkCjkFriendly, withChineseText],
};

const MarkdownBlock = memo(function MarkdownBlock({ text }: { text: string }): ReactNode {
  const readable = withoutHeapsOfAccents(text);
  if (isTooMuchToDraw(readable)) return <pre>{readable}</pre>;
  const options = /\p{Script=Han}/u.test(readable) ? chineseOptions : markdownOptions;
  return <Markdown {...options}>{readable}</Markdown>;
});

/**
 * Opens outside the application, or the settings where the agent asks for the music package. Footnotes are looked up in
 * their own answer: others number theirs alike.
 */
export function MessageLink({ href, onClick, ...attributes }: AnchorHTMLAttributes<HTMLAnchorElement>): ReactNode {
  // An address without a scheme would lead to a place within the application.
  if (!href || !/^(?:#|[a-z][a-z\d+.-]*:)/i.test(href)) return <span>{attributes.children}</span>;
  if (!href.startsWith('#')) {
    return (
      <a target="_blank" rel="noreferrer" title={href} {...attributes} href={href} onClick={onClick}>
        {attributes.children}
        {namesOtherHost(attributes.children, href) && ` (${new URL(href).host})`}
      </a>
    );
  }
  return (
    <a
      {...attributes}
      href={href}
      onClick={(event) => {
        onClick?.(event);
        if (event.defaultPrevented) return;
        event.preventDefault();
        if (href === musicPackageAnchor) openMusicPackageSettings();
        else showInAnswer(event.currentTarget, href.slice(1));
      }}
    />
  );
}

/** Whether the words of a link are an address elsewhere than where it leads. */
function namesOtherHost(children: ReactNode, href: string): boolean {
  const [, named] =
    /^(?:https?:\/\/)?(?:www\.)?((?:[\w-]+\.)+[a-z]{2,})(?![\w.-])/i.exec([children].flat().join('')) ?? [];
  const host = URL.canParse(href) ? new URL(href).hostname : '';
  return named !== undefined && host !== '' && !`.${host}`.endsWith(`.${named.toLowerCase()}`);
}

export function openMusicPackageSettings(): void {
  ambrelDesktop()
    ?.openSettings('music-package')
    .catch((error) => reportClientError('renderer.settings-link.open-failed', error));
}

function showInAnswer(link: HTMLElement, id: string): void {
  const place = link.closest('.answer')?.querySelector(`[id="${CSS.escape(id)}"]`);
  place?.scrollIntoView({ block: 'nearest' });
}
