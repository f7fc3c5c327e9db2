import { Store } from "#window/lib";

/** What the user has written and not sent yet. */
export const draft = new Store("");

/** Puts a text behind what is written already, on a line of its own. */
export function appendToDraft(text: string): void {
  if (text) draft.set(draft.get().trim() ? `${draft.get()}\n${text}` : text);
}
