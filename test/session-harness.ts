import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { SessionId } from "#harness";
import {
  AttachmentStore,
  createSessionManager,
  SqliteSessionStorage,
  type SessionManagerOptions,
} from "#sessions";
import { scriptedAgent } from "./scripted-agent.ts";

/** The chats of a profile in a temporary folder, with an agent that the test plays. */
export async function openSessions(
  options: Partial<SessionManagerOptions> = {},
  folder = mkdtempSync(join(tmpdir(), "sessions-")),
) {
  const storage = new SqliteSessionStorage(join(folder, "harness.db"));
  const attachments = new AttachmentStore(join(folder, "attachments"));
  const agent = scriptedAgent();
  const manager = await createSessionManager({
    storage,
    attachments,
    providers: [agent],
    defaultCwd: (id) => join(folder, "workspace", id),
    ...options,
  });
  return {
    folder,
    storage,
    attachments,
    agent,
    manager,

    /** Every event of a chat, in a few words. */
    log: (chat: SessionId) =>
      storage.readEvents(chat).map((event) => {
        const detail =
          "text" in event
            ? event.text
            : "reason" in event
              ? event.reason
              : "output" in event && event.output;
        return typeof detail === "string" ? `${event.type} ${detail}` : event.type;
      }),
    /** Waits until no agent works any more. */
    async settled() {
      do await setImmediate();
      while (manager.hasActiveTasks());
    },
    /** Ends as the program does when it closes, and starts again on the same files. */
    async restart() {
      await this.close();
      return openSessions(options, folder);
    },
    async close() {
      await manager.dispose();
      storage.close();
    },
    async remove() {
      await this.close();
      rmSync(folder, { recursive: true });
    },
  };
}
