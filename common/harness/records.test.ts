/*
 * Pins what the schemas and path helpers accept, refuse and return when the data comes from an
 * older log or another machine. The schema tests parse raw objects and compare either the result
 * or the failure text. The last two tests cover one mapping lookup, then a chain in which
 * `withMoves` output feeds the next `withMoves` call and finally `restoredPath`.
 */
import { expect, test } from "vitest";
import {
  methods,
  ModelPrefsPatch,
  normalized,
  parseStoredEventBody,
  restoredPath,
  SessionHeader,
  withMoves,
  type PathMapping,
} from "#harness";

// `archivedAt` and the restore marks are optional without a default, so they stay absent; only the
// four listed fields are filled in.
test("a header of an older log reads with defaults and without strange keys", () => {
  const header = {
    sessionId: "s",
    provider: "claude",
    cwd: "/w",
    model: null,
    modeId: "default",
    externalRef: null,
    title: null,
    createdAt: 1,
    updatedAt: 2,
  };
  expect(SessionHeader.parse({ ...header, strange: true })).toEqual({
    ...header,
    cwdManaged: false,
    cwdMissing: false,
    thinkingOptionId: null,
    contextGeneration: 0,
  });
});

// A default on a patch field would turn "not mentioned" into a value, and would show up here as an
// additional key.
test("a change of preferences leaves absent ones absent", () => {
  expect(ModelPrefsPatch.parse({ endpoints: [] })).toEqual({ endpoints: [] });
});

test("an extension keeps its data and loses strange keys", () => {
  const event = { type: "ext/codex/item-x/y.z", data: 1 };
  expect(parseStoredEventBody({ ...event, strange: 2 })).toEqual(event);
});

// The second column is matched as a substring of the thrown message, so a field name is enough to
// show which check failed.
test.each([
  [{ type: "ext/codex", data: 1 }, "ext 事件 type 必须形如"],
  [{ type: "ext/codex/", data: 1 }, "ext 事件 type 必须形如"],
  [{ type: "unheard/of" }, "discriminator"],
  [{ type: "turn/started", runId: "r", turnIndex: -1 }, "turnIndex"],
  [{ type: "session/external-ref" }, "externalRef"],
  [null, "object"],
])("the event body %j is refused because of its %s", (raw, reason) => {
  expect(() => parseStoredEventBody(raw)).toThrow(reason);
});

test.each([
  ["run/start", { prompt: "  " }, "empty_message"],
  ["run/start", { prompt: "  ", attachmentIds: ["a"] }, undefined],
  ["run/steer", { text: "\n" }, "empty_message"],
  [
    "run/followup-edit",
    { followupId: "f", text: "" },
    "Too small: expected string to have >=1 characters",
  ],
] as const)("%s of %j fails with %s", (method, params, message) => {
  const result = methods[method].params.safeParse({ sessionId: "s", ...params });
  // An accepted call has no `error`, so an expected `undefined` means success: blank text passes
  // once an attachment is present.
  expect(result.error?.issues[0]?.message).toBe(message);
});

const user = { from: "/home/u/", to: "/mnt/new" };
const docs = { from: "/home/u/docs", to: "/mnt/docs" };
// Row order must not matter: "/home/u/docs" beats "/home/u" by length either way. "/home/u2/a"
// stays because a prefix must end at a slash, and "/mnt/new/b/" stays, slash included, because it
// already lies under a destination.
test.each([
  ["/home/u/docs/a.txt", [user, docs], "/mnt/docs/a.txt"],
  ["/home/u/docs/a.txt", [docs, user], "/mnt/docs/a.txt"],
  ["/home/u/", [user], "/mnt/new"],
  ["/home/u2/a", [user], "/home/u2/a"],
  ["/Home/U/a", [user], "/Home/U/a"],
  ["/mnt/new/b/", [user, { from: "/mnt", to: "/x" }], "/mnt/new/b/"],
  ["docs/a.txt", [{ from: "docs", to: "/x" }], "docs/a.txt"],
  ["/a", [{ from: "/", to: "/x" }], "/a"],
  [
    "C:\\Users\\Ann\\My Docs\\A.txt",
    [{ from: "c:/users/ann", to: "/home/ann" }],
    "/home/ann/My Docs/A.txt",
  ],
  ["\\\\server\\Share\\a", [{ from: "//server/share", to: "/mnt" }], "/mnt/a"],
])("%s lies now at the place its longest mapping gives", (input, mappings, expected) => {
  expect(restoredPath(input, mappings)).toBe(expected);
});

test("files on a stick that comes and goes are found where it is now, by one mapping for each other place", () => {
  const [windows, linux, here] = ["E:\\files", "/media/mira/files", "F:\\files"] as const;
  let mappings: PathMapping[] = [];
  for (const [from, to] of [
    [windows, linux],
    [linux, windows],
    [windows, linux],
    [linux, here],
  ] as const) {
    // Going back turns an earlier mapping into one from a place to itself, which is dropped, so
    // one entry remains after each of the first three moves and two after the fourth.
    mappings = withMoves(mappings, [{ from, to }]);
  }
  // The path already at `here` is returned untouched with its backslash, hence the `normalized`
  // before comparing.
  for (const place of [windows, linux, here])
    expect(normalized(restoredPath(`${place}/a.md`, mappings))).toBe("F:/files/a.md");
  expect(mappings).toHaveLength(2);
});
