interface Part {
  type: string;
  value?: string;
  url?: string;
  children?: Part[];
}

/** Marks that end an address: Chinese has no blank between it and what follows. */
const marks = '，。、；：！？…“”‘’（）《》〈〉「」『』【】';
const mark = new RegExp(`[${marks}]`);
const address = new RegExp(`(https?://[^\\s${marks}]*[^\\s${marks}.,;:!?)])`);

/** Reads Markdown as Chinese is written: an address ends at the next mark, and a line where its writer has ended it. */
export function withChineseText(this: { data(): object }) {
  // Otherwise what follows an address would be read as a part of it, with all markup there.
  const { micromarkExtensions } = this.data() as { micromarkExtensions?: object[] };
  micromarkExtensions?.push({ disable: { null: ['protocolAutolink', 'wwwAutolink'] } });
  return (tree: Part) => {
    tree.children = tree.children?.flatMap(partsOf);
  };
}

function partsOf(part: Part): Part[] {
  const { type, value, url, children } = part;
  if (type === 'text') return textOf(value ?? '');
  if (type !== 'link') return [{ ...part, ...(children && { children: children.flatMap(partsOf) }) }];
  const written = children?.[0]?.value ?? '';
  const end = written.search(mark);
  if (end < 0 || !url?.endsWith(written)) return [part];
  const rest = written.slice(end);
  return [linkTo(url.slice(0, -rest.length), written.slice(0, end)), ...textOf(rest)];
}

const textOf = (text: string): Part[] =>
  text
    .split('\n')
    .flatMap((line, index) => [...(index > 0 ? [{ type: 'break' }] : []), ...line.split(address).map(partOfLine)]);

const partOfLine = (value: string, index: number): Part => (index % 2 ? linkTo(value) : { type: 'text', value });

const linkTo = (url: string, value = url): Part => ({ type: 'link', url, children: [{ type: 'text', value }] });
