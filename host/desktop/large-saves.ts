import { randomUUID } from "node:crypto";
import { saveFileRoute } from "#api";
import { messageOf } from "#text";
import { chooseSavePath, writeChosenFile } from "./save-file.ts";

export type LargeSaves = ReturnType<typeof createLargeSaves>;

/**
 * Saves files that are too large for the bridge. The window gets a ticket for the place that the user
 * chose and sends the bytes over HTTP: no request names a path, and none waits for a dialog.
 */
export function createLargeSaves(platform: NodeJS.Platform) {
  const prefix = saveFileRoute.path.replace(":ticket", "");
  const paths = new Map<string, string>();

  async function choose(suggestedName: string) {
    const path = await chooseSavePath(suggestedName, platform);
    if (!path) return null;
    const ticket = randomUUID();
    paths.set(ticket, path);
    return { path, ticket };
  }

  async function handler({ method, url, body }: Request): Promise<Response> {
    const ticket = new URL(url).pathname.slice(prefix.length);
    const path = paths.get(ticket);
    if (!path || method !== saveFileRoute.method)
      return Response.json({ error: "forbidden", code: "forbidden" }, { status: 403 });
    paths.delete(ticket);
    try {
      // Read to its end first: a browser that is still sending would not hear why writing failed.
      await writeChosenFile(path, await Array.fromAsync<Uint8Array>(body ?? []));
      return Response.json({ ok: true });
    } catch (error) {
      return Response.json({ error: messageOf(error), code: "save_failed" }, { status: 500 });
    }
  }

  return { choose, mount: { prefix, handler } };
}
