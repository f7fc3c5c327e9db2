import { Store } from "#window/lib";

/** What the user has written and not sent yet. */
export const draft = new Store("");

/** Puts a text behind what is written already, on a line of its own. */
export function appendToDraft(text: string): void {
  if (text) draft.set(draft.get().trim() ? `${draft.get()}\n${text}` : text);
}

/**
 * Brings back what was being written when the page or the program ended, and has the host keep every
 * change from now on. The browser's own storage would hold the words of sent messages long after their
 * chat is deleted.
 */
export async function keepDraft(): Promise<void> {
  const { get, set } = window.kestrilon.draft;
  appendToDraft(await get());
  draft.subscribe(() => void set(draft.get()).catch(console.error));
}

/**
 * Requests the focus for the composer's field, which takes it as soon as it can, unless the user has
 * focused something else first.
 */
export const fieldWanted = new Store(false);
addEventListener("focusin", () => fieldWanted.set(false));
