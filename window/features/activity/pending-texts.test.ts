import { beforeEach, expect, test } from "vitest";
import type { SourceListItem } from "#api";
import { initLocale } from "#window/lib";
import { originLabel, statusText } from "./pending-texts.ts";

beforeEach(() => initLocale("en"));

const windows = { done: 2, total: 5 };

test.each([
  [{ extractStatus: "running", windows }, "Processing · 40%"],
  [
    { extractStatus: "running", windows, connection: "waiting_network" },
    "Connection lost · will resume automatically",
  ],
  [{ extractStatus: "cancelled", windows }, "Cancelled · can resume"],
  [{ extractStatus: "failed" }, "Failed · retry pending"],
  [{ extractStatus: "failed", lastError: "Too slow\nat line 2" }, "Failed · Too slow"],
  [
    { extractStatus: "failed", failKind: "quality", lastError: "Invented" },
    "Verification failed · Invented",
  ],
])("%j reads %s", (record, text) => expect(statusText(record as SourceListItem)).toBe(text));

test.each([
  [{ kind: "codex", cwd: "/home/mei/demo/" }, "Codex · demo"],
  [{ kind: "claude-code", cwd: String.raw`C:\Users\mei\demo` }, "Claude Code · demo"],
  [{ kind: "codex", cwd: null }, "Codex"],
  [null, "File"],
])("a record from %j is labelled %s", (cliOrigin, label) => {
  expect(originLabel({ cliOrigin } as SourceListItem)).toBe(label);
});
