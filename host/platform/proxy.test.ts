import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { honourProxy, sparingThisComputer } from "#platform";

afterEach(() => vi.unstubAllEnvs());

/** Answers every request with its own name, and a proxy's with the address that was asked for. */
async function serve(name: string): Promise<string> {
  const server: Server = createServer(({ url }, response) => response.end(`${name} ${url}`));
  onTestFinished(() => void server.close());
  await once(server.listen(0, "127.0.0.1"), "listening");
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const ask = async (url: string) => (await fetch(url)).text();

test("requests go through the proxy, except those to this computer and to its exceptions", async () => {
  const [proxy, own] = [await serve("proxy"), await serve("own")];
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  vi.stubEnv("no_proxy", "intern.example");
  vi.stubEnv("http_proxy", proxy); // It lacks "http://".
  honourProxy();
  expect(warn).toHaveBeenCalledOnce();
  await expect(ask("http://vendor.example/")).rejects.toThrow("fetch failed");

  vi.stubEnv("http_proxy", `http://${proxy}`);
  honourProxy();
  expect(await ask("http://vendor.example/v1")).toBe("proxy http://vendor.example/v1");
  expect(await ask(`http://${own}/`)).toBe("own /");
  expect(await ask(`http://${own.replace("127.0.0.1", "localhost")}/`)).toBe("own /");
  await expect(ask("http://intern.example/")).rejects.toThrow("fetch failed");
});

test.each([
  [{}, "localhost,127.0.0.1,::1"],
  [{ NO_PROXY: ".corp" }, ".corp,localhost,127.0.0.1,::1"],
  [{ NO_PROXY: "*" }, "*"],
])("with %j all programs leave out %s", (env, spared) => {
  expect(sparingThisComputer(env)).toEqual({ no_proxy: spared, NO_PROXY: spared });
});
