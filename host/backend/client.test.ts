import { expect, test } from "vitest";
import { announcementRoutes, transcribeRoutes } from "#api";
import { t } from "#test/english";
import { refusal, StandInBackend, type Fault } from "#test/stand-in-backend";
import { createBackendClient } from "./index.ts";

test("every call carries the region and the language of its moment, and no key of its own", async () => {
  await using backend = await StandInBackend.start();
  // `locale` reads this variable when it is called, so the second request must show "en" without a
  // new client.
  let language: "zh" | "en" = "zh";
  const locale = () => language;
  // The final slash is there on purpose: the client has to strip it before it appends paths that
  // begin with one.
  const client = createBackendClient(`${backend.origin}/`, { region: "global", locale, t });
  await client.call(announcementRoutes.list, { query: { limit: 50 } });
  language = "en";
  await client.call(announcementRoutes.list);
  expect(backend.requests).toMatchObject([
    { query: { limit: "50" }, headers: { "x-region": "global", "accept-language": "zh" } },
    { headers: { "x-region": "global", "accept-language": "en" } },
  ]);
  expect(backend.requests[0]?.headers).not.toHaveProperty("authorization");
});

test.for<[Fault, object]>([
  ["hang up", { status: 0, code: "network", isNetwork: true }],
  [
    { status: 404, body: "<html>" },
    { status: 404, code: "http_404", message: "Request failed (404)" },
  ],
  [
    refusal(409, "upload_incomplete", "Not all there"),
    { status: 409, code: "upload_incomplete", message: "Not all there", isNetwork: false },
  ],
])("%j becomes a BackendError, and the probe answers false", async ([fault, error]) => {
  await using backend = await StandInBackend.start();
  const client = createBackendClient(backend.origin, { region: "global", t });
  backend.fail("get", fault);
  backend.fail("health", fault);
  // Unencoded, the slash in this id would split it into two path segments.
  const call = client.call(transcribeRoutes.get, { params: { id: "a/b 茶" } });
  await expect(call).rejects.toMatchObject({ name: "BackendError", ...error });
  // The fault for "health" serves one request: the first probe meets it and gives false, the
  // second gets a real answer.
  expect([await client.probe(), await client.probe()]).toEqual([false, true]);
});
