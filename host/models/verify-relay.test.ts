/*
 * Puts the relay client through its outcomes with a `fetch` that answers from a queue, a
 * credential store in memory, a clock that moves only when a test sets it, and a sleep that
 * returns at once. Each test queues the replies it expects to be used, asks through `judge`, and
 * checks the outcome and often the number of requests. Retry and cooldown therefore cost no real
 * time.
 */
import { expect, test, vi } from "vitest";
import type { VerifyRequest } from "#engine";
import { createVerifyRelayClient, MemoryCredentialStore } from "./index.ts";

const request: VerifyRequest = { state: { text: "Tea" }, questions: {} };
const reply =
  (status: number, body: unknown = {}) =>
  () =>
    Promise.resolve(new Response(JSON.stringify(body), { status }));

/**
 * Each request takes the next answer from the queue. One request too many finds it empty and
 * throws inside the client, which reports it as `network`.
 */
async function client(...answers: (() => Promise<Response>)[]) {
  const credentials = new MemoryCredentialStore();
  const useKey = (key: string) =>
    credentials.modify("kestrilon", () => Promise.resolve({ type: "api_key", key }));
  await useKey("first");
  const fetch = vi.fn<typeof globalThis.fetch>(() => answers.shift()!());
  const clock = { ms: 0 };
  // Both trailing slashes have to go before `/verify` is appended; the first test checks the
  // resulting address.
  const verifier = createVerifyRelayClient({
    baseUrl: "https://relay/api/v1//",
    credentials,
    fetch,
    now: () => clock.ms,
    sleep: () => Promise.resolve(),
  });
  const judge = (signal?: AbortSignal) => verifier.ask(request, signal);
  return { judge, useKey, fetch, credentials, clock };
}

test("only well-formed answers count", async () => {
  // The client keeps `a`, which needs no probabilities, and `c`, which has them. It drops `b` for
  // lack of `probabilities` and `d` because it is no object.
  const answers = {
    a: { type: "noul", noul: 0.9 },
    b: { type: "score", score: 2 },
    c: { type: "choice", choice: "x", probabilities: {} },
    d: null,
  };
  const { judge, fetch } = await client(reply(200, { model: "judge", answers, usage: {} }));
  expect(await judge()).toMatchObject({
    ok: true,
    model: "judge",
    answers: { a: answers.a, c: answers.c },
    inputTokens: 0,
  });
  const [url, init] = fetch.mock.calls[0]!;
  expect(url).toBe("https://relay/api/v1/verify");
  expect(init).toMatchObject({
    body: JSON.stringify(request),
    headers: { authorization: "Bearer first" },
  });
});

test("a refused key is spared for ten minutes, another one is not", async () => {
  const { judge, useKey, fetch, clock } = await client(
    reply(401, { error: "Unknown key" }),
    reply(200, { model: "judge", answers: {} }),
    reply(503, { code: "verifier_unconfigured" }),
  );
  expect(await judge()).toMatchObject({ ok: false, reason: "auth", message: "Unknown key" });
  expect(await judge()).toEqual({
    ok: false,
    reason: "auth",
    message: "Unknown key(冷却中)",
    latencyMs: 0,
  });
  expect(fetch).toHaveBeenCalledTimes(1);
  // The cooldown is tied to the key, so a new key is tried at once. Its success doesn't lift the
  // cooldown of `first`, which is why going back makes no request.
  await useKey("second");
  expect(await judge()).toMatchObject({ ok: true });
  await useKey("first");
  expect(await judge()).toMatchObject({ latencyMs: 0 });
  // The refusal came at 0, so its cooldown ends at 600,000. The third request then gets a 503
  // whose code says `verifier_unconfigured`, which is not retried as a busy relay would be.
  clock.ms = 600_001;
  expect(await judge()).toMatchObject({ reason: "unconfigured" });
  expect(fetch).toHaveBeenCalledTimes(3);
});

test("a key that the relay repeats goes no further", async () => {
  const { judge, useKey } = await client(reply(401, { error: "Unknown key: secret-key" }));
  await useKey("secret-key");
  expect(await judge()).toMatchObject({ message: "Unknown key: [REDACTED]" });
});

test("a busy relay is asked twice", async () => {
  // The first question uses up two replies and reports the second, hence 429 and not 503. Being
  // busy starts no cooldown, so the next question reaches the third reply.
  const { judge, fetch } = await client(reply(503), reply(429), reply(200, "?"));
  expect(await judge()).toMatchObject({ reason: "busy", message: "HTTP 429" });
  expect(fetch).toHaveBeenCalledTimes(2);
  expect(await judge()).toMatchObject({ reason: "bad_response" });
});

test("a relay that cannot be reached is an answer too", async () => {
  const { judge, credentials } = await client(() => Promise.reject(new Error("fetch failed")));
  expect(await judge()).toMatchObject({ reason: "network", message: "fetch failed" });
  // A network failure starts no cooldown either. Without a key the client answers by itself,
  // though the queue is empty.
  await credentials.delete("kestrilon");
  expect(await judge()).toMatchObject({ ok: false, reason: "unconfigured" });
});

test("a cancelled question is no verdict on the relay", async () => {
  const { judge } = await client(() => Promise.reject(new Error("aborted")));
  // The rejection is an ordinary error; the state of the caller's signal alone makes it `aborted`.
  expect(await judge(AbortSignal.abort())).toMatchObject({ reason: "aborted", message: "已取消" });
});
