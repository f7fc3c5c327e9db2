// What the installed releases of both coding agents write is what people bring along.
import { spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import type { CliSessionKind } from "#api";
import { defaultCliRoots, joinTurns, listCliSessionFiles, parseCliSessionFile } from "#records";
import { call, conversationOf } from "../agent-library.ts";
import { computerEnv } from "../computer.ts";
import { StandInVendor } from "../stand-in-vendor.ts";

let vendor: StandInVendor;
let home: string;
beforeEach(async () => {
  vendor = await StandInVendor.start();
  home = mkdtempSync(join(tmpdir(), "kestrilon-past-"));
});
afterEach(async () => {
  await vendor.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** Starts an agent in the home folder. An editor says things to Claude Code through its input. */
function start(agent: "claude" | "codex", ...args: string[]) {
  const env = computerEnv(home, vendor, [agent]);
  const child = spawn(agent, args, { cwd: home, env, stdio: ["pipe", "ignore", "ignore"] });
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

/** Every session that is found, each turn with its speaker's first letter. */
async function sessions(kind: CliSessionKind) {
  const { claudeCode, codex } = defaultCliRoots(home);
  const files = await listCliSessionFiles(kind, kind === "codex" ? codex : claudeCode);
  const read = files!.map((path) => parseCliSessionFile({ kind, path }, new Map()));
  const all = (await Promise.all(read)).filter((session) => session !== null);
  return { files: files!, all: all.map(({ lines }) => joinTurns(lines).map(turnText)) };
}

const turnText = ({ role, text }: { role: string; text: string }) => `${role[0]}: ${text}`;

test("a session of Claude Code has all that was said in an editor, and while it worked", async () => {
  const command = "until [ -e go ]; do sleep 0.05; done";
  vendor.answer(call("Bash", { command }), "Done.");
  vendor.otherwise = "More.";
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
  await expect.poll(() => vendor.requests.length).toBe(1);
  claude.say("Look at the hinge");
  const written = async () =>
    (await sessions("claude-code")).files.map((file) => readFileSync(file, "utf8")).join("");
  await expect.poll(written).toContain("Look at the hinge");
  writeFileSync(join(home, "go"), "");
  await expect.poll(written).toContain("Done.");
  claude.say("/context");
  await claude.end();

  expect((await sessions("claude-code")).all).toEqual([
    ["u: <kiln-door> is stuck\n\nLook at the hinge", "a: Done."],
  ]);
});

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

  const { files, all } = await sessions("codex");
  expect(files).toHaveLength(2);
  expect(all).toEqual([["u: Is it cracked?", "a: No."]]);
});

const PIXEL = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);
