/*
 * Checks the window's calls to the library through a stubbed `fetch`: what a request carries, how
 * failures differ, and what a change of language sets off. The tests script the shared `send` mock
 * or the host's `setLocale`, then look at recorded calls, errors or the query cache. After each
 * test the language goes back to zh, which the later ones rely on.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { routes } from "#api";
import {
  api,
  ApiError,
  initLocale,
  queryClient,
  setLocale,
  setServerInfo,
  uploadFiles,
} from "#window/lib";

type Send = (url: string, request: RequestInit) => Promise<Response>;
const send = vi.fn<Send>();

beforeEach(() => {
  setServerInfo({ origin: "http://127.0.0.1:1234", token: "secret", home: "/home/me" });
  vi.stubGlobal("fetch", send);
});
afterEach(() => {
  send.mockReset();
  vi.unstubAllGlobals();
  initLocale("zh");
});

/**
 * Builds a new Response for each call, since a body can be read just once and the first test makes
 * three calls.
 */
const answers = (answer: unknown, status = 200) =>
  send.mockImplementation(() =>
    Promise.resolve(
      new Response(typeof answer === "string" ? answer : JSON.stringify(answer), { status }),
    ),
  );
const failure = (call: Promise<unknown>) =>
  call.then(
    () => null,
    (error: unknown) => error,
  );

test("a call carries path, query, body, token and language", async () => {
  answers({ items: [] });
  expect(await api(routes.sources.list, { query: { q: "", tag: "a b", limit: 100 } })).toEqual({
    items: [],
  });
  await api(routes.ingest.commit, { params: { uploadId: "a/b c" }, body: {} });
  initLocale("en");
  await uploadFiles([new File(["x"], "x.md")]);

  const [list, commit, upload] = send.mock.calls;
  // `buildUrl` drops the empty `q`, and the space in `a b` becomes a plus.
  expect(list![0]).toBe("http://127.0.0.1:1234/api/sources?tag=a+b&limit=100");
  expect(list![1]).toMatchObject({
    cache: "no-store",
    headers: { authorization: "Bearer secret", "accept-language": "zh" },
  });
  // The slash in `a/b c` has to be escaped, or the id would split into two path segments.
  expect(commit![0]).toBe("http://127.0.0.1:1234/api/upload/a%2Fb%20c/commit");
  expect(commit![1]).toMatchObject({
    method: "POST",
    body: "{}",
    headers: { "content-type": "application/json" },
  });
  // Unlike `toMatchObject`, `toEqual` fails on an extra header, so files must go without the JSON
  // content type.
  expect(upload![1].headers).toEqual({ authorization: "Bearer secret", "accept-language": "en" });
});

test("failures are told apart", async () => {
  answers({ error: "正在整理", code: "run_in_progress" }, 409);
  expect(await failure(api(routes.sources.activity))).toMatchObject({
    status: 409,
    code: "run_in_progress",
    message: "正在整理",
  });

  // This body isn't JSON, so `send` falls back to an empty object: no code, and a message made
  // from the status.
  answers("<html>", 500);
  const unreadable = await failure(api(routes.sources.activity));
  expect(unreadable).toMatchObject({ status: 500, message: "HTTP 500" });
  expect((unreadable as ApiError).code).toBeUndefined();

  send.mockRejectedValue(new TypeError("Failed to fetch"));
  expect(await failure(api(routes.sources.activity))).toMatchObject({
    isNetwork: true,
    code: "network",
    message: "连不上本地服务",
  });

  const stop = new AbortController();
  // Rejects with the signal's own reason, as `fetch` does; an aborted call must pass it on
  // unwrapped, not as a network `ApiError`.
  send.mockImplementation((_, { signal }) => Promise.reject(signal!.reason as Error));
  stop.abort();
  expect(await failure(api(routes.sources.activity, { signal: stop.signal }))).toBe(
    stop.signal.reason,
  );
});

test("a new language asks the host first and fetches everything again", async () => {
  const answer = vi.fn<(locale: string) => Promise<string>>((locale) => Promise.resolve(locale));
  vi.stubGlobal("kestrilon", { setLocale: answer });
  queryClient.setQueryData(["texts"], "旧");
  await setLocale("zh");
  expect(answer).not.toHaveBeenCalled();

  answer.mockRejectedValueOnce(new Error("no"));
  await expect(setLocale("en")).rejects.toThrow("no");
  expect(document.documentElement.lang).toBe("zh-CN");
  expect(queryClient.getQueryState(["texts"])?.isInvalidated).toBe(false);

  await setLocale("zh-Hant");
  expect(document.documentElement.lang).toBe("zh-Hant");
  expect(queryClient.getQueryState(["texts"])?.isInvalidated).toBe(true);

  // The two changes overlap, and the one asked for last must win.
  await Promise.all([setLocale("en"), setLocale("zh-Hant")]);
  expect(document.documentElement.lang).toBe("zh-Hant");
});
