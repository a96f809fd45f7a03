import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { describeAgain, descriptionIn } from './illustrator/recipe.js';

/**
 * Remembers what the pictures were drawn from that were handed out. They come back without that: nothing but what people see
 * of a picture leaves the application. Without a file it is forgotten at the end.
 */
export class DrawnPictures {
  readonly #file: string | undefined;
  readonly #descriptions: string[] = [];

  constructor(file: string | undefined) {
    this.#file = file;
  }

  async note(picture: Uint8Array): Promise<void> {
    const description = await descriptionIn(picture);
    if (!description) return;
    if (this.#file) appendFileSync(this.#file, `${description}\n`, { mode: 0o600 });
    else this.#descriptions.push(description);
  }

  /** The picture as it was handed out, or as it is where it came from elsewhere. */
  async recognise(picture: Uint8Array): Promise<Uint8Array> {
    const known = (await descriptionIn(picture)) ? undefined : await describeAgain(picture, this.#list());
    return known ?? picture;
  }

  #list(): readonly string[] {
    if (!this.#file || !existsSync(this.#file)) return this.#descriptions;
    return readFileSync(this.#file, 'utf8').split('\n').filter(Boolean);
  }
}
