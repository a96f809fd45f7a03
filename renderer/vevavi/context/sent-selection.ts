import type { VevaviViewStore } from './vevavi-view.js';

// What is selected goes with one message of a conversation, until the user selects again.

/** The composer shows the selected cards there no longer, and the next message goes without them. */
export const markSent = (view: VevaviViewStore, draftKey: string): void =>
  change(view, (sentFrom) => [...sentFrom, draftKey]);

/** The message is in the composer again, and its cards with it. */
export const markUnsent = (view: VevaviViewStore, draftKey: string): void =>
  change(view, (sentFrom) => sentFrom.filter((key) => key !== draftKey));

/** The first message of a new conversation is under way to it. */
export const moveSent = (view: VevaviViewStore, from: string, to: string): void =>
  change(view, (sentFrom) => sentFrom.map((key) => (key === from ? to : key)));

function change(view: VevaviViewStore, changed: (sentFrom: readonly string[]) => string[]): void {
  view.update(({ selectionOrigin }) => {
    if (selectionOrigin === 'agent') return {};
    const sentFrom = changed(selectionOrigin?.sentFrom ?? []);
    return { selectionOrigin: sentFrom.length ? { sentFrom } : undefined };
  });
}
