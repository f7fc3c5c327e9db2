import { readStored, Store, writeStored } from "#window/lib";

const KEY = "kestrilon.draft";

/** What the user has written and not sent yet. It outlives the page and the program, however they end. */
export const draft = new Store(readStored(KEY) ?? "");
draft.subscribe(() => writeStored(KEY, draft.get() || null));

/** Puts a text behind what is written already, on a line of its own. */
export function appendToDraft(text: string): void {
  if (text) draft.set(draft.get().trim() ? `${draft.get()}\n${text}` : text);
}

/**
 * Requests the focus for the composer's field, which takes it as soon as it can, unless the user has
 * focused something else first.
 */
export const fieldWanted = new Store(false);
addEventListener("focusin", () => fieldWanted.set(false));
