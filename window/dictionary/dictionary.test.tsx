import { QueryClientProvider, useQuery } from "@tanstack/react-query";
import { cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DictionaryCard } from "#api";
import { initLocale, queryClient, queryKeys, setServerInfo } from "#window/lib";
import { Toaster, TooltipProvider } from "#window/ui";
import {
  dictionaryActionSources,
  DictionaryPanel,
  GraphReviewPanel,
  pendingGroups,
} from "./index.ts";

const record = (sourceId: string, status = "pending") => ({ sourceId, title: sourceId, status });
const card = (term: string, more: object = {}) =>
  DictionaryCard.parse({
    cardKind: "dictionary",
    entryId: term,
    term,
    entryType: "abbr",
    scopeDomain: "",
    exampleSpan: "",
    candidates: [
      { nodeId: "n1", name: "Quality", hint: "" },
      { nodeId: "n2", name: "Questions", hint: "" },
    ],
    sources: [record("a")],
    ...more,
  });

let list: { items: DictionaryCard[]; total: number };
let answers: unknown[];
let reply: Promise<Response>;
beforeEach(() => {
  initLocale("en");
  setServerInfo({ origin: "http://localhost", token: "", home: "" });
  list = { items: [card("QA")], total: 1 };
  answers = [];
  reply = Promise.resolve(Response.json({ ok: true }));
  vi.stubGlobal("fetch", async (_: string, { body }: RequestInit) => {
    if (!body) return Response.json({ ...list, pendingTotal: list.total, skippedTotal: 0 });
    answers.push(JSON.parse(body as string));
    return reply;
  });
});
afterEach(() => {
  cleanup();
  queryClient.clear();
});

const show = (content: ReactNode) =>
  render(
    <QueryClientProvider client={queryClient}>
      <TooltipProvider>{content}</TooltipProvider>
      <Toaster />
    </QueryClientProvider>,
  );
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const type = (value: string) =>
  fireEvent.change(screen.getByRole("textbox"), { target: { value } });

test.each([
  ["the target, unchanged", null, null, { choice: "n1", targetNodeId: "n1" }],
  ["another candidate", "Questions", null, { choice: "n2", targetNodeId: "n2" }],
  ["a candidate with one more letter", "Questions", "Questionsx", { choice: "Questionsx" }],
  ["the word reject", null, "reject", { choice: "reject " }],
])("saving %s", async (_, picked, typed, sent) => {
  show(<DictionaryPanel cards={list.items} />);
  press("Edit");
  if (picked) press(picked);
  if (typed) type(typed);
  press("Save meaning");
  await screen.findByText(picked || typed ? "✓ Saved with your edit" : "✓ Added to dictionary");
  expect(answers).toEqual([sent]);
});

test("the keys of an input method neither save nor close the editor", () => {
  show(<DictionaryPanel cards={list.items} />);
  press("Edit");
  const field = screen.getByRole("textbox");
  const maySubmit = fireEvent.keyDown(field, { key: "Enter", isComposing: true });
  fireEvent.keyDown(field, { key: "Escape", isComposing: true });
  expect([maySubmit, field.isConnected]).toEqual([false, true]);
  fireEvent.keyDown(field, { key: "Escape" });
  expect(field.isConnected).toBe(false);
});

test("an answer leaves at once, and comes back with a message when it is refused", async () => {
  const readText = vi.fn<() => Promise<string>>(async () => "The text");
  function RecordText() {
    return useQuery({ queryKey: queryKeys.sourceBody("a"), queryFn: readText }).data;
  }
  const detail = { pendingDictionaryCount: 1, dictionary: list.items };
  queryClient.setQueryData(queryKeys.sourceDetail("a"), detail);
  const refusal = Promise.withResolvers<Response>();
  reply = refusal.promise;
  list.total = 130;
  show(
    <>
      <GraphReviewPanel onOpenSource={() => {}} />
      <RecordText />
    </>,
  );
  await screen.findByText("Loaded 1 of 130");

  press("Add to dictionary");
  await waitFor(() => expect(screen.queryByRole("listitem")).toBeNull());
  expect(queryClient.getQueryData(queryKeys.sourceDetail("a"))).toMatchObject({
    pendingDictionaryCount: 0,
    dictionary: [{ status: "confirmed" }],
  });
  refusal.resolve(Response.json({ error: "Not now." }, { status: 400 }));
  await screen.findByText("Not now.");
  within(await screen.findByRole("listitem")).getByRole("button", { name: "Add to dictionary" });
  expect(readText).toHaveBeenCalledOnce();
});

test("words are filed under the record in which they wait, those without one last", () => {
  const proposed = [{ nodeId: null, name: "x", hint: "", sources: [record("c"), record("c")] }];
  const cards = [
    card("loose", { sources: [] }),
    card("both", { sources: [record("a", "skipped"), record("b")] }),
    card("proposed", { sources: [], candidates: proposed, status: "skipped" }),
    card("other", { sources: [record("b")] }),
  ];
  const groups = pendingGroups(cards).map((group) => [group.title, group.cards.length]);
  expect(groups).toEqual([
    ["b", 2],
    ["c", 1],
    [null, 1],
  ]);
  expect(dictionaryActionSources(cards[2]!)).toEqual([record("c", "skipped")]);
  expect(dictionaryActionSources(cards[1]!, "c")).toEqual([]);
});
