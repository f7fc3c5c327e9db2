import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { routes, type SessionTurn } from "#api";
import type { SessionId } from "#harness";
import { sampleModel } from "../sample/model.ts";
import { sampleProgram } from "../sample/program.ts";
import { userOf, type User } from "../sample/user.ts";
import { sampleDocx, samplePdf, sampleWav, sampleXlsx, sampleZip } from "../samples/files.ts";
import type { StandInVendor } from "../stand-in-vendor.ts";
import type { TestProgram } from "../start.ts";

let vendor: StandInVendor;
let program: TestProgram;
let page: Page;
let user: User;
let chat: SessionId;
/** The chat's working folder. */
let folder: string;

beforeAll(async () => {
  ({ vendor, program } = await sampleProgram());
  page = await program.start();
  user = await userOf(page);
  vendor.answer("Hello.");
  chat = await user.chat("Hi");
  folder = (await user.harness.rpc("session/get", { sessionId: chat })).snapshot.header.cwd;
  await page.setViewportSize({ width: 1600, height: 900 });
  await page.evaluate(`localStorage.setItem("kestrilon.filePane.width", "720")`);
});
afterAll(async () => {
  await program.remove();
  await vendor.close();
});

type Files = Record<string, string | Uint8Array>;

async function upload(files: Files) {
  const body = new FormData();
  for (const [name, bytes] of Object.entries(files))
    body.append("files", new File([Buffer.from(bytes)], name));
  const { uploadId } = (await user.ask(routes.ingest.upload, { body })).body;
  const job = (await user.ask(routes.ingest.commit, { params: { uploadId } })).body;
  return { job, sourceIds: job.accepted.map(({ sourceId }) => sourceId) };
}

async function uploadAndRead(files: Files): Promise<string> {
  const { job, sourceIds } = await upload(files);
  await user.jobEnd(job);
  return sourceIds[0]!;
}

const show = (address: Record<string, string>) =>
  page.evaluate(`location.hash = "#/workspace?${new URLSearchParams(address).toString()}"`);
const pane = () => page.getByRole("region", { name: "Files" });
const tabStrip = () => pane().getByRole("tablist", { name: "Files" }).locator("..");
const shown = () => pane().getByRole("tabpanel");
const list = () => pane().getByRole("navigation");
const row = (name: string) => list().getByRole("button", { name });

/** Writes a file into the chat's working folder and opens it. */
function showWorkingFile(name: string, bytes: string | Uint8Array) {
  writeFileSync(join(folder, name), bytes);
  return show({ agent: chat, file: `out:${chat}:${name}` });
}

/** The marked words, what stands before them in their run, and their distance from the view's middle. */
const mark = () =>
  page.evaluate<{ text: string; before: string; offCentre: number } | null>(`{
    const [range] = CSS.highlights.get("qz-evidence") ?? [];
    const middle = (of) => of.getBoundingClientRect().top + of.getBoundingClientRect().height / 2;
    range ? {
      text: range.toString(),
      before: range.startContainer.data.slice(0, range.startOffset).slice(-8),
      offCentre: Math.abs(middle(range) - middle(document.querySelector("[role=tabpanel]"))),
    } : null;
  }`);

test("a citation marks its very words, in a text that is shown as it came", async () => {
  const twice = "Tea 🍵🍵 is warm. Then: Tea is warm. Again: Tea is warm.";
  const filler = `Filler ${"words without an end, ".repeat(600)}\n\n`;
  const text = `${filler}${twice}\n\n${filler.trim()}`;
  const sourceId = await uploadAndRead({ "tea.txt": text });
  const { items } = (await user.ask(routes.sources.body, { params: { sourceId } })).body;
  const { chunkId, content } = items.find((chunk) => chunk.content.includes(twice))!;
  const start = content.lastIndexOf("Tea is warm.");
  // A record's page hands the place on to the pane.
  await show({ source: sourceId, hit: `${chunkId}@${start}-${start + 12}` });
  await expect.poll(mark).toMatchObject({ text: "Tea is warm.", before: " Again: " });
  await expect.poll(async () => (await mark())!.offCentre).toBeLessThan(2);
  expect((await shown().locator("[data-chunk-id]").allTextContents()).join("")).toBe(text);

  const asked: string[] = [];
  page.on("request", (request) => asked.push(request.url()));
  await page.getByTitle("Add tag").or(page.getByTitle("Edit tags")).click();
  await page.getByRole("textbox", { name: "Add tag" }).fill("warm");
  await page.getByRole("article").getByRole("button", { name: "Done" }).click();
  await page.getByText("#warm").waitFor();
  expect(asked.filter((url) => url.includes("/body"))).toEqual([]);

  await show({ file: `source:${sourceId}`, fileHit: "chunk_gone@1-5" });
  await expect.poll(mark).toBeNull();
  await shown().getByText("Again: Tea is warm.").waitFor();
  await pane().getByRole("tab", { name: "Result" }).click();
  await shown().getByRole("listitem").getByText("Filler").first().waitFor();
});

const picture = (shade: number, width = 40) =>
  sharp({ create: { width, height: 30, channels: 3, background: { r: shade, g: 90, b: 90 } } })
    .png()
    .toBuffer();

test("each kind of file opens in its viewer, and tabs survive a reload", async () => {
  const cell = `<row><c r="A1" t="inlineStr"><is><t>Celadon</t></is></c></row>`;
  const files: [name: string, bytes: string | Uint8Array, seen: string][] = [
    ["new.txt", "绿茶", `text="绿茶"`],
    ["old.txt", Uint8Array.of(0xba, 0xec, 0xb2, 0xe8), `text="红茶"`],
    ["plan.md", "# The plan", `role=heading[name="The plan"]`],
    ["ids.json", `{"id":1234567890123456100}`, `text=/"id": 1234567890123456100/`],
    ["cups.csv", "name,count\ncup,12", `role=cell[name="cup"]`],
    ["glazes.xlsx", sampleXlsx({ One: cell, Two: "" }), `role=columnheader[name="Celadon"]`],
    ["kiln.png", await picture(0), `role=img[name="kiln.png"]`],
    ["phone.heic", "no picture", "text=This picture can’t be shown"],
    ["all.zip", sampleZip({ a: "a" }), `role=button[name="Download original"]`],
  ];
  for (const [name, bytes] of files) writeFileSync(join(folder, name), bytes);
  await showWorkingFile("first.txt", "first");
  for (const [name, , seen] of files) {
    await row(name).click();
    await shown().locator(seen).waitFor();
  }
  await page.reload();
  const tabs = tabStrip().getByRole("tab");
  await tabs.first().waitFor();
  expect(await tabs.allTextContents()).toEqual(["first.txt", ...files.map(([name]) => name)]);

  const turns: SessionTurn[] = [
    { id: "1", ts: 1, role: "user", text: "How hot is the kiln?" },
    { id: "2", ts: 2, role: "assistant", text: "Very hot." },
  ];
  const body = { sessionId: chat, title: "Kiln: 1", turns };
  const saved = (await user.ask(routes.ingest.session, { body })).body;
  await user.jobEnd(saved);
  await show({ file: `source:${saved.accepted[0]!.sourceId}` });
  await shown().getByText("How hot is the kiln?", { exact: true }).waitFor();
  await shown()
    .getByText(/^— “Kiln: 1”/)
    .waitFor();
});

test("a file that is opened begins at its top, and its tab is in sight", async () => {
  const texts = Array.from({ length: 12 }, (_, place) => `a long text ${place}.txt`);
  for (const name of texts) writeFileSync(join(folder, name), `${name}\n`.repeat(900));
  const last = texts.at(-1)!;
  await showWorkingFile("start.txt", "start");
  for (const name of [...texts, texts[0]!, last]) {
    await row(name).click();
    await shown().getByText(name).first().waitFor();
    const scrollTop = await page.evaluate(`{
      const panel = document.querySelector("[role=tabpanel]");
      const { scrollTop } = panel;
      panel.scrollTop = 5000;
      scrollTop;
    }`);
    expect(scrollTop).toBe(0);
  }
  const tab = (await pane().getByRole("tab", { name: last }).boundingBox())!;
  const strip = (await tabStrip().boundingBox())!;
  expect(tab.x + tab.width).toBeLessThanOrEqual(strip.x + strip.width);
});

const drawnWidth = () =>
  page.evaluate(`document.querySelector("[role=tabpanel] img")?.naturalWidth`);

test("a picture that was painted over is shown as it is now", async () => {
  await showWorkingFile("chart.png", await picture(0));
  await expect.poll(drawnWidth).toBe(40);
  await showWorkingFile("chart.txt", "the chart");
  await shown().getByText("the chart").waitFor();
  await showWorkingFile("chart.png", await picture(0, 50));
  await expect.poll(drawnWidth).toBe(50);
});

test("a recording jumps to minute 45", async () => {
  await showWorkingFile("talk.wav", sampleWav(50 * 60));
  await shown().locator("audio").waitFor();
  const reached = await page.evaluate(`(async () => {
    const audio = document.querySelector("audio");
    const next = (event) => new Promise((heard) => audio.addEventListener(event, heard));
    if (audio.readyState === 0) await next("loadedmetadata");
    audio.currentTime = 45 * 60;
    await next("seeked");
    return audio.currentTime;
  })()`);
  expect(reached).toBe(45 * 60);
});

const paragraph = (inner: string) => `<w:p>${inner}</w:p>`;
const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
const field = (kind: string) => `<w:r><w:fldChar w:fldCharType="${kind}"/></w:r>`;
const link = (target: string, text: string) =>
  paragraph(
    `${field("begin")}<w:r><w:instrText>HYPERLINK ${target}</w:instrText></w:r>${field("separate")}${run(text)}${field("end")}`,
  );

test("neither a PDF nor a Word file gets anything out of the window", async () => {
  await showWorkingFile("form.pdf", samplePdf(["A form"]));
  expect(await shown().locator("iframe").getAttribute("src")).toMatch(/^blob:/);

  const document = [
    link(`"javascript:window.isHacked=true"`, "script"),
    link(`"https://tea.example/"`, "web"),
    link(`\\l "note"`, "footnote"),
    paragraph(run("filler")).repeat(200),
    paragraph(`<w:bookmarkStart w:id="1" w:name="note"/>${run("the note")}`),
  ];
  await showWorkingFile("letter.docx", sampleDocx(document.join("")));
  const address = page.url();
  await shown().getByText("script").click();
  expect(await shown().getByRole("link", { name: "web" }).getAttribute("href")).toBe(
    "https://tea.example/",
  );
  await shown().getByRole("link", { name: "footnote" }).click();
  const noteTop = async () => (await shown().getByText("the note").boundingBox())!.y;
  await expect.poll(noteTop).toBeLessThan(900);
  expect(await page.evaluate("[typeof isHacked, typeof note]")).toEqual(["undefined", "undefined"]);
  expect(page.url()).toBe(address);
});

test("an agent's edits appear as they happen, also when the file is gone since", async () => {
  await showWorkingFile("query.sql", "-- comment\nselect 1;\n");
  await shown().getByText("select 1;").waitFor();
  const args = { path: "query.sql", oldText: "-- comment\nselect 1;", newText: "select 2;" };
  vendor.answer({ call: "read", args: { path: "query.sql" } }, { call: "edit", args }, "Changed.");
  await user.harness.rpc("run/start", { sessionId: chat, prompt: "Change it" });
  await shown().getByText("select 2;").waitFor();
  await pane().getByRole("tab", { name: "Changes" }).click();
  const removed = shown().locator("[data-kind=del]");
  expect(await removed.allTextContents()).toEqual(["−-- comment", "−select 1;"]);

  rmSync(join(folder, "query.sql"));
  await pane().getByRole("tab", { name: "Preview" }).click();
  await shown().getByText("File is gone").waitFor();
  await show({ file: `outdiff:${chat}:query.sql` });
  await page.reload();
  await removed.first().waitFor();
});

test("the folder opens level by level, and says what is gone or leads outside", async () => {
  mkdirSync(join(folder, "notes", "old"), { recursive: true });
  writeFileSync(join(program.userData, "secret.txt"), "secret");
  symlinkSync(join(program.userData, "secret.txt"), join(folder, "notes", "link.txt"));
  await show({});
  await pane().waitFor({ state: "detached" });
  await showWorkingFile("start.txt", "start");
  await row("notes").click();
  await row("link.txt").click();
  await shown().getByText("This file is outside the working directory").waitFor();
  rmSync(join(folder, "notes", "old"), { recursive: true });
  await list().getByTitle("old", { exact: true }).click();
  await list().getByText("Folder is gone").waitFor();
  await list().getByRole("textbox").fill("LINK");
  expect([await row("link.txt").count(), await row("start.txt").count()]).toEqual([1, 0]);
});

test("pictures are paged beyond the first 30, and a description appears when its reading ends", async () => {
  const { promise: mayRead, resolve: read } = Promise.withResolvers<void>();
  vendor.otherwise = async (request) => {
    await mayRead;
    return sampleModel(request);
  };
  const shades = Array.from({ length: 32 }, (_, shade) => shade);
  const pictures = await Promise.all(
    shades.map(async (shade) => [`${shade}.png`, await picture(shade)]),
  );
  await upload(Object.fromEntries(pictures));
  const { items } = (await user.ask(routes.sources.list, { query: { kind: "image" } })).body;
  const counter = (place: number) => page.getByText(`${place} / 32`, { exact: true }).waitFor();
  await show({ image: items[28]!.sourceId });
  await counter(29);
  await page.getByText("40×30").waitFor();
  await page.keyboard.press("ArrowRight");
  await counter(30);
  // The first press only loads the next page.
  await page.getByRole("button", { name: "Next (→)" }).click();
  await page.getByRole("main").getByTitle(items[31]!.title, { exact: true }).click();
  await counter(32);
  expect(await page.getByRole("button", { name: "Next (→)" }).isDisabled()).toBe(true);

  await page.getByText("Looking at the image").waitFor();
  read();
  await page.getByRole("status").getByText(/^讲了/).waitFor();
  await page.keyboard.press("Escape");
  await page.getByText("40×30").waitFor({ state: "detached" });
});

test("cells are copied as from a spreadsheet, also those that are out of sight", async () => {
  const far = `${"\tfar".repeat(8)}\t007`;
  const lines = Array.from({ length: 300 }, (_, row) => `${row}/0\t\t${row}/2${far}`);
  await showWorkingFile("sums.csv", lines.join("\n").replaceAll("\t", ","));
  await page.context().grantPermissions(["clipboard-read"]);
  const cells = shown().getByRole("cell");
  async function copied(): Promise<string> {
    await page.keyboard.press("Control+c");
    return page.evaluate<string>("navigator.clipboard.readText()");
  }

  await cells.getByText("5/0", { exact: true }).click();
  await cells.getByText("5/2", { exact: true }).click({ modifiers: ["Shift"] });
  expect(await copied()).toBe("5/0\t\t5/2");
  await cells.getByText("7/0", { exact: true }).click();
  await page.mouse.wheel(0, 5000);
  await cells.getByText("180/2", { exact: true }).click({ modifiers: ["Shift"] });
  expect(await copied()).toBe(lines.slice(7, 181).join("\n"));
  // A drag upwards that ends above the table.
  await cells.getByText("190/0", { exact: true }).hover();
  await page.mouse.down();
  await pane().getByText("sums.csv").first().hover();
  await page.mouse.up();
  expect(await copied()).toBe(lines.slice(0, 191).join("\n"));
  await cells.first().click();
  await page.keyboard.press("Control+a");
  expect(await copied()).toBe(lines.join("\n"));
  const html = () =>
    page.evaluate<string>(
      `navigator.clipboard.read().then(([item]) => item.getType("text/html")).then((html) => html.text())`,
    );
  expect(await html()).toMatch(/<td [^>]*sdnum="0;0;@"[^>]*>007</);

  await showWorkingFile("said.csv", `"""Tea""",1`);
  await shown().getByText("Tea").click();
  await page.keyboard.press("Control+a");
  expect(await copied()).toBe(`"Tea"\t1`);
  expect(await html()).toMatch(/<td [^>]*sdnum="0;0;@"[^>]*>"Tea"</);
});
