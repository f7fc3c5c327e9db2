import { once } from "node:events";
import { createServer, type AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { externalToolRoutes, type ServerInfo } from "#api";
import { clientOf } from "../library-client.ts";
import { outsideClient } from "../outside-client.ts";
import { StandInVendor } from "../stand-in-vendor.ts";
import { changeProfile, TestProgram } from "../start.ts";

const { status, create } = externalToolRoutes;

async function settingsOf(page: Page) {
  const { ask } = clientOf(await page.evaluate<ServerInfo>("kestrilon.getServerInfo()"));
  const state = async () => (await ask(status)).body;
  async function connect() {
    const permissions = { read: true, ingest: true, edit: true };
    const { library } = await state();
    return ask(create, { body: { ...library, client: "codex", permissions } });
  }
  return { state, connect };
}

test("a connection needs the port, outlasts a restart, and belongs to its profile", async () => {
  const squatter = createServer().listen(0, "127.0.0.1");
  await once(squatter, "listening");
  const { port } = squatter.address() as AddressInfo;
  const vendor = await StandInVendor.start();
  const program = new TestProgram(vendor, { env: { STAND_IN_EXTERNAL_PORT: String(port) } });
  onTestFinished(async () => {
    squatter.close();
    await program.remove();
    await vendor.close();
  });

  let settings = await settingsOf(await program.start());
  expect((await settings.state()).url).toBeNull();
  expect(await settings.connect()).toMatchObject({
    status: 503,
    body: { code: "external_unavailable" },
  });
  await program.stop();
  squatter.close();

  let page = await program.start();
  const { currentId: work } = await changeProfile(page, `create("Work")`);
  const token = (await (await settingsOf(page)).connect()).body.token!;
  await program.stop();

  page = await program.start();
  settings = await settingsOf(page);
  const url = `http://127.0.0.1:${port}/mcp`;
  expect(await settings.state()).toMatchObject({ url, library: { profileId: work, name: "Work" } });
  await using codex = await outsideClient(url, token);
  const recall = () => codex.call("recall", { query: "tea" });
  expect(await recall()).not.toHaveProperty("error");

  await changeProfile(page, `switch("default")`);
  await expect(recall()).rejects.toThrow("external_library_paused");
  expect((await settings.state()).connections).toMatchObject([
    { status: "paused", profileName: "Work" },
  ]);
  await page.evaluate(`kestrilon.profiles.delete("${work}")`);
  expect((await settings.state()).connections).toEqual([]);
});
