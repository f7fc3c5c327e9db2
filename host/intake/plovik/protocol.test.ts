import { expect, test } from "vitest";
import { boundedJson, SSEParser } from "./protocol.ts";

test("an event is found wherever its stream is cut", () => {
  const text = ": alive\r\n\r\nevent: deliveries.available\r\ndata: a\r\ndata:b\r\n\r\n";
  for (let cut = 0; cut <= text.length; cut++) {
    const parser = new SSEParser();
    const events = [...parser.push(text.slice(0, cut)), ...parser.push(text.slice(cut))];
    expect(events).toEqual([{ event: "deliveries.available", data: "a\nb" }]);
  }
});

test.each([
  ["line", "x".repeat(70_000)],
  ["frame", "data: x\n".repeat(40_000)],
])("an endless %s is refused", (_, text) => {
  expect(() => new SSEParser().push(text)).toThrow("SSE frame too large");
});

test("an answer that does not tell its length is cut off at the limit", async () => {
  const endless = new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(100)) });
  await expect(boundedJson(new Response(endless), 1000)).rejects.toThrow("Response too large");
});
