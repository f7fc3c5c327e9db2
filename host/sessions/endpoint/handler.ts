import { asSessionId, ATTACHMENTS_ROUTE, FILES_ROUTE, type SessionHeader } from "#harness";
import { isSameSecret, localeFromHeader, withLocale } from "#requests";
import { SessionNotFoundError } from "../log/storage.ts";
import { Refusal } from "./answers.ts";
import { readAttachment, storeUploads } from "./attachments.ts";
import { eventStream } from "./event-stream.ts";
import { jsonPieces } from "./json-pieces.ts";
import { createMethods, type MethodsOptions } from "./methods.ts";
import { answerCall } from "./rpc.ts";
import { listWorkingFolder, readWorkingFile } from "./working-files.ts";

export interface HarnessHandlerOptions extends Omit<
  MethodsOptions,
  "serverName" | "serverVersion"
> {
  /** Every request has to present it. */
  token: string;
  basePath?: string;
  serverName?: string;
  serverVersion?: string;
  heartbeatMs?: number;
}

/** The window's door to the chats: calls, event streams, attachments and the files of working folders. */
export function createHarnessFetchHandler({
  token,
  basePath = "/harness",
  serverName = "kestrilon-harness",
  serverVersion = "0.0.0",
  heartbeatMs = 15_000,
  ...options
}: HarnessHandlerOptions): (request: Request) => Promise<Response> {
  const { manager, attachments } = options;
  const methods = createMethods({ ...options, serverName, serverVersion });
  const base = `${basePath.replace(/\/$/, "")}/`;

  async function answer(request: Request): Promise<Response> {
    const url = new URL(request.url);
    if (!url.pathname.startsWith(base)) throw notFound();
    if (!isSameSecret(tokenOf(request, url), token)) throw new Refusal(401, "unauthorized");
    const query = (name: string) => url.searchParams.get(name);
    const [route, ...ids] = url.pathname.slice(base.length).split("/");
    const endpoint = `${request.method} /${route}${ids.length > 0 ? "/" : ""}`;

    switch (endpoint) {
      case "POST /rpc":
        return jsonAnswer(await answerCall(methods, request));

      case "GET /events": {
        const from = query("from") ?? request.headers.get("last-event-id");
        const { sessionId } = await headerOf(query("sessionId"));
        return eventStream(manager, sessionId, {
          from: from === null ? undefined : Number(from),
          signal: request.signal,
          heartbeatMs,
        });
      }

      case `POST ${ATTACHMENTS_ROUTE}`: {
        if (!attachments) throw notFound();
        const { sessionId } = await headerOf(query("sessionId"));
        return Response.json(await storeUploads(attachments, sessionId, request));
      }

      case `GET ${ATTACHMENTS_ROUTE}/`: {
        const [session, attachmentId] = ids;
        if (!attachments || !attachmentId || ids.length > 2) throw notFound();
        const { sessionId } = await headerOf(decodeId(session));
        return readAttachment(attachments, sessionId, attachmentId, request.headers.get("range"));
      }

      case `GET ${FILES_ROUTE}/`: {
        const [session, list] = ids;
        if (ids.length > 2 || (list !== undefined && list !== "tree")) throw notFound();
        const header = await headerOf(decodeId(session));
        const path = query("path") ?? "";
        return list
          ? Response.json(await listWorkingFolder(header, path))
          : readWorkingFile(header, path, request.headers.get("range"));
      }

      default:
        throw notFound();
    }
  }

  /** The session that a request names, as it stands now. */
  async function headerOf(id: string | null): Promise<SessionHeader> {
    if (!id) throw new Refusal(400, "sessionId required");
    return manager.header(asSessionId(id));
  }

  return (request) =>
    withLocale(localeFromHeader(request.headers.get("accept-language")), async () => {
      try {
        return await answer(request);
      } catch (error) {
        if (error instanceof Refusal) return error.answer();
        if (error instanceof SessionNotFoundError) {
          return new Refusal(404, "session_not_found").answer();
        }
        throw error;
      }
    });
}

const notFound = () => new Refusal(404, "not_found");

function decodeId(segment = ""): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    throw notFound();
  }
}

/** With backpressure: the next piece is made once the window has taken this one. */
const jsonAnswer = (value: unknown) =>
  new Response(ReadableStream.from(jsonPieces(value)).pipeThrough(new TextEncoderStream()), {
    headers: { "content-type": "application/json" },
  });

/** Links, images and event streams cannot set headers, so the address may carry the token. */
function tokenOf(request: Request, url: URL): string | null {
  const [, bearer] = /^bearer\s+(.*)$/i.exec(request.headers.get("authorization") ?? "") ?? [];
  return bearer?.trim() ?? url.searchParams.get("token");
}
