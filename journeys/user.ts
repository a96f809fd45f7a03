import { mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import type { MessageKey } from '../renderer/app/locale/message-catalog.js';
import { type MessageValues, translate } from '../renderer/app/locale/translate.js';
import type { Application } from './open-application.js';

/** Does what a person does, by the names that the application shows in the person's language. */
export class User {
  readonly #application: Application;

  constructor(application: Application) {
    this.#application = application;
  }

  get page(): Page {
    return this.#application.page;
  }

  reads(key: MessageKey, values?: MessageValues): string {
    return translate(this.#application.locale, key, values);
  }

  /** The first one of this name that can be seen. */
  button(key: MessageKey, values?: MessageValues): Locator {
    return this.page.getByRole('button', { name: this.reads(key, values) }).first();
  }

  async press(key: MessageKey, values?: MessageValues): Promise<void> {
    const button = this.button(key, values);
    // Nothing that costs money takes a click from a pointer that lay there before.
    await button.hover({ position: { x: 2, y: 2 } });
    await button.click();
  }

  /** The project gets a folder of its name in the user's home, which the answer is. */
  async createProject(name: string): Promise<string> {
    const folder = join(this.#application.home, name);
    mkdirSync(folder);
    await this.openFolder(folder);
    return folder;
  }

  /** Opens it as a new project, with what is in the folder. */
  async openFolder(folder: string): Promise<void> {
    await this.press('sidebar.newProject');
    this.#application.willChoose(folder);
    await this.press('project.create.selectFolder');
    await this.page.getByLabel(this.reads('project.create.nameLabel')).fill(basename(folder));
    await this.press('project.create.submit');
    await this.page.getByRole('toolbar', { name: this.reads('vevavi.tools') }).waitFor();
  }

  async leaveProject(name: string): Promise<void> {
    await this.press('workspace.backToProjectsFrom', { project: name });
    await this.button('sidebar.newProject').waitFor();
  }

  async openProject(name: string): Promise<void> {
    await this.page.getByRole('button', { name }).first().click();
    await this.cards().first().waitFor();
  }

  /** Shows the whole canvas, and waits until it stands still. */
  async showAll(): Promise<void> {
    await this.press('vevaviView.fitView');
    const view = this.page.locator('.react-flow__viewport');
    let before: string | null = null;
    const rests = async () => {
      const last = before;
      before = await view.getAttribute('style');
      return before === last;
    };
    await expect.poll(rests, { interval: 300 }).toBe(true);
  }

  cards(text?: string | RegExp): Locator {
    return this.page.locator('.react-flow__node', { hasText: text });
  }

  connections(): Locator {
    return this.page.locator('.react-flow__edge');
  }

  /** Writes on a new card. */
  async writeCard(text: string): Promise<void> {
    const before = await this.cards().count();
    await this.press('vevavi.newNode');
    await this.page.getByRole('menuitem', { name: this.reads('node.draftKind.text') }).click();
    await expect.poll(() => this.cards().count()).toBe(before + 1);
    // A new text opens by itself.
    await this.page.getByLabel(this.reads('artifact.textEditorLabel')).fill(text);
    await this.press('artifact.saveText');
    await this.page.getByRole('dialog').waitFor({ state: 'detached' });
    await this.cards(text).waitFor();
  }

  /** A card that is still to be filled by a model, with what it is to show. */
  async draftCard(kind: 'image' | 'video', prompt: string): Promise<void> {
    await this.press('vevavi.newNode');
    await this.#chooseDraft(kind, prompt);
  }

  /** Drafts a card that is made from the one before it. */
  async draftNextCard(source: string, kind: 'image' | 'video', prompt: string): Promise<void> {
    await this.cards(source).click();
    await this.page.locator('.over-cards > .source > .card-handle__grip').click();
    await this.#chooseDraft(kind, prompt);
  }

  async #chooseDraft(kind: 'image' | 'video', prompt: string): Promise<void> {
    const before = await this.cards().count();
    await this.page.getByRole('menuitem', { name: this.reads(`node.draftKind.${kind}`) }).click();
    await expect.poll(() => this.cards().count()).toBe(before + 1);
    await this.page.locator('.selected .creative-node--draft').waitFor();
    // Whoever has made a card can write at once what it is to show.
    await this.page.locator('.generation-bar [contenteditable]:focus').waitFor();
    await this.page.keyboard.type(prompt);
  }

  /** Opens a tool for the picture of a card. */
  async startImageTool(picture: string, tool: MessageKey): Promise<void> {
    await this.showAll();
    await this.cards(picture).first().click();
    const more = this.button('vevavi.nodeTools.more');
    await more.waitFor();
    // Among other cards, the whole bar is in the menu.
    const isFolded = await more.evaluate((button) => button.closest('.is-folded') !== null);
    const isInMenu = isFolded || tool.startsWith('imageTools.');
    if (isInMenu) await this.press('vevavi.nodeTools.more');
    await this.page.getByRole(isInMenu ? 'menuitem' : 'button', { name: this.reads(tool) }).click();
    await this.button('imageTools.submit').waitFor();
  }

  /** Draws a line from one card to the other. */
  async connect(source: string, target: string): Promise<void> {
    const before = await this.connections().count();
    await this.cards(source).hover();
    await this.cards(source).locator('.react-flow__handle.source').dragTo(this.cards(target));
    await expect.poll(() => this.connections().count()).toBe(before + 1);
  }

  async group(...texts: string[]): Promise<void> {
    const [first, ...others] = texts;
    await this.cards(first).click();
    for (const text of others) await this.cards(text).click({ modifiers: ['Shift'] });
    const cards = await this.cards().count();
    await this.press('vevavi.createGroup');
    await expect.poll(() => this.cards().count()).toBe(cards + 1);
  }

  /** Drags a file or folder onto the middle of the canvas. */
  async drop(path: string): Promise<void> {
    const canvas = (await this.page.locator('.react-flow__pane').boundingBox())!;
    const place = { x: canvas.x + canvas.width / 2, y: canvas.y + canvas.height / 2 };
    const data = { items: [], files: [path], dragOperationsMask: 1 };
    const session = await this.page.context().newCDPSession(this.page);
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await session.send('Input.dispatchDragEvent', { type, ...place, data });
    }
    await session.detach();
  }

  /** An entry of the menu that belongs to the canvas itself. */
  async chooseOnCanvas(key: MessageKey): Promise<void> {
    await this.page.locator('.react-flow__pane').click({ button: 'right', position: { x: 20, y: 120 } });
    await this.page.getByRole('menuitem', { name: this.reads(key) }).click();
  }

  /** Every card with its place, and what is connected. */
  readCanvas(): Promise<string[]> {
    return this.page
      .locator('.react-flow__node, .react-flow__edge')
      .evaluateAll((elements) =>
        elements.map((element) => `${element.ariaLabel} ${(element as HTMLElement).style.transform}`).sort(),
      );
  }

  /** Writes to the agent, also in the middle of its work. */
  async say(text: string): Promise<void> {
    const field = this.page.getByRole('textbox', { name: this.reads('agent.composer.inputLabel') });
    await field.fill(text);
    await field.press('Enter');
    await this.page
      .getByRole('list', { name: this.reads('agent.activityStream') })
      .getByText(text)
      .waitFor();
  }

  /** All that the user has said in this conversation. */
  readOwnWords(): Promise<string[]> {
    return this.page.locator('.turn--user').allInnerTexts();
  }

  /** The points that the account still has. */
  async readBalance(): Promise<number> {
    return Number((await this.page.locator('.account-menu__usage strong').textContent())?.replace(/\D/g, ''));
  }
}
