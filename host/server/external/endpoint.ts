import { messages } from "#language";
import { localeFromHeader, withLocale } from "#requests";
import type { SqliteStoreImpl } from "#store";
import type { MemoryScope } from "#vocabulary";
import { bearerToken, LOCAL_USER_ID } from "../authentication.ts";
import type { RequestHandler } from "../gate.ts";
import { errorResponse, HttpError } from "../http-error.ts";
import type { Grant, Grants } from "./grants.ts";
import { externalMessages } from "./messages.ts";
import { statusOf, type OpenLibrary } from "./open-library.ts";
import { refusal } from "./refusals.ts";
import { outsideTools, type OutsideTool } from "./tools.ts";

/** Room for the longest text that a tool takes, also where a client writes each character as "\u8336". */
const MAX_BODY_BYTES = 1_048_576;

interface Served {
  grants: Grants;
  library: OpenLibrary;
  /** The listener's address and port; null while it has none. */
  host: () => string | null;
}

/** What the listener answers while a library is open. */
export function endpoint({ grants, library, host }: Served): RequestHandler {
  const tools = outsideTools(library);

  function storeFor(grant: Grant): SqliteStoreImpl {
    const status = statusOf(grant, library);
    if (status !== "active") throw refusal(status);
    return library.store();
  }

  /** The grant as it is now decides, not as it was when the request came in. */
  async function call(token: string, tool: OutsideTool, input: unknown, signal: AbortSignal) {
    const grant = grants.withToken(token);
    if (!grant?.permissions[tool.permission]) throw refusal("notAllowed");
    const external = { client: grant.client, clientId: grant.id, scopes: scopesOf(grant) };
    const store = storeFor(grant);
    const context = { userId: LOCAL_USER_ID, store, session: null, external, signal };
    const result: unknown = await tool.execute(input, context);
    if (tool.permission === "read" && grants.withToken(token) !== grant) {
      throw refusal("permissionsChanged");
    }
    return result;
  }

  async function answer(request: Request): Promise<Response> {
    const { url, method, headers, signal } = request;
    const body = await limitedBody(request);
    if (!body) {
      // While the rest of the body still comes in, the connection takes no further request.
      return new Response("Payload Too Large", { status: 413, headers: { connection: "close" } });
    }
    if (new URL(url).pathname !== "/mcp") return new Response("404 Not Found", { status: 404 });
    // Turns web pages away: they send an `Origin`, or the name of another host after DNS rebinding.
    const listening = host();
    if (!listening || headers.get("host") !== listening || headers.has("origin")) {
      return plainRefusal(403, "invalidRequest");
    }
    const token = bearerToken(headers.get("authorization")) ?? "";
    const grant = grants.withToken(token);
    if (!grant) return plainRefusal(401, "unauthorized");
    try {
      await library.run(() => storeFor(grant));
    } catch (error) {
      if (error instanceof HttpError) return errorResponse(error, "external");
      return plainRefusal(503, "unavailable");
    }
    if (method !== "POST") return new Response(null, { status: 405, headers: { allow: "POST" } });

    if (grant.permissions.read) library.onQuestionAhead?.();
    // The protocol's package takes a while to load, and most starts never need it.
    const { answerMcp } = await import("./mcp-server.ts");
    return answerMcp(new Request(url, { method, headers, body }), tools, (tool, input) =>
      library.run(() => call(token, tool, input, signal)),
    );
  }

  return (request) =>
    withLocale(localeFromHeader(request.headers.get("accept-language")), () => answer(request));
}

function scopesOf({ permissions }: Grant): MemoryScope[] {
  const scopes: MemoryScope[] = [];
  if (permissions.read) scopes.push("memory.read");
  if (permissions.ingest) scopes.push("memory.write");
  return scopes;
}

function plainRefusal(status: number, text: "invalidRequest" | "unauthorized" | "unavailable") {
  return Response.json({ error: messages(externalMessages)[text] }, { status });
}

/** Null for a body that is too long, whether or not it tells its length. */
async function limitedBody({ headers, body }: Request): Promise<Blob | null> {
  if (Number(headers.get("content-length")) > MAX_BODY_BYTES) return null;
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  // Cancelling the stream would end the connection before the refusal is sent.
  for await (const piece of body?.values({ preventCancel: true }) ?? []) {
    size += piece.length;
    if (size > MAX_BODY_BYTES) return null;
    pieces.push(piece);
  }
  return new Blob(pieces);
}
