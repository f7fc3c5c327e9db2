import { resolve } from "node:path";
import { asSessionId, type RpcParams, type SessionHeader, type SessionId } from "#harness";
import { realpathDeep } from "../real-path.ts";
import { requireMode, requireProvider } from "./agents.ts";
import { chosenFolder, makeManagedFolder, managedFolder } from "./folders.ts";
import type { Sessions } from "./live-session.ts";
import { load } from "./loading.ts";
import { append } from "./log-writer.ts";

export async function createSession(
  sessions: Sessions,
  { provider: name, cwd, modeId, ...input }: RpcParams<"session/create">,
): Promise<SessionHeader> {
  const provider = requireProvider(sessions, name);
  if (modeId !== undefined) requireMode(provider, modeId);
  const sessionId = asSessionId(sessions.newId());
  const now = sessions.now();
  const settings = {
    provider: name,
    ...folderFor(sessions, sessionId, cwd),
    model: input.model ?? null,
    thinkingOptionId: input.thinkingOptionId ?? null,
    modeId: modeId ?? provider.defaultModeId,
  };
  sessions.storage.createSession({
    sessionId,
    ...settings,
    cwdMissing: false,
    externalRef: null,
    contextGeneration: 0,
    title: input.title ?? null,
    archivedAt: null,
    createdAt: now,
    updatedAt: now,
  });
  const live = await load(sessions, sessionId);
  append(live, [{ type: "session/created", ...settings }]);
  return live.header;
}

function folderFor(sessions: Sessions, sessionId: SessionId, chosen: string | undefined) {
  if (chosen !== undefined) return { cwd: chosenFolder(chosen), cwdManaged: false };
  const own = managedFolder(sessions, sessionId);
  if (own) makeManagedFolder(own);
  const cwd = own ?? realpathDeep(resolve(String(sessions.defaultCwd)));
  return { cwd, cwdManaged: own !== null };
}
