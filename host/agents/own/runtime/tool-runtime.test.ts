import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { z } from "zod";
import { asCallId, asRunId, asSessionId } from "#harness";
import { fingerprintOf } from "#store";
import { FsService } from "../files/fs-service.ts";
import { escalationFields, refineEscalation } from "../policy/escalation.ts";
import { RepeatGuard, repeatReminder } from "./repeat-guard.ts";
import { SpillStore } from "./spill-store.ts";
import { ToolRuntime, type ToolApproval, type ToolRuntimeOptions } from "./tool-runtime.ts";
import { defineTool } from "./tool.ts";

const cwd = mkdtempSync(join(tmpdir(), "runtime-"));
afterAll(() => rmSync(cwd, { recursive: true }));

const ran: string[] = [];
const shell = defineTool({
  name: "shell",
  description: "",
  input: z.object({ command: z.string(), ...escalationFields }).superRefine(refineEscalation),
  access: "shell",
  async execute({ command }, { sandbox }) {
    ran.push(`${command} in ${sandbox.mode}`);
    return { output: command };
  },
});
const say = defineTool({
  name: "say",
  description: "",
  input: z.object({ value: z.unknown(), keep: z.enum(["head", "tail"]).default("head") }),
  access: "read",
  async execute({ value, keep }) {
    return { output: value, keep };
  },
});
const hang = defineTool({
  name: "hang",
  description: "",
  input: z.object({}),
  access: "read",
  timeoutMs: 20,
  execute: (_, { signal }) =>
    new Promise((_resolve, reject) =>
      signal.addEventListener("abort", () => reject(new Error("stopped"))),
    ),
});

function open(options: Partial<ToolRuntimeOptions> = {}, signal = new AbortController().signal) {
  const runtime = new ToolRuntime({
    tools: [shell, say, hang],
    sessionId: asSessionId("session"),
    cwd,
    mode: () => "workspace-write",
    fs: new FsService(cwd),
    ...options,
  });
  return async (name: string, args: object, argumentsError?: string) => {
    const call = { callId: asCallId("call/1"), name, args, argumentsError };
    return runtime.execute(call, { runId: asRunId("run"), signal });
  };
}

const answering = (...answers: ("allowed-once" | "rejected" | "cancelled" | "unavailable")[]) => {
  const asked: ToolApproval[] = [];
  return { asked, ask: async (request: ToolApproval) => (asked.push(request), answers.shift()!) };
};

test("whatever needs the user's consent runs only with it", async () => {
  const approvals = answering("allowed-once", "rejected", "cancelled", "unavailable");
  const call = open({ approvals });
  const args = { command: "ls" };
  expect(await call("shell", args)).toEqual({ output: "ls", isError: false });
  expect(ran.splice(0)).toEqual(["ls in full-access"]);
  expect(approvals.asked[0]).toEqual({
    callId: "call/1",
    toolName: "shell",
    title: "允许 shell?",
    description: "本机没有可用的沙箱,这条命令会不受限地执行",
    input: args,
    argumentsHash: fingerprintOf(args),
    requestedPermissions: { sandbox: "full-access", paths: [], memoryWrite: false },
    rememberKey: "shell:no-sandbox",
  });
  expect((await call("shell", args)).output).toMatch(/^\[用户拒绝\]/);
  expect((await call("shell", args)).output).toMatch(/^\[已中止\]/);
  expect((await call("shell", args)).output).toMatch(/^\[审批不可用\]/);
  expect((await open()("shell", args)).output).toMatch(/^\[审批不可用\]/);
  expect(ran).toEqual([]);
});

test("a call for a wider mode says why, and a guard may still refuse it", async () => {
  const approvals = answering("allowed-once");
  const args = { command: "ls", sandbox_permissions: "full-access", justification: " to list " };
  await open({ approvals })("shell", args);
  expect(approvals.asked[0]).toMatchObject({ description: "申请在「全权」档执行:to list" });
  const guarded = open({ approvals, guards: [() => undefined, () => "not today"] });
  expect(await guarded("shell", args)).toEqual({ output: "[已拒绝] not today", isError: true });
});

test("a call that cannot run tells the model why", async () => {
  const call = open();
  expect((await call("sing", {})).output).toBe("工具不存在:sing。可用的工具:shell / say / hang");
  expect((await call("shell", { command: 1 })).output).toMatch(/^参数不合法\(shell\):command: /);
  expect((await call("shell", {}, "not JSON: {")).output).toBe("参数不合法(shell):not JSON: {");
  expect((await call("hang", {})).output).toBe("hang 超时(20ms),已中止");
  expect((await open({ mode: () => "plan" })("hang", {})).output).toMatch("模式档不认识:plan");
  expect(() => open({ tools: [say, say] })).toThrow("工具重名:say");
});

test("a long output is cut to whole lines and kept on disk", async () => {
  const call = open({ spill: new SpillStore(join(cwd, "spill")) });
  const lines = Array.from({ length: 2000 }, (_, i) => `${i}`);
  const whole = lines.join("\n");
  expect(await call("say", { value: whole })).toEqual({ output: whole, isError: false });
  expect((await call("say", { value: { a: 1 } })).output).toBe('{\n"a": 1\n}');

  const longer = `${whole}\nend`;
  const head = await call("say", { value: longer });
  expect(head.output.startsWith(`${whole}\n\n[输出过长已截断:共 2001 行 / 8.7KB,`)).toBe(true);
  expect(readFileSync(head.spillPath!, "utf8")).toBe(longer);
  const tail = await call("say", { value: longer, keep: "tail" });
  expect(tail.output).toMatch(/^\[.*结尾 2000 行.*\]\n\n1\n2\n/);
  const bytes = await open()("say", { value: `${"茶".repeat(20_000)}\n${"茶".repeat(9000)}` });
  expect(bytes).toMatchObject({ truncated: true, spillPath: null });
  expect(bytes.output).toMatch(/^茶{20000}\n\n\[输出过长/);
});

test.each([
  [
    "head",
    `a${"茶".repeat(30_000)}\nnext`,
    /^a茶{21845}\n\n\[.*开头 65536 字节.*\.txt,用 bash .*\]$/,
  ],
  ["head", `first\n${"🍵".repeat(20_000)}`, /^first\n🍵{16382}\n\n\[/u],
  [
    "tail",
    `${"茶".repeat(30_000)}\n[exit 1]`,
    /^\[.*结尾 65535 字节.*\]\n\n茶{21842}\n\[exit 1\]$/,
  ],
])("of a line that is too long by itself, the %s is shown", async (keep, value, shown) => {
  const call = open({ spill: new SpillStore(join(cwd, "spill")) });
  expect((await call("say", { value, keep })).output).toMatch(shown);
});

test("the model hears of calls that it repeats", () => {
  const guard = new RepeatGuard();
  const counts = "AABAAAAA".split("").map((name) => guard.observe(name, { x: 1, y: 2 }));
  expect(counts.filter(Boolean)).toEqual([3, 5]);
  expect(guard.observe("A", { y: 2, x: 1 })).toBeUndefined();
  expect(repeatReminder("A", 5, { text: "x".repeat(600) })).toMatch(/x{491}\.\.\.\)/);
});
