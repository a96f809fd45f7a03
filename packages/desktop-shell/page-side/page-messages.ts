/** What a page tells the shell. */
export type PageMessage =
  | { kind: 'invoke'; call: number; channel: string; arguments: Argument[] }
  | { kind: 'send'; channel: string; arguments: Argument[] }
  | { kind: 'file-path'; call: number; file: number }
  | { kind: 'key'; stroke: KeyStroke } // one that the page made no use of
  | { kind: 'link'; url: string } // that the user wants in a window of its own
  | { kind: 'resized' }
  | { kind: 'moved' }
  | { kind: 'focused' }
  | { kind: 'input' }
  | { kind: 'hidden'; hidden: boolean }
  | { kind: 'ground'; color: [red: number, green: number, blue: number] };

/** `[]` stands for `undefined`, which JSON does not know. */
export type Argument = [] | [unknown];

export interface KeyStroke {
  key: string;
  code: string; // the key's place, for keyboards whose letters are not Latin
  control: boolean;
  alt: boolean;
  shift: boolean;
  meta: boolean;
}

/** What the shell tells a page. */
export type ShellMessage =
  | { kind: 'result'; call: number; value?: unknown }
  | { kind: 'failure'; call: number; message: string; code?: string; details?: Readonly<Record<string, unknown>> }
  | { kind: 'push'; channel: string; payload?: unknown }
  | { kind: 'fetch'; address: string; call?: number }; // another message lies there, too large for the pipe

/** Names of two properties of the page's global object, made up anew for each run. */
export interface PageNames {
  binding: string; // the page's way to the shell; the connection takes it and removes the property
  receiver: string; // the shell's way to the page
}
