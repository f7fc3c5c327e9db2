// People bring along what today's releases of other programs have written: the agents are the installed ones.
import { spawn } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { sourceRoutes } from "#api";
import { call, conversationOf } from "../agent-library.ts";
import { computerEnv } from "../computer.ts";
import { readingModel } from "../reading-model.ts";
import { userOf, type User } from "../sample/user.ts";
import { chatgptChat, chatgptExport, chatgptMark } from "../samples/chat-exports.ts";
import { StandInVendor } from "../stand-in-vendor.ts";
import { dropPaths, TestProgram } from "../start.ts";

let vendor: StandInVendor;
let program: TestProgram;
let page: Page;
let user: User;
/** The home folder in which the agents have worked. */
let home: string;
let agentEnv: Record<string, string>;

beforeAll(async () => {
  vendor = await StandInVendor.start();
  home = mkdtempSync(join(tmpdir(), "kestrilon-past-"));
  agentEnv = computerEnv(home, vendor, ["claude", "codex"]);
  program = new TestProgram(vendor, { env: { HOME: home } });
  page = await program.start();
  user = await userOf(page);
});
afterAll(async () => {
  await program.remove();
  await vendor.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** Starts an agent. An editor says things to Claude Code through its input. */
function start(agent: "claude" | "codex", ...args: string[]) {
  const child = spawn(agent, args, {
    cwd: home,
    env: agentEnv,
    stdio: ["pipe", "ignore", "ignore"],
  });
  onTestFinished(() => void child.kill());
  return {
    say(content: string | object[]) {
      const line = { type: "user", message: { role: "user", content } };
      child.stdin.write(`${JSON.stringify(line)}\n`);
    },
    end() {
      child.stdin.end();
      return new Promise((resolve) => child.once("exit", resolve));
    },
  };
}

const button = (name: string | RegExp) => page.getByRole("button", { name }).first();

/** Imports the only session of an agent that there is to choose. */
async function importFrom(agent: string): Promise<void> {
  vendor.otherwise = readingModel;
  await page.reload();
  await button("Settings").click();
  await button("Import sessions").click();
  const consent = button("Allow reading local sessions");
  const source = button(`${agent} 1 session`);
  await consent.or(source).first().waitFor();
  if (await consent.isVisible()) await consent.click();
  await source.click();
  await button("Select all new").click();
  await button("Import 1 session").click();
}

/** The text of each record, without its first line. */
async function records(): Promise<string[]> {
  const { items } = (await user.ask(sourceRoutes.list)).body;
  const texts = items.map(async ({ sourceId }) => {
    const { body } = await user.ask(sourceRoutes.body, { params: { sourceId } });
    const text = body.items.map(({ content }) => content).join("");
    return text.slice(text.indexOf("\n\n") + 2).trim();
  });
  return Promise.all(texts);
}

test("of Claude Code comes all that was said in an editor, and while it worked", async () => {
  vendor.answer(call("Bash", { command: "until [ -e go ]; do sleep 0.05; done" }), "Done.");
  const asked = vendor.requests.length;
  const claude = start(
    "claude",
    ..."-p --verbose --dangerously-skip-permissions".split(" "),
    ..."--input-format stream-json --output-format stream-json".split(" "),
  );
  const blocks = [
    "<ide_opened_file>The user opened kiln.ts.</ide_opened_file>",
    "<kiln-door> is stuck",
  ];
  claude.say(blocks.map((text) => ({ type: "text", text })));
  await expect.poll(() => vendor.requests.length).toBe(asked + 1);
  claude.say("Look at the hinge");
  await expect.poll(() => writtenIn(join(home, ".claude/projects"))).toContain("Look at the hinge");
  writeFileSync(join(home, "go"), "");
  await expect.poll(() => writtenIn(join(home, ".claude/projects"))).toContain("Done.");
  await claude.end();

  await importFrom("Claude Code");
  const text = "我: <kiln-door> is stuck\n\nLook at the hinge\n\nClaude Code: Done.";
  await expect.poll(records).toContain(text);
});

/** All that the session files below a folder hold. */
function writtenIn(folder: string): string {
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" });
  const sessions = files.filter((file) => file.endsWith(".jsonl"));
  return sessions.map((file) => readFileSync(join(folder, file), "utf8")).join("");
}

test("a session of Codex with a picture and a sub-agent is one session", async () => {
  writeFileSync(join(home, "AGENTS.md"), "Answer in rhyme.");
  writeFileSync(join(home, "pot.png"), PIXEL);
  vendor.otherwise = (request) => {
    const said = conversationOf(request);
    if (!said.includes("Is it cracked?")) return "It is whole.";
    const [, child] = /agent_id\W+([\w-]+)/.exec(said) ?? [];
    if (!child) return call("multi_agent_v1/spawn_agent", { message: "Look at the pot" });
    if (said.includes("It is whole.")) return "No.";
    return call("multi_agent_v1/wait_agent", { targets: [child] });
  };
  await start("codex", "exec", "--skip-git-repo-check", "Is it cracked?", "-i", "pot.png").end();
  expect(writtenIn(join(home, ".codex/sessions"))).toContain("Look at the pot");

  await importFrom("Codex");
  await expect.poll(records).toContain("我: Is it cracked?\n\nCodex: No.");
});

const PIXEL = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

test("the archive that ChatGPT sends becomes a record for each chat, in readable words", async () => {
  vendor.otherwise = readingModel;
  const city = chatgptMark("entity", '["city","Jingdezhen",0]');
  const chats = [
    chatgptChat(
      "a",
      "Clay",
      "Where does it come from?",
      `From ${city}. ${chatgptMark("cite", "turn0search1")}`,
    ),
    chatgptChat("b", "Glaze", "Is ash enough?", "With some clay."),
  ];
  await page.reload();
  const file = join(home, "export.zip");
  writeFileSync(file, chatgptExport(chats, 1));
  await dropPaths(page, [file]);
  await button("Save to memory").click();
  await button("Send").click();
  await expect
    .poll(records)
    .toEqual(
      expect.arrayContaining([
        "我: Where does it come from?\n\nChatGPT: From Jingdezhen.",
        "我: Is ash enough?\n\nChatGPT: With some clay.",
      ]),
    );
});
