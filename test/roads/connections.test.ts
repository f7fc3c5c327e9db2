import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { externalToolRoutes, routes } from "#api";
import { outsideClient } from "../outside-client.ts";
import { readingModel } from "../reading-model.ts";
import { userOf } from "../sample/user.ts";
import { claudeLine, codexLine, stamp, writeLines } from "../samples/cli-sessions.ts";
import { StandInVendor } from "../stand-in-vendor.ts";
import { changeProfile, TestProgram } from "../start.ts";

let vendor: StandInVendor;
let program: TestProgram;
let page: Page;
/** The paths of each import request so far. */
const batches: string[][] = [];
let scans = 0;

beforeAll(async () => {
  vendor = await StandInVendor.start();
  vendor.otherwise = readingModel;
  program = new TestProgram(vendor);
  page = await program.start();
  page.on("request", (request) => {
    if (request.method() !== "POST") return;
    if (request.url().endsWith("/cli-sessions/scan")) scans++;
    if (request.url().endsWith("/cli-sessions/import"))
      batches.push(
        (request.postDataJSON() as { items: { path: string }[] }).items.map(({ path }) => path),
      );
  });
});
afterAll(async () => {
  await program.remove();
  await vendor.close();
});

const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).first();
const press = (name: string | RegExp) => button(name).click();
const says = (text: string | RegExp) => page.getByRole("main").getByText(text).first().waitFor();

async function open(title: string): Promise<void> {
  await page.reload();
  await press("Settings");
  await press(title);
}

/** Sessions of today, the first of them the newest. */
function writeSessions(agent: "claude" | "codex", count: number): string[] {
  return Array.from({ length: count }, (_, index) => {
    const text = `${agent}${index} is a question.`;
    const timestamp = stamp(-index, Date.now() - 60_000);
    return agent === "claude"
      ? writeLines(program.home, `.claude/projects/tea/${index}.jsonl`, [
          claudeLine(0, "user", text, { timestamp, cwd: "/home/mei/code/tea" }),
        ])
      : writeLines(program.home, `.codex/sessions/rollout-${index}.jsonl`, [
          { ...codexLine(0, "user", text), timestamp },
        ]);
  });
}

test("sessions are read only after the consent, and imported in the order of ticking", async () => {
  const codex = writeSessions("codex", 15);
  await open("Import sessions");
  await says("Before reading local sessions");
  expect(scans).toBe(0);
  await press("Allow reading local sessions");
  await says("Choose sessions · Codex");

  const claude = writeSessions("claude", 30);
  await open("Import sessions");
  await press("Codex 15 sessions");
  await press("Select all new");
  await press("Claude Code 30 sessions");
  await page.getByRole("checkbox", { name: "tea", exact: true }).click();
  await press("Import 45 sessions");
  await says("All 45 records processed");
  expect(batches.map(({ length }) => length)).toEqual([20, 20, 5]);
  expect(batches.flat()).toEqual([...codex, ...claude]);

  await press("Settings");
  await press("Import sessions");
  await page.getByRole("checkbox", { name: /^claude0 .*Imported/ }).click();
  await press("Import 1 session");
  await says("Last run: 0 imported · 1 with nothing new · 0 not accepted");
});

test("many sessions are asked about first, and a change of profile ends their import", async () => {
  writeSessions("claude", 81);
  await open("Import sessions");
  await says("81 sessions");
  await press("Select all new");
  await press("Import 51 sessions");
  await page.getByRole("dialog").getByText("cleaned up with Local Reader").waitFor();

  // The first batch is answered only once the other library is open.
  const user = await userOf(page);
  await page.route("**/cli-sessions/import", async (route) => {
    const response = await route.fetch();
    // The switch is refused while the batch is read, and while its topics are looked at.
    await changeProfile(page, `create("Work")`);
    await route.fulfill({ response });
  });
  await press("Start import");
  await says("20 imported");
  await page.unrouteAll();
  await page.getByRole("checkbox", { name: /^claude0 / }).waitFor();
  expect(await page.getByText(/Imported ·|Last run/).count()).toBe(0);
  expect((await user.ask(routes.sources.list)).body.items).toEqual([]);
});

test("an outside tool's permissions are taken away one by one; its connection pauses, and is revoked", async () => {
  const { ask } = await userOf(page);
  const { library, url } = (await ask(externalToolRoutes.status)).body;
  const permissions = { read: true, ingest: true, edit: true };
  const { token } = (
    await ask(externalToolRoutes.create, { body: { ...library, client: "codex", permissions } })
  ).body;
  await using codex = await outsideClient(url!, token!);
  await open("External tools");
  await says("Authorized · Setup unconfirmed");

  const connection = page.getByRole("list", { name: "Authorized connections" });
  for (const name of ["Edit memories", "Save text"])
    await connection.getByRole("switch", { name }).click();
  const granted = async () =>
    (await ask(externalToolRoutes.status)).body.connections[0]?.permissions;
  await expect.poll(granted).toEqual({ read: true, ingest: false, edit: false });

  const picker = page.getByRole("combobox", { name: "Choose a library to authorize" });
  await picker.selectOption({ label: "Default" });
  await says("Paused · another library is open");
  await picker.selectOption({ label: "Work" });
  await says("Authorized · Setup unconfirmed");
  expect(await codex.call("recall", { query: "tea" })).not.toHaveProperty("error");

  await ask(routes.sources.wipeAll, { body: { confirm: "清除" } });
  await says("Invalidated · authorize again");
  await press("Revoke connection");
  await says("No external connections yet.");
  await expect(codex.call("recall", { query: "tea" })).rejects.toThrow(/./);
});

test("connecting automatically writes an entry with which the client reads, or says why not", async () => {
  await program.remove();
  program = new TestProgram(vendor, { agents: ["claude"] });
  page = await program.start();
  await open("External tools");
  await press("Codex");
  await press("Connect automatically");
  await page.getByRole("main").getByRole("alert").waitFor();

  await press("Claude Code");
  await press("Connect automatically");
  await button("Revoke connection").waitFor();
  type Entry = { url: string; headers: { Authorization: string } };
  const entries = () => {
    const { mcpServers = {} } = JSON.parse(
      readFileSync(join(program.home, ".claude.json"), "utf8"),
    );
    return Object.values<Entry>(mcpServers);
  };
  await expect.poll(entries, { timeout: 60_000 }).toHaveLength(1);
  const { url, headers } = entries()[0]!;
  await using claude = await outsideClient(url, headers.Authorization.replace("Bearer ", ""));
  expect(await claude.call("recall", { query: "tea" })).not.toHaveProperty("error");
});
