import { Store } from "#window/lib";

/** What the user has written and not sent yet. */
export const draft = new Store("");

/** Puts a text behind what is written already, on a line of its own. */
export function appendToDraft(text: string): void {
  if (text) draft.set(draft.get().trim() ? `${draft.get()}\n${text}` : text);
}

/** The draft goes to the disk so often while the user writes, not at every key. */
const EVERY_MS = 500;

/**
 * Brings back what was being written when the page or the program ended, and has the host keep it from
 * now on. The browser's own storage would hold the words of sent messages long after their chat is deleted.
 */
export async function keepDraft(): Promise<void> {
  const { get, set } = window.kestrilon.draft;
  appendToDraft(await get());
  let timer: ReturnType<typeof setTimeout> | undefined;
  function save() {
    clearTimeout(timer);
    timer = undefined;
    set(draft.get()).catch(console.error);
  }
  draft.subscribe(() => {
    if (draft.get()) timer ??= setTimeout(save, EVERY_MS);
    else save(); // What has just been sent must not come back.
  });
}

/**
 * Requests the focus for the composer's field, which takes it as soon as it can, unless the user has
 * focused something else first.
 */
export const fieldWanted = new Store(false);
addEventListener("focusin", () => fieldWanted.set(false));
