import { Store } from "#window/lib";

const KEY = "kestrilon.draft";

/** What the user has written and not sent yet. It outlives a reload of the page. */
export const draft = new Store(sessionStorage.getItem(KEY) ?? "");
sessionStorage.removeItem(KEY);
addEventListener("pagehide", () => sessionStorage.setItem(KEY, draft.get()));

/** Puts a text behind what is written already, on a line of its own. */
export function appendToDraft(text: string): void {
  if (text) draft.set(draft.get().trim() ? `${draft.get()}\n${text}` : text);
}
