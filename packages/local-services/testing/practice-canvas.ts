/*
 * Plays both the user and the application for the chat rules, with cards, edges and files held in
 * memory. `say` adds the user's words to the turns and asks `answerByRules` again and again; each
 * tool call it gets back is carried out by `#run`, and the result becomes a turn that the next
 * round reads. An answer without calls ends the loop. Turns, cards and files outlast a single
 * `say`, so later words build on earlier ones, and tests can set replies and fixed answers
 * beforehand or look at the cards, edges and calls afterwards.
 */
import type { ChatRequest, ChatTurn, OfferedTool } from '../chat/chat-request.js';
import { illustrator, type PictureMaker } from '../media/picture-maker.js';
import { answerByRules } from '../rules/chat-rules.js';
import { boundsOf, overlap } from '../rules/lay-out-cards.js';

/**
 * `callTool` cuts a longer string to 160 characters and refuses an empty one, which drops an
 * optional member and the whole object where it is required.
 */
const text = { type: 'string', minLength: 1, maxLength: 160 };
const list = (items: object) => ({ type: 'array', minItems: 1, maxItems: 100, items });
const object = (properties: Record<string, object>, required: string[] = []) => ({
  type: 'object',
  additionalProperties: false,
  properties,
  required,
});
/**
 * The keys are also the tools offered by default. An empty schema, as for `x` and `width`, lets
 * any value through unchanged.
 */
const schemas: Record<string, object> = {
  request_user_interaction: object({ title: text, steps: list({}) }, ['title', 'steps']),
  vevavi_create_node: object({
    title: text,
    text: { type: 'string', maxLength: 12_000 },
    prompt: text,
    interactionStepId: text,
    requestedKind: { anyOf: [{ const: 'image' }, { const: 'video' }] },
    sourceNodeIds: { type: 'array', items: text },
  }),
  vevavi_fill_node_text: object({ targetNodeId: text, title: text, text }, ['text']),
  vevavi_connect: object({ relations: list(object({ source: text, target: text }, ['source', 'target'])) }),
  vevavi_inspect: object({
    cursor: { type: 'integer', minimum: 0 },
    limit: { type: 'integer', maximum: 100 },
    nodeIds: list(text),
  }),
  vevavi_move_nodes: object({ positions: list(object({ nodeId: text, x: {}, y: {} })) }),
  vevavi_resize_node: object({ nodeId: text, width: {}, height: {} }),
  music_search: object({ query: text }),
  music_use: object({ trackId: text, targetNodeId: text }, ['trackId']),
  bash: object({ command: { type: 'string' } }, ['command']),
  project_file_publish: object({ projectRelativePath: text, title: text }, ['projectRelativePath']),
  asset_catalog_collect: object({ versionId: text }, ['versionId']),
  vevavi_asset_project: object({ versionId: text }, ['versionId']),
  custom_skill_intake: object({ action: { enum: ['check', 'install'] }, intakePath: text, name: text }),
  read: object({ path: text }, ['path']),
  write: object({ path: text, content: { type: 'string' } }, ['path', 'content']),
  ambrel_cli: object(
    {
      mode: { enum: ['inspect', 'execute'] },
      args: list(text),
      assetVersionIds: list(text),
      targetNodeId: text,
      sourceNodeIds: list(text),
    },
    ['args'],
  ),
};

export interface PracticeCard {
  id: string;
  title: string;
  text: string;
  x: number;
  y: number;
  width: number;
  height: number;
  items?: object[];
  groupId?: string;
}

/** A canvas whose tools do what the rules ask for, without an application. */
export class PracticeCanvas {
  readonly cards: PracticeCard[] = [];
  readonly edges: { source: string; target: string }[] = [];
  /**
   * Names of the tools called, in order, including calls that got a fixed answer. Its length is
   * the number that `interruptions` goes by.
   */
  readonly calls: string[] = [];
  /** What the user sees. */
  inSight?: object;
  /** What the user answers to the form. */
  answer: Record<string, unknown> | string = { status: 'submitted', source: 'form', values: {} };
  /** What the user says to the next forms instead. */
  readonly replies: string[] = [];
  /** What tools answer in place of doing something. */
  readonly answers = new Map<string, string>();
  /** Said right after the call of this number. */
  readonly interruptions = new Map<number, string>();
  /**
   * The most cards that one inspection returns. A small number makes the rules follow `nextCursor`
   * with few cards.
   */
  pageSize = 100;
  readonly turns: ChatTurn[] = [];
  /** The files by their paths. */
  readonly files = new Map<string, string>();
  system = '';
  pictures: PictureMaker = illustrator;
  readonly #tools: OfferedTool[];

  /**
   * With fewer names the rules meet a request that lacks tools, for which `callTool` gives
   * `undefined`. A name without a schema is still offered, and `callTool` then leaves its
   * arguments as they are.
   */
  constructor(names: readonly string[] = Object.keys(schemas)) {
    this.#tools = names.map((name) => ({
      name,
      description: '',
      parameters: schemas[name] as OfferedTool['parameters'],
    }));
  }

  /** Lets the rules work until they answer in words. */
  say(words: string): string {
    this.turns.push({ role: 'user', text: words, pictures: [] });
    // Sixty rounds are the limit, so rules that keep calling tools end in an error that lists the
    // calls instead of running forever.
    for (let step = 0; step < 60; step += 1) {
      const request: ChatRequest = {
        model: 'any',
        stream: true,
        system: this.system,
        turns: this.turns,
        tools: this.#tools,
      };
      const parts = answerByRules(request, this.pictures);
      // The ids hold the number of turns so far, which grows with each round, and the place of the
      // part, so calls of different rounds do not share one.
      const calls = parts.flatMap((part, index) =>
        'toolCall' in part
          ? {
              id: `call-${this.turns.length}-${index}`,
              name: part.toolCall.name,
              arguments: part.toolCall.arguments as Record<string, never>,
            }
          : [],
      );
      const answer = parts.map((part) => ('text' in part ? part.text : '')).join('');
      // The assistant's turn has to come before the results, which refer to its calls by id.
      this.turns.push({ role: 'assistant', text: answer, calls });
      if (calls.length === 0) return answer;
      for (const call of calls) {
        this.calls.push(call.name);
        this.turns.push({ role: 'tool', callId: call.id, text: this.#run(call.name, call.arguments) });
      }
      // Looked up once a round, after all its results are in, by the total so far: a round that
      // makes calls 3 and 4 finds the words kept under 4.
      const interruption = this.interruptions.get(this.calls.length);
      if (interruption) this.turns.push({ role: 'user', text: interruption, pictures: [] });
    }
    throw new Error(`The rules never came to an end: ${this.calls.join(', ')}`);
  }

  /**
   * Given fields win over the defaults, even the id, and so does a field given as `undefined`. The
   * card returned is the one on the canvas, so later moves and texts show in it.
   */
  add(card: Partial<PracticeCard>): PracticeCard {
    const added = {
      id: `n${this.cards.length + 1}`,
      title: '',
      text: '',
      x: 0,
      y: 0,
      width: 300,
      height: 160,
      ...card,
    };
    this.cards.push(added);
    return added;
  }

  // biome-ignore lint/suspicious/noExplicitAny: each tool has arguments of its own.
  #run(name: string, args: any): string {
    // A fixed answer leaves cards, edges and files untouched. An empty one counts as none, and the
    // tool does its ordinary work.
    const answer = this.answers.get(name);
    if (answer) return answer;
    switch (name) {
      case 'request_user_interaction':
        // Each form uses up one reply, as a message in place of form values; `answer` serves once
        // they have run out.
        if (this.replies.length > 0) {
          return JSON.stringify({ status: 'submitted', source: 'message', values: {}, message: this.replies.shift() });
        }
        // A string goes out as it is, so a test can also give text that is not JSON.
        return typeof this.answer === 'string' ? this.answer : JSON.stringify(this.answer);
      case 'vevavi_create_node': {
        const { id: nodeId } = this.add({ title: args.title, text: args.text ?? args.prompt, width: 220 });
        for (const source of args.sourceNodeIds ?? []) this.edges.push({ source, target: nodeId });
        return JSON.stringify({ nodeId });
      }
      case 'read':
        return this.files.get(args.path) ?? '';
      case 'write':
        this.files.set(args.path, args.content);
        return `Wrote ${args.path}`;
      case 'custom_skill_intake': {
        // Looks only at what was written to `files` before: without a `SKILL.md` that has the
        // catalog heading, checking and installing both get the same refusal.
        const isComplete = this.files.get(`${args.intakePath}/SKILL.md`)?.includes('## Catalog');
        if (!isComplete) return JSON.stringify({ verdict: 'Revise', blockers: ['The catalog is missing'] });
        return JSON.stringify(args.action === 'install' ? { status: 'installed' } : { verdict: 'Mechanical pass' });
      }
      case 'music_search': {
        const tracks = [
          { id: 'mist', title: 'Morning Mist', category: 'calm' },
          { id: 'train', title: 'Night Train', category: 'driving' },
        ];
        return JSON.stringify({ tracks });
      }
      case 'music_use':
        return JSON.stringify({ nodeIds: [this.add({ title: args.trackId, width: 150 }).id] });
      case 'ambrel_cli': {
        // The version id is made from the target, so a test can tell which card was generated for.
        // The card itself stays as it was.
        const artifactVersionIds = [`version of ${args.targetNodeId}`];
        return JSON.stringify({ status: 'delivered', nodeId: args.targetNodeId, artifactVersionIds });
      }
      case 'vevavi_connect':
        this.edges.push(...args.relations);
        break;
      case 'vevavi_inspect': {
        const { cursor = 0, nodeIds } = args;
        // The cursor counts within the cards asked for, so the filter has to come before the page
        // is cut.
        const cards = this.cards.filter(({ id }) => !nodeIds || nodeIds.includes(id));
        const page = cards.slice(cursor, cursor + this.pageSize);
        // With 250 cards and pages of 100, cursor 100 gives 200 as the next. Cursor 200 gives the
        // last 50 and no `nextCursor`, which tells the rules to stop.
        const nextCursor = cursor + page.length < cards.length ? { nextCursor: cursor + page.length } : {};
        // The rest of a card, its position and size, becomes the frame. A card without text gets
        // no description at all, and `JSON.stringify` leaves out an undefined group or `items`.
        const nodes = page.map(({ id, title, text, items, groupId, ...frame }) => ({
          id,
          title,
          groupId,
          ...(text && { description: text }),
          items,
          modality: items ? 'image' : 'text',
          frame,
        }));
        // Groups come from all cards asked for, not just from this page, and a group's frame takes
        // in its members on other pages, too.
        const groups = [...new Set(cards.flatMap(({ groupId }) => groupId ?? []))].map((id) => ({
          id,
          frame: boundsOf(this.#membersOf(id)),
        }));
        return JSON.stringify({
          vevavi: { inSight: this.inSight },
          page: nextCursor,
          groups,
          nodes,
          edges: this.edges,
        });
      }
      case 'vevavi_fill_node_text':
        this.card(args.targetNodeId).text = args.text;
        break;
      case 'vevavi_resize_node': {
        const { nodeId, width, height } = args;
        Object.assign(this.card(nodeId), { width, height });
        break;
      }
      case 'vevavi_move_nodes':
        for (const { nodeId, x, y } of args.positions) {
          // The id may be that of a group or of a card; no members means a card.
          const members = this.#membersOf(nodeId);
          const frame = members.length > 0 ? boundsOf(members) : this.card(nodeId);
          // The shift is worked out once, before anything moves, so that members keep their
          // distances: in a group whose frame starts at x 100, cards at 100 and 420 go to 200 and
          // 520 when it is sent to 200.
          const [across, down] = [x - frame.x, y - frame.y];
          for (const card of members.length > 0 ? members : [this.card(nodeId)]) {
            Object.assign(card, { x: card.x + across, y: card.y + down });
          }
        }
        break;
    }
    // Tools that only change the canvas end here, and so does a name without a case, such as
    // `bash`.
    return JSON.stringify({ status: 'done' });
  }

  /** A group lies right around them. */
  #membersOf(id: string): PracticeCard[] {
    return this.cards.filter(({ groupId }) => groupId === id);
  }

  /**
   * Throws for an unknown id, so a rule that fills, resizes or moves a card that does not exist
   * fails the test at that call.
   */
  card(id: string): PracticeCard {
    const card = this.cards.find((known) => known.id === id);
    if (!card) throw new Error(`No card ${id}`);
    return card;
  }

  /** Pairs of cards that cover each other. */
  overlaps(): string[] {
    // Each card is compared only with those after it, so a pair appears once, as "n1 n3", and no
    // card is paired with itself.
    return this.cards.flatMap((one, index) =>
      this.cards
        .slice(index + 1)
        .filter((other) => overlap(one, other))
        .map((other) => `${one.id} ${other.id}`),
    );
  }
}
