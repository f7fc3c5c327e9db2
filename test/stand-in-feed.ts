import { generateKeyPairSync } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { type Release, publicKeyText, describeRelease, DESCRIPTION_FILE } from "#updates";

export const newSigningKey = () => generateKeyPairSync("ed25519").privateKey;

/** A release without packages. Started, it says its version and its arguments. */
export const tinyProject = (version: string, whenStarted = "") => ({
  "scripts/start.mjs": `if (!process.argv.includes("--prepare")) { console.log("${version}", process.argv[2]); ${whenStarted} }`,
});

/** An update feed on loopback, and a folder that plays the user's own. */
export async function startFeed() {
  const key = newSigningKey();
  /** What is served, by name; a promise holds its answer back, null breaks off in its middle. */
  const files = new Map<string, string | Uint8Array | Promise<Uint8Array> | null>();
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const name = request.url!.replace("/feed/", "");
    asked.push(name);
    void Promise.resolve(files.get(name)).then((content) => {
      if (content === null) response.write("half", () => response.destroy());
      else response.writeHead(content ? 200 : 404).end(content);
    });
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const ownFolder = mkdtempSync(join(tmpdir(), "kestrilon-own-"));

  return {
    files,
    asked,
    ownFolder,
    settings: {
      url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed`,
      publicKey: publicKeyText(key),
      releasesFolder: join(ownFolder, "dist", "releases"),
    },
    /** Serves a project as "release.zip", with its description. */
    publish(
      facts: Omit<Release, "archive">,
      project: Record<string, string> = tinyProject(facts.version),
      signer = key,
    ): Uint8Array {
      const archive = zipSync(
        Object.fromEntries(Object.entries(project).map(([name, text]) => [name, strToU8(text)])),
      );
      files.set("release.zip", archive);
      files.set(DESCRIPTION_FILE, describeRelease(facts, "release.zip", archive, signer));
      return archive;
    },
    [Symbol.dispose]() {
      server.close().closeAllConnections();
      rmSync(ownFolder, { recursive: true });
    },
  };
}

export type StandInFeed = Awaited<ReturnType<typeof startFeed>>;
