import { QueryClientProvider } from "@tanstack/react-query";
import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Snapshot, type TranscriptItem, type UiEvent } from "#harness";
import { harness, initLocale, queryClient, setServerInfo } from "#window/lib";
import { AgentChatPage } from "./agent-chat-page.tsx";
import { EMPTY_AGENT_RUN, sessionSendBlock, type AgentRunState } from "#window/chats";
import type { ArrivingMessage, ChatLinks } from "./index.ts";

class NoObserver {
  observe() {}
  disconnect() {}
}

let tell: (event: UiEvent) => void;
beforeEach(() => {
  initLocale("en");
  setServerInfo({ origin: "http://library", token: "t", home: "/" });
  vi.stubGlobal("ResizeObserver", NoObserver);
  vi.stubGlobal("IntersectionObserver", NoObserver);
  vi.stubGlobal("kestrilon", { getDesktopState: async () => ({ identity: {} }) });
  vi.stubGlobal("fetch", async () => Response.json({ error: "gone" }, { status: 404 }));
  vi.spyOn(harness, "subscribe").mockImplementation((_, { onEvent }) => {
    tell = onEvent;
    return () => {};
  });
});
afterEach(cleanup);

const base = { runId: "run", ts: 1 };
const user = (id: string, text: string) => ({ ...base, kind: "user", id, text, attachments: [] });
const reply = (id: string, text: string, more: object = {}) => ({
  ...base,
  kind: "assistant",
  id,
  text,
  reasoning: null,
  status: "done",
  ...more,
});
const ingest = (files: object) => ({
  ...base,
  kind: "ingest",
  id: "i",
  origin: "upload",
  title: "Saved",
  jobId: null,
  note: null,
  sources: [],
  duplicates: [],
  rejected: [],
  attachments: [],
  ...files,
});

const counters =
  "runs userMessages assistantMessages toolCalls approvals inputTokens outputTokens costUsd cacheReadTokens cacheWriteTokens reasoningTokens";
const snapshot = (transcript: object[], status = "running") =>
  Snapshot.parse({
    sessionId: "s",
    revision: 1,
    header: {
      sessionId: "s",
      provider: "kestrilon",
      cwd: "/",
      model: null,
      modeId: "ask",
      externalRef: null,
      title: " ",
      createdAt: 1,
      updatedAt: 1,
    },
    transcript,
    run: {
      runId: "run",
      status,
      startedAt: 1,
      endedAt: null,
      error: null,
      pendingApprovals: [],
      pendingSteers: [],
      queued: [],
    },
    stats: Object.fromEntries(counters.split(" ").map((name) => [name, 0])),
  });

function open(transcript: object[], status?: string) {
  const onRunStateChange = vi.fn<(state: AgentRunState) => void>();
  const view = render(
    <QueryClientProvider client={queryClient}>
      <AgentChatPage
        sessionId="s"
        onRunStateChange={onRunStateChange}
        onDeleted={() => {}}
        links={{} as ChatLinks}
      />
    </QueryClientProvider>,
  );
  screen.getByRole("status", { name: "Loading…" });
  act(() => tell({ type: "snapshot", snapshot: snapshot(transcript, status) }));
  return { ...view, onRunStateChange };
}

test("an answer grows with its numbered marks and lists what it cites, also behind a card", () => {
  const hit = {
    type: "node",
    id: "n",
    name: "Tea",
    evidence: [
      {
        evidenceId: "e1",
        sourceId: "s1",
        sourceTitle: "Tea.md",
        quote: "Hot",
        chunkId: "c",
        matchStatus: "matched",
      },
    ],
  };
  const recall = {
    ...base,
    kind: "tool",
    id: "t",
    callId: "t",
    name: "recall",
    input: {},
    status: "done",
  };
  open([
    user("u", "How hot?"),
    { ...recall, output: JSON.stringify({ hits: [hit] }) },
    ingest({}),
    reply("a", "Eighty", { status: "streaming" }),
  ]);
  expect(screen.getByRole("heading", { level: 1 }).textContent).toBe("How hot?");

  const delta = " degrees[[ev:e1]], not more[[ev:e1]][[ev:unknown]].";
  act(() =>
    tell({ type: "delta", revision: 1, itemId: "a" as TranscriptItem["id"], field: "text", delta }),
  );
  expect(screen.getByText(/^Eighty/).textContent).toBe("Eighty degrees[1], not more[1][2].");
  expect(screen.getByText("[2]").title).toBe("Not found in this turn's recall");
  const sources = within(screen.getByRole("navigation")).getAllByRole("listitem");
  expect(sources.map((source) => source.textContent)).toEqual(["All 1", "[1]Tea"]);
});

test("a record is not removed by way of a copy of its file", async () => {
  const diary = { sourceId: "s1", title: "Diary" };
  const letter = { sourceId: "s2", title: "Letter" };
  const items = [diary, letter].map((each) => ({ ...each, extractStatus: "done", tally: null }));
  vi.stubGlobal("fetch", async () => Response.json({ items, missing: [] }));
  const file = (name: string, { sourceId }: typeof diary) => {
    return {
      attachmentId: null,
      name,
      mime: "text/plain",
      size: 1,
      kind: "file",
      sourceIds: [sourceId],
    };
  };
  const attachments = [file("diary", diary), file("copy", diary), file("letter", letter)];
  open([ingest({ sources: [diary, letter], duplicates: [diary], attachments })], "completed");
  await expect.poll(() => screen.queryAllByText("Saved to memory").length).toBe(3);
  expect(screen.getAllByText("Remove from memory")).toHaveLength(1);
});

test("a chat opens with its last turns", () => {
  const turns = Array.from({ length: 40 }, (_, index) => [
    user(`u${index}`, `Question ${index}`),
    reply(`a${index}`, `Answer ${index}`),
  ]);
  open(turns.flat(), "completed");
  expect(screen.getByText("Answer 39")).toBeTruthy();
  expect(screen.queryByText("Answer 0")).toBeNull();
});

test("the rest of the window hears of changes in the run, not of every word", () => {
  const { onRunStateChange, unmount } = open([
    user("u", "Hello"),
    reply("a", "", { status: "streaming" }),
  ]);
  const last = () => onRunStateChange.mock.lastCall![0];
  expect(last()).toMatchObject({ sessionId: "s", running: true });
  const calls = onRunStateChange.mock.calls.length;
  act(() =>
    tell({
      type: "delta",
      revision: 1,
      itemId: "a" as TranscriptItem["id"],
      field: "text",
      delta: "Hi",
    }),
  );
  expect(onRunStateChange).toHaveBeenCalledTimes(calls);

  const { run } = snapshot([]);
  const steer = { text: "Shorter", attachments: [] };
  act(() => tell({ type: "run_updated", revision: 1, run: { ...run, pendingSteers: [steer] } }));
  expect(last().pendingSteers).toEqual([steer]);
  unmount();
  expect(last()).toEqual(EMPTY_AGENT_RUN);
});

test("a stopped turn that said nothing shows only that it was stopped", () => {
  const notice = {
    ...base,
    kind: "notice",
    id: "n",
    tone: "interrupted",
    text: "",
    textCode: { code: "aborted" },
  };
  const { container } = open([user("u", "Hello"), reply("a", ""), notice], "interrupted");
  expect(container.querySelector("section")!.textContent).toBe("MeMeHello— Stopped —");
});

test("the name of a written file shows its direction marks, or a program could pass for a document", () => {
  const input = { path: "plan\u202efdp.exe", content: "" };
  const call = { kind: "tool", id: "c", callId: "c", name: "write", input, status: "done" };
  open([user("u", "Hi"), { ...base, ...call }], "running");
  expect(screen.getByText("plan\\u202efdp.exe")).toBeTruthy();
});

test("a tool's row names the file and not the folder around it, and lays out what came back in blocks", () => {
  const text = '{"count":2}';
  const output = [{ type: "text", text }];
  const input = { file_path: "/notes/tea.md" };
  const call = { kind: "tool", id: "c", callId: "c", name: "Read", input, output, status: "done" };
  open([user("u", "Hi"), { ...base, ...call }], "running");
  fireEvent.click(screen.getByRole("button", { name: /^Read ?notes/ }));
  expect(screen.getByText('{ "count": 2 }')).toBeTruthy();
});

test("a failed turn tells why, with the details folded away", () => {
  const failure = { kind: "busy", partial: false, details: "529 overloaded" };
  open([
    user("u", "Hello"),
    { ...base, kind: "notice", id: "n", tone: "failed", text: "The model is busy.", failure },
  ]);
  expect(screen.getByRole("alert").textContent).toBe("The model is busy.");
  fireEvent.click(screen.getByRole("button", { name: "View technical details" }));
  expect(screen.getByText("529 overloaded")).toBeTruthy();
});

test.each([
  [null, null, null, null],
  ["a", null, null, "loading"],
  ["a", "b", 1, "loading"],
  ["a", "a", 1, "archived"],
  ["a", "a", null, null],
])("chosen %s, loaded %s, archived %s: %s", (chosen, sessionId, archivedAt, expected) => {
  const state = { sessionId: sessionId as AgentRunState["sessionId"], archivedAt };
  expect(sessionSendBlock(chosen, state)).toBe(expected);
});

const timesSaid = (text: string) => screen.queryAllByText(text).length;

const pageWith = (arriving: ArrivingMessage | null | undefined, sessionId = "s") => (
  <QueryClientProvider client={queryClient}>
    <AgentChatPage
      sessionId={sessionId}
      arriving={arriving}
      onRunStateChange={() => {}}
      onDeleted={() => {}}
      links={{} as ChatLinks}
    />
  </QueryClientProvider>
);

test("what the user has just said stands there before the chat holds it, and then once", () => {
  const { rerender } = render(pageWith({ text: "Hello", since: 5 }));
  expect(timesSaid("Hello")).toBe(1);
  // The chat has taken it, but its stream is late.
  rerender(pageWith(null));
  expect(timesSaid("Hello")).toBe(1);

  const earlier = user("u1", "Hello");
  act(() => tell({ type: "snapshot", snapshot: snapshot([earlier], "completed") }));
  rerender(pageWith({ text: "And now?", since: 7 }));
  expect(timesSaid("And now?")).toBe(1);
  const taken = { ...user("u2", "And now?"), ts: 8 };
  act(() => tell({ type: "snapshot", snapshot: snapshot([earlier, taken]) }));
  expect(timesSaid("And now?")).toBe(1);
});

test("a message for which no chat could be made is not shown as said", () => {
  const { rerender } = render(pageWith({ text: "Hello", since: 5 }, "new"));
  // The chat is made, and its page opens next.
  rerender(pageWith(undefined, "new"));
  expect(timesSaid("Hello")).toBe(1);
  rerender(pageWith(null, "new"));
  expect(timesSaid("Hello")).toBe(0);
});
