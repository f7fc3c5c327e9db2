import http from "node:http";

const THIS_COMPUTER = "localhost,127.0.0.1,::1";

/** Has every `fetch` honour the proxy that the environment names, as npm and the coding agents do. */
export function honourProxy(): void {
  try {
    http.setGlobalProxyFromEnv(sparingThisComputer(process.env));
  } catch (error) {
    console.warn("[proxy]", (error as Error).message); // For example an address without "http://".
  }
}

/**
 * The variables, with a proxy that never gets what the programs of this computer say to each other: the coding
 * agents would ask it for the memory.
 */
export function sparingThisComputer<Env extends NodeJS.ProcessEnv>(env: Env): Env {
  const given = env["no_proxy"] || env["NO_PROXY"];
  // Not every program knows a "*" among others.
  const spared = given === "*" ? given : [given, THIS_COMPUTER].filter(Boolean).join();
  return { ...env, no_proxy: spared, NO_PROXY: spared };
}
