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

const SETTINGS = "workspace:workspace.settings";

/** Every screen of the window. Whoever builds one adds its line. */
export const SCREENS: Record<string, Way> = {
  workspace: at({}),
  records: at({ side: "record" }),
  record: at(({ records }) => ({ source: records.meeting, side: "record" })),
  "record-failed": at(({ records }) => ({ source: records.failed })),
  "record-tags": at(({ records }) => ({ source: records.meeting }), "record:record.editTags"),
  "record-delete": async (sample, t) => {
    await sample.show({ source: sample.records.meeting });
    const { page } = sample;
    await page
      .getByRole("article")
      .getByRole("button", { name: t("common:delete") })
      .click();
    await page.getByRole("radio").last().check();
  },
  "chat-new": at({ agent: "new" }),
  "chat-cited": at(({ chats }) => ({ agent: chats.cited })),
  "chat-files": at(({ chats }) => ({ agent: chats.files })),
  "chat-waiting": at(({ chats }) => ({ agent: chats.waiting })),
  settings: at({}, SETTINGS),
  "settings-group": async (sample, t) => {
    await at({}, SETTINGS)(sample, t);
    await sample.page
      .getByRole("button", { name: /\bAPI\b/ })
      .first()
      .click();
  },
  "settings-add": at({}, SETTINGS, "settings:overview.addModel"),
  "settings-models": at({}, SETTINGS, "settings:overview.addModel", "settings:shell.manageModels"),
  "settings-dictionary": at(
    {},
    SETTINGS,
    "settings:shell.title.dictionary",
    "settings:dictionaryPage.batchSkip",
    "common:edit",
  ),
  "settings-export": at({}, SETTINGS, "settings:shell.title.export"),
  "settings-contact": at({}, SETTINGS, "settings:shell.title.contact"),
  "settings-erase": at({}, SETTINGS, "settings:shell.wipe"),
};
