const databaseName = 'ambrel-desktop-kept-texts.v2';
const storeName = 'texts';

/**
 * The places where something may be written and not sent yet. What belongs to a card, a canvas, a conversation or a project
 * is stored with it instead, where the agent, a copy and another computer find it.
 */
export type KeptPlace =
  | `draft:${string}` // a message, or the prompt at a card
  | `sent:${string}` // messages that may not have arrived
  | `bar:${string}` // the settings at a card
  | `card:${string}` // a text whose editor is open
  | `plan:${string}` // the answers to a question that still stands
  | `mask:${string}` // what is painted over a picture, and what is to happen there
  | `references:${string}` // the dialog that starts from several cards
  | 'feedback';

interface KeptText {
  value: unknown;
}

/**
 * What the user has written and neither sent nor saved, by its place. It outlives the window, whatever closes it: it is on
 * the disk within a moment, while the browser may hold back changes of its local storage for a minute. Without a database
 * texts last as long as the page. Nothing is dropped by number or age: only whoever keeps a text knows when it has arrived.
 */
class KeptTexts {
  readonly #values = new Map<string, unknown>();
  readonly #unwritten = new Set<string>();
  #database: IDBDatabase | undefined;
  #isWriting = false;

  /** Reads all of them. Call it before anybody asks for one. */
  async open(): Promise<void> {
    try {
      const database = await openDatabase();
      const store = database.transaction(storeName, 'readonly').objectStore(storeName);
      const [keys, texts] = await Promise.all([done(store.getAllKeys()), done<KeptText[]>(store.getAll())]);
      for (const [index, key] of keys.entries()) this.#values.set(String(key), texts[index]!.value);
      // Such as when the user clears the data of the browser.
      database.onclose = () => {
        this.#database = undefined;
      };
      this.#database = database;
      // The last letter must not wait for the one before it.
      window.addEventListener('pagehide', () => this.#writeDown());
    } catch (error) {
      console.warn('Unsaved texts will not outlive this window', error);
    }
  }

  read<Value>(key: KeptPlace): Value | undefined {
    return this.#values.get(key) as Value | undefined;
  }

  keep(key: KeptPlace, value: object): void {
    this.#values.set(key, value);
    this.#write(key);
  }

  forget(key: KeptPlace): void {
    if (this.#values.delete(key)) this.#write(key);
  }

  #write(key: string): void {
    this.#unwritten.add(key);
    // One writing at a time: whoever types on meanwhile is written down with the next.
    if (!this.#isWriting) this.#writeDown();
  }

  #writeDown(): void {
    if (!this.#database || this.#unwritten.size === 0) return;
    this.#isWriting = true;
    const transaction = this.#database.transaction(storeName, 'readwrite');
    const store = transaction.objectStore(storeName);
    for (const changed of this.#unwritten) {
      const text: KeptText = { value: this.#values.get(changed) };
      if (this.#values.has(changed)) store.put(text, changed);
      else store.delete(changed);
    }
    // By itself it would wait for this page, which may be gone by then.
    transaction.commit();
    this.#unwritten.clear();
    const goOn = () => {
      this.#isWriting = false;
      this.#writeDown();
    };
    transaction.oncomplete = goOn;
    transaction.onabort = () => {
      console.warn('An unsaved text could not be kept', transaction.error);
      goOn();
    };
  }
}

export const keptTexts = new KeptTexts();

function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open(databaseName, 1);
  request.onupgradeneeded = () => void request.result.createObjectStore(storeName);
  return done(request);
}

function done<Value>(request: IDBRequest<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
