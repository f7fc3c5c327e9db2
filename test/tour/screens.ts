import type { Address, Sample } from "../sample/index.ts";

/** Leads to a screen; `t` gives a text of the catalogue in the language of the moment. */
export type Way = (sample: Sample, t: (key: string) => string) => Promise<unknown>;

/** Opens an address, then presses buttons one after another, each named by the key of its text. */
function at(address: Address | ((sample: Sample) => Address), ...buttons: string[]): Way {
  return async (sample, t) => {
    await sample.show(typeof address === "function" ? address(sample) : address);
    for (const key of buttons)
      await sample.page
        .getByRole("button", { name: t(key) })
        .first()
        .click();
  };
}

/** Every screen of the window. Whoever builds one adds its line. */
export const SCREENS: Record<string, Way> = {
  workspace: at({}),
  records: at({ side: "record" }),
  "chat-new": at({ agent: "new" }),
  "chat-cited": at(({ chats }) => ({ agent: chats.cited })),
  "chat-files": at(({ chats }) => ({ agent: chats.files })),
  "chat-waiting": at(({ chats }) => ({ agent: chats.waiting })),
  settings: at({}, "workspace:workspace.settings"),
};
