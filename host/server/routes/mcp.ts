import { Hono } from "hono";
import { getStoreProvider } from "#store";
import { resolveSessionToken } from "#tools";
import { bearerToken, checkLocalToken, LOCAL_USER_ID, tokenErrorBody } from "../authentication.ts";
import { errorAnswer } from "../http-error.ts";

/**
 * The memory tools for coding agents that the program drives. A session's own token carries its
 * permissions; the launch token may only read.
 */
export const mcpApp = new Hono();

mcpApp.all("/mcp", async (c) => {
  const token = bearerToken(c.req.header("authorization")) || c.req.header("x-kestrilon-token");
  const session = token ? resolveSessionToken(token) : null;
  if (!session) {
    const verdict = checkLocalToken(token);
    if (verdict !== "ok") return errorAnswer(401, tokenErrorBody(verdict));
  }
  const store = getStoreProvider().open(LOCAL_USER_ID);
  // The protocol's package takes a while to load, and most starts never need it.
  const { answerMcp } = await import("../mcp-server.ts");
  return answerMcp(c.req.raw, { userId: LOCAL_USER_ID, store, session });
});
