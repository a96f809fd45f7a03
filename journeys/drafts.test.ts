/*
 * Drives the built application from its window and checks what reaches the scripted online
 * services and the disk. In the first test three image drafts are made by the agent, then changed
 * by hand and by the agent, some changes overlapping, and the test compares three views of them:
 * what the cards show, what the agent reads of them, and what is ordered. The helpers script the
 * agent's answers before the user speaks, as an answer has to be waiting when the chat request
 * comes. The second test closes the window on an open text editor and looks for its text on disk.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { generationModel } from '../shared/generation/generation-interaction-fields.js';
import { type Application, openApplication } from './open-application.js';
import { User } from './user.js';

/**
 * Chosen so that readOrders can tell the uploads apart by red against blue: ferry has 255 against
 * 0, jar 0 against 136. Another colour here has to keep that difference.
 */
const colours = { ferry: '#ff8800', jar: '#008888' };
const arrives = { timeout: 40_000 };

/**
 * Just the parts of the answer to vevavi_inspect that are compared here. Edges name their cards by
 * id, so readAsAgent turns them into titles.
 */
interface InspectedCanvas {
  nodes: {
    id: string;
    title: string;
    prompt?: string;
    generation?: { model?: string; parameters?: Record<string, string> };
  }[];
  edges: { source: string; target: string }[];
}

const callOf = (name: string, args: object) => ({ parts: [{ toolCall: { name, arguments: args } }] });

/** The agent calls these tools, one after another, and is done. */
async function letAgent({ services }: Application, ...calls: [name: string, args: object][]): Promise<void> {
  // Each call becomes a chat answer of its own, and the closing text comes as one more. Two calls
  // therefore use up three scripted answers.
  const steps = calls.map(([name, args]) => callOf(name, args));
  const last = { parts: [{ text: 'There you are.' }] };
  await services.script(...[...steps, last].map((chat) => ({ service: 'chat' as const, chat })));
}

async function say(application: Application, user: User, words: string): Promise<void> {
  const answers = user.page.getByText('There you are.');
  // The same closing words stay on the page from earlier turns, so waiting for them to be visible
  // would succeed at once. Counting first makes it wait for one more than before.
  const before = await answers.count();
  await user.say(words);
  await expect.poll(() => answers.count(), arrives).toBe(before + 1);
  expect(application.readTroubles()).toEqual([]);
}

/** What the agent reads of a card when the user says this, with its sources by name. */
async function readAsAgent(application: Application, user: User, words: string) {
  // The inspection is there for its result: the application sends that back in the next chat
  // request, where it can be read.
  await letAgent(application, ['vevavi_inspect', {}]);
  await say(application, user, words);
  const request = (await application.services.requests('chat')).at(-1)?.body as {
    messages: { content: { content: { text: string }[] }[] }[];
  };
  // The last chat request is the one that follows the tool call, and its last message carries the
  // tool's result as JSON text.
  const text = request.messages.at(-1)!.content[0]!.content[0]!.text;
  const { nodes, edges }: InspectedCanvas = JSON.parse(text);
  // Ids differ from run to run, so prompts and sources are compared by title. An id that is not
  // among the nodes throws here and fails the test.
  const titleOf = (id: string) => nodes.find((node) => node.id === id)!.title;
  return (title: string) => {
    const { id: cardId, prompt, generation } = nodes.find((node) => node.title === title)!;
    return {
      prompt: prompt?.replace(/\(card (\S+)\)/g, (_, id) => titleOf(id)),
      model: generation?.model && generationModel(generation.model)!.command,
      shape: generation?.parameters?.['aspect-ratio'],
      sources: edges.filter(({ target }) => target === cardId).map(({ source }) => titleOf(source)),
    };
  };
}

/** What the service is told to make, with the pictures by their names. */
async function readOrders({ services }: Application) {
  // Promise.all keeps the order of the uploads however long each picture takes to decode. The
  // splice below depends on that order.
  const sent = await Promise.all(
    (await services.requests('upload')).map(async ({ body }) => {
      const { dominant } = await sharp(body as Uint8Array).stats();
      return dominant.r > dominant.b ? 'ferry.png' : 'jar.png';
    }),
  );
  return (await services.requests('run-create')).map(({ body }) => {
    const { agent, params } = body as {
      agent: { name: string };
      params: { textDescription: string; aspectRatio?: string; image?: string[] };
    };
    const { textDescription: prompt, aspectRatio: shape, image } = params;
    // Each order takes as many uploads from the front as it has pictures: with two uploads, an
    // order with two pictures takes both. Without pictures the length is undefined, which splice
    // counts as 0, so the list is empty and nothing is used up.
    return { prompt, model: agent.name, shape, sources: sent.splice(0, image?.length) };
  });
}

test('drafts are made, corrected by hand and by the agent, and ordered as the card says in the end', async () => {
  const application = await openApplication();
  const user = new User(application);
  const { page } = user;
  const bar = page.getByRole('textbox', { name: user.reads('directGeneration.label') });
  const idOf = async (title: string) => (await user.cards(title).getAttribute('data-id'))!;
  // Types key by key behind what is already there, whereas fill would replace the whole text. The
  // click on the card comes first, as the bar belongs to the selected card.
  const writeAtEnd = async (title: string, words: string) => {
    await user.cards(title).click();
    await bar.click();
    await page.keyboard.press('Control+End');
    await page.keyboard.type(words);
  };
  await user.press('auth.signIn');
  await user.createProject('Posters');
  const own = join(application.home, 'Pictures');
  mkdirSync(own);
  for (const [name, background] of Object.entries(colours)) {
    const picture = sharp({ create: { width: 300, height: 200, channels: 3, background } });
    writeFileSync(join(own, `${name}.png`), await picture.png().toBuffer());
    await user.drop(join(own, `${name}.png`));
    await user.cards(`${name}.png`).waitFor();
  }
  await page.keyboard.press('Escape');

  // The order counts: [^1] in the prompt stands for the first id, jar.png, and [^2] for the
  // second, ferry.png.
  const sources = [await idOf('jar.png'), await idOf('ferry.png')];
  const poster = { title: 'Poster', prompt: 'Put [^1] onto the deck of [^2]', sourceNodeIds: sources };
  const flyer = { title: 'Flyer', prompt: 'A blue flyer with the year 2025' };
  const generation = { kind: 'image', aspectRatio: '4:3' };
  const banner = { title: 'Banner', prompt: 'A green banner' };
  // No draft names a model, so the gpt-image read later is what the application chose itself.
  const drafts = [poster, flyer, banner].map((draft) => ({ ...draft, requestedKind: 'image', generation }));
  await letAgent(application, ...drafts.map((draft): [string, object] => ['vevavi_create_node', draft]));
  await say(application, user, 'Make a poster, a flyer and a banner. Only make the drafts.');
  await user.showAll();
  await user.cards('Put jar.png onto the deck of ferry.png').waitFor();

  // By hand. The message leaves right after the last letter.
  await user.cards('Flyer').click();
  // The message that follows is sent without a pause, so this fails if the agent is shown the
  // prompt from before the edit.
  await bar.fill('A red flyer with the year 2027');
  expect((await readAsAgent(application, user, 'What will they be?'))('Flyer')).toEqual({
    prompt: 'A red flyer with the year 2027',
    model: 'gpt-image',
    shape: '4:3',
    sources: [],
  });
  await user.cards('Poster').click();
  // Moves ferry.png ahead of jar.png among the sources. The sentence keeps its wording, but the
  // numbers of the pictures in the order change places, which the last comparison relies on.
  await page.getByRole('button', { name: 'ferry.png: drag' }).press('Alt+ArrowLeft');
  await writeAtEnd('Poster', ' at dawn');

  // By the agent, while the user writes at one of them, and never did at another. What he sees there stays, and undo brings the agent's words.
  const update = { generation: { kind: 'image', aspectRatio: '16:9' } };
  // Three different cases: the poster gets a new text while the user is writing there, the flyer
  // just a new shape so that its text must stay, and the banner a text, a model and a shape.
  const updates = [
    { nodeId: await idOf('Poster'), text: 'A mug', ...update },
    { nodeId: await idOf('Flyer'), ...update },
    {
      nodeId: await idOf('Banner'),
      text: 'A green banner with a star',
      generation: { kind: 'image', model: 'nano-banana-2', aspectRatio: '21:9' },
    },
  ];
  // The delay leaves time to type into the poster before the update lands. No closing words are
  // scripted, which is why the user speaks through user.say below and not through say, which would
  // wait for them.
  await application.services.script({
    service: 'chat',
    delayMs: 5_000,
    chat: callOf('vevavi_update_nodes', { updates }),
  });
  await user.say('All in landscape');
  await writeAtEnd('Poster', ', with gulls');
  // Shows that the agent's text has landed before the user leaves the bar. Without this wait the
  // two changes might come in the other order.
  await user.cards('A mug').waitFor();
  // A click on the empty canvas takes the focus from the bar, after which the card shows the
  // user's words again.
  await page.locator('.react-flow__pane').click({ position: { x: 20, y: 120 } });
  const corrected = 'Put jar.png onto the deck of ferry.png at dawn, with gulls';
  await user.cards(corrected).waitFor();
  // The agent's text and the user's are separate steps: one undo shows A mug, one redo the
  // corrected sentence.
  await user.press('vevavi.undoShortcutLabel');
  await user.cards('A mug').waitFor();
  await user.press('vevavi.redoShortcutLabel');
  await user.cards(corrected).waitFor();

  // In the middle of a word.
  await writeAtEnd('Flyer', ' and a gull');
  await application.restart();
  await user.openProject('Posters');
  // The last letters may still have been on their way to the disk.
  const face = user.cards('A red flyer with the year 2027 and');
  // Matches the flyer's text up to "and", so it holds whether or not the letters after it were
  // saved. The exact text is then taken from the card itself.
  await face.waitFor();
  const read = await readAsAgent(application, user, 'What will they be now?');
  // All three come from a single inspection, so they describe the same moment.
  const [posterRead, flyerRead, bannerRead] = [read('Poster'), read('Flyer'), read('Banner')];
  // The two changes are merged by field: the words are the user's, the shape is the agent's 16:9,
  // and the sources stand in the order made by hand.
  expect(posterRead).toEqual({
    prompt: corrected,
    model: 'gpt-image',
    shape: '16:9',
    sources: ['ferry.png', 'jar.png'],
  });
  // The model was set as nano-banana-2. What is compared is its command, nano-banana-edit, the
  // name that the order carries too.
  expect(bannerRead).toEqual({
    prompt: 'A green banner with a star',
    model: 'nano-banana-edit',
    shape: '21:9',
    sources: [],
  });
  expect(flyerRead).toEqual({
    prompt: await face.locator('p').innerText(),
    model: 'gpt-image',
    shape: '16:9',
    sources: [],
  });

  // Not all of them are in sight where the window was left.
  await user.showAll();
  // Waiting for one order, then for two, fixes their sequence, which the final comparison needs:
  // poster, banner, flyer.
  for (const [at, title] of ['Poster', 'Banner'].entries()) {
    await user.cards(title).click();
    await user.press('directGeneration.submitWithPower');
    await user.press('agent.approval.allowOnce');
    await expect.poll(() => readOrders(application), arrives).toHaveLength(at + 1);
  }
  const { prompt, shape } = flyerRead;
  const args = ['gpt-image', '--prompt', prompt, '--aspect-ratio', shape];
  // The flyer is ordered by the agent and not with its button. Prompt and shape are those read
  // from the card, so the order can be compared with the same reading.
  const order = { mode: 'execute', args, description: prompt, targetNodeId: await idOf('Flyer') };
  await letAgent(application, ['ambrel_cli', order]);
  // Not say, as the closing words are scripted to follow the tool call, and that waits for the
  // approval pressed next.
  await user.say('Generate it automatically');
  await user.press('agent.approval.allowOnce');
  // An order names pictures by their place among its sources. With ferry.png first, the prompt
  // becomes "Put image 2 onto the deck of image 1 at dawn, with gulls".
  const numbered = corrected.replace('ferry.png', 'image 1').replace('jar.png', 'image 2');
  await expect
    .poll(() => readOrders(application), arrives)
    .toEqual([{ ...posterRead, prompt: numbered }, bannerRead, flyerRead]);
}, 300_000);

test('a text whose editor was open when the window closed is in its file after the next start', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  const folder = await user.createProject('Film');
  await user.writeCard('Scene one');
  await user.cards('Scene one').dblclick();
  await user.page.getByLabel(user.reads('artifact.textEditorLabel')).fill('Scene one\n\nScene two');
  // The editor is neither closed nor left before this, so closing the window has to save the text.
  await application.restart();
  await user.openProject('Film');
  const file = join(folder, 'Vevavies', 'Untitled canvas', 'Scene one.md');
  // The file ends with a line break that was not typed. Its name is still that of the first line,
  // which did not change.
  await expect.poll(() => readFileSync(file, 'utf8'), arrives).toBe('Scene one\n\nScene two\n');
});
