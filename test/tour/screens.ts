import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { QUESTIONS } from "../sample/chatting.ts";
import type { Address, Sample } from "../sample/index.ts";
import { claudeLine, writeLines } from "../samples/cli-sessions.ts";
import { dropText } from "../start.ts";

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

/** Shows the guide again and walks to one of its pages. */
function guide(page: number, ...buttons: string[]): Way {
  return async (sample, t) => {
    const file = join(sample.program.userData, "desktop.json");
    const state = JSON.parse(readFileSync(file, "utf8")) as object;
    writeFileSync(file, JSON.stringify({ ...state, onboardedAt: null }));
    await sample.show();
    const press = (key: string) => sample.page.getByRole("button", { name: t(key) }).click();
    try {
      for (let passed = 0; passed < page; passed++) {
        if (passed === 1)
          await sample.page
            .getByRole("radio", { name: t("onboarding:onboarding.purposes.work.title") })
            .click();
        await press(passed === 0 ? "onboarding:onboarding.start" : "common:next");
      }
      for (const key of buttons) await press(key);
      await sample.page.waitForTimeout(2600); // The slowest page takes so long to draw itself.
    } finally {
      // Else all later screens would show the guide.
      await sample.page.evaluate("kestrilon.markOnboardingDone(false)");
    }
  };
}

/** Every screen of the window. Whoever builds one adds its line. */
export const SCREENS: Record<string, Way> = {
  workspace: at({}),
  "graph-topic": at(({ node }) => ({ node: node("Firing the kiln") })),
  "graph-fact": at(({ node }) => ({ node: node("Bisque to 1000 C") })),
  "graph-view": at(({ node }) => ({ node: node("Take a loan") })),
  async "graph-edge"(sample, t) {
    await sample.show({ node: sample.node("Quartz inversion") });
    await sample.page.getByTitle(t("graph:graph.growth.openRelation")).first().click();
  },
  "graph-entity": at(({ node }) => ({ node: node("陈默") })),
  "graph-review": at({ review: true }),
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
  activity: at({ activity: true }),
  "file-markdown": at(({ records }) => ({ file: `source:${records.meeting}` })),
  "file-table": at(({ records }) => ({ file: `source:${records["glaze-tests"]}` })),
  "file-word": at(({ records }) => ({ file: `source:${records.brewing}` })),
  "file-chat": at(({ records }) => ({ file: `source:${records["pricing-chat"]}` })),
  "file-result": async (sample, t) => {
    await sample.show({ file: `source:${sample.records.meeting}` });
    await sample.page.getByRole("tab", { name: t("files:files.tabResult") }).click();
  },
  "file-changes": at(({ chats: { files } }) => ({
    agent: files,
    file: `outdiff:${files}:packing-checklist.md`,
  })),
  gallery: at(
    ({ records }) => ({ image: records.whiteboard, side: "record" }),
    "sidebar:sidebar.kinds.image",
  ),
  timeline: at({ view: "memory" }),
  "timeline-card": at(({ event }) => ({
    view: "memory",
    zoom: "month",
    event: event("Call with Priya Nair"),
  })),
  "timeline-list": at(
    ({ event }) => ({ view: "memory", event: event("Maggie visited") }),
    "memory:memory.backToList",
  ),
  "timeline-undated": at({ view: "memory", zoom: "day" }, "memory:memory.floatingList"),
  "timeline-review": at({ view: "memory", review: true }),
  relations: at({ view: "relations" }),
  "relations-entity": at(({ node }) => ({ view: "relations", node: node("Maggie Thorne") })),
  "relations-profile": at(
    ({ node }) => ({ view: "relations", node: node("陈默") }),
    "graph:relations.archive",
  ),
  "chat-new": at({ agent: "new" }),
  "chat-cited": at(({ chats }) => ({ agent: chats.cited })),
  "chat-files": at(({ chats }) => ({ agent: chats.files })),
  async "chat-citation"(sample, t) {
    await at({ agent: sample.chats.cited })(sample, t);
    await sample.page.locator("section button[aria-expanded]").first().click();
    await sample.page.getByRole("navigation").getByRole("button", { name: /1/ }).first().click();
    await sample.page.getByText(t("agent:evidence.excerpt"), { exact: true }).waitFor();
  },
  async "chat-outputs"(sample, t) {
    // A chat of its own: files can be saved only once.
    await at({ agent: await sample.chat(QUESTIONS.files) }, "agent:fileCard.saveAll")(sample, t);
    await sample.page.getByText(t("agent:fileCard.remove")).first().waitFor();
    await sample.page.locator("section button[aria-expanded]").first().click();
  },
  "chat-menu": at(({ chats }) => ({ agent: chats.files }), "agent:chat.more"),
  "chat-waiting": at(({ chats }) => ({ agent: chats.waiting })),
  "chat-command": async (sample, t) =>
    at({ agent: await sample.chat(QUESTIONS.command) })(sample, t),
  "composer-modes": at({ agent: "new" }, "agent:chips.auto"),
  async "composer-tray"(sample, t) {
    await sample.show({ agent: "new" });
    await dropText(
      sample.page,
      "Kiln log, firings 1 to 14, with the notes of the second shelf.md",
      "Cone 10",
    );
    await dropText(sample.page, "运河市集的摊位合同.txt", "摊位费");
    await sample.page.getByRole("button", { name: t("upload:upload.modeMemory") }).click();
  },
  "guide-welcome": guide(0),
  "guide-purpose": guide(1),
  "guide-privacy": guide(2),
  "guide-files": guide(3, "onboarding:onboarding.firstMemory.methods.file.detail"),
  "guide-paste": guide(3, "onboarding:onboarding.firstMemory.methods.paste.detail"),
  "guide-dictionary": guide(4),
  "guide-model": guide(5),
  "guide-done": guide(0, "onboarding:onboarding.skip"),
  notifications: at({}, "main:notifications.title"),
  "notifications-empty": async (sample, t) => {
    await at({}, "main:notifications.title")(sample, t);
    await sample.page
      .getByRole("tab", { name: t("main:notifications.tabs.announcements") })
      .click();
  },
  async offline({ show, page, chats }) {
    await show({ agent: chats.cited });
    await page.getByText("This is what your memory holds").waitFor();
    await page.evaluate(`dispatchEvent(new Event("offline"))`);
    await page.getByRole("textbox").fill("Is anybody there?");
    await page.keyboard.press("Enter");
  },
  settings: at({}, SETTINGS),
  "settings-wide": at({}, SETTINGS, "sidebar:sidebar.toggleSidebar"),
  "settings-group": async (sample, t) => {
    await at({}, SETTINGS)(sample, t);
    await sample.page
      .getByRole("button", { name: /\bAPI\b/ })
      .first()
      .click();
  },
  "settings-add": at({}, SETTINGS, "settings:overview.addModel"),
  "settings-endpoint": at(
    {},
    SETTINGS,
    "settings:overview.addModel",
    "model:modelAccess.compatHint",
  ),
  "settings-models": at({}, SETTINGS, "settings:overview.addModel", "settings:shell.manageModels"),
  "settings-dictionary": at(
    {},
    SETTINGS,
    "settings:shell.title.dictionary",
    "settings:dictionaryPage.batchSkip",
    "common:edit",
  ),
  "settings-export": at({}, SETTINGS, "settings:shell.title.export"),
  async "settings-restored"(sample, t) {
    const pause = join(sample.program.userData, "profiles/default/restore-paused.json");
    writeFileSync(pause, "{}");
    const goOn = "settings:backup.continue";
    await at({}, goOn)(sample, t); // The notice leads to the page where the same button stands.
    await sample.page.getByRole("button", { name: t(goOn) }).waitFor();
    rmSync(pause);
  },
  async "settings-import"(sample, t) {
    for (const [index, text] of [
      "Why does the glaze crawl at cone 10?",
      "帮我算一下窑炉的升温曲线",
    ].entries())
      writeLines(sample.program.home, `.claude/projects/kiln/${index}.jsonl`, [
        claudeLine(0, "user", text, { timestamp: new Date(), cwd: "/home/lin/code/studio/kiln" }),
      ]);
    await sample.page.evaluate(`localStorage.setItem("kestrilon.cliImport.consent", "1")`);
    await at({}, SETTINGS, "settings:shell.title.import")(sample, t);
    await sample.page.getByRole("checkbox").last().click();
  },
  "settings-plovik": at({}, SETTINGS, "settings:shell.title.plovik"),
  "settings-external": at({}, SETTINGS, "settings:shell.title.external-tools"),
  "settings-contact": at({}, SETTINGS, "settings:shell.title.contact"),
  "settings-erase": at({}, SETTINGS, "settings:shell.wipe"),
};
